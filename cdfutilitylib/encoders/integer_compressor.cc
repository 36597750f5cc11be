/*
 * Encodes integers as they come or as runs of equal neighbours, whichever is reckoned to take
 * fewer bits. WriteChunk loads the column into m_values, from which AnalyzeRuns then derives the
 * two run streams, so that order matters. A column of keys is not tried as runs. Streams are
 * filled and analyzed before their headers are written, and their values follow.
 */
#include "cdfutilitylib/encoders/integer_compressor.h"

#include "cdfutilitylib/encoders/chunk_parts.h"

namespace tabrinx::cdf {

template <typename T>
CdfFieldType IntegerCompressor<T>::GetFieldType() const {
  return sizeof(T) == sizeof(int32_t) ? CdfFieldType::kInt32 : CdfFieldType::kInt64;
}

template <typename T>
uint64_t IntegerCompressor<T>::AnalyzeKeys(const KeyValues& keys) {
  m_values.Reset();
  m_values.AddAll(std::get<std::span<const T>>(keys));
  return m_values.Analyze();
}

// The tree counts twice, in the header and in the cost.
template <typename T>
uint64_t IntegerCompressor<T>::EstimateColumnBits(const KeyValues& keys) {
  const uint64_t cost = AnalyzeKeys(keys);
  CdfWrtBitStream header;
  m_values.WriteHeader(&header);
  header.AlignToByte();
  return header.GetBitPosition() + cost;
}

template <typename T>
void IntegerCompressor<T>::EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) {
  AnalyzeKeys(keys);
  m_values.WriteHeader(writer);
  m_values.EncodeRemainingValues(writer);
}

template <typename T>
uint64_t IntegerCompressor<T>::AnalyzeRuns() {
  m_runValues.Reset();
  m_runLengths.Reset();
  const std::span<const T> values = m_values.Values();
  size_t end = 0;
  for (size_t start = 0; start < values.size(); start = end) {
    const bool isNull = m_values.IsNull(start);
    // A null has an entry in the values too, so equal entries are not enough: comparing the flag
    // keeps nulls out of a run of real values.
    while (end < values.size() && values[end] == values[start] && m_values.IsNull(end) == isNull) {
      ++end;
    }
    if (isNull) {
      m_runValues.AddNull();
    } else {
      m_runValues.Add(values[start]);
    }
    // The values 7, 7, 7, null, 4 become the run values 7, null, 4 with the lengths 2, 0, 0.
    m_runLengths.Add(static_cast<int32_t>(end - start - 1));
  }
  return m_runValues.Analyze() + m_runLengths.Analyze();
}

template <typename T>
void IntegerCompressor<T>::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  LoadIntegers(column, &m_values);
  const uint64_t plainCost = m_values.Analyze();
  // On a tie the plain form is kept.
  const bool useRuns = AnalyzeRuns() < plainCost;

  writer->WriteUint32(0);
  writer->WriteBit(useRuns);
  if (!useRuns) {
    m_values.WriteHeader(writer);
    writer->AlignToByte();
    m_values.EncodeRemainingValues(writer);
    return;
  }
  m_runValues.WriteHeader(writer);
  m_runLengths.WriteHeader(writer);
  writer->AlignToByte();
  for (size_t run = 0; run < m_runValues.Count(); ++run) {
    // A run of nulls has a length as well, so both streams advance once per run.
    m_runValues.EncodeNextValue(writer);
    m_runLengths.EncodeNextValue(writer);
  }
}

template class IntegerCompressor<int32_t>;
template class IntegerCompressor<int64_t>;

}  // namespace tabrinx::cdf
