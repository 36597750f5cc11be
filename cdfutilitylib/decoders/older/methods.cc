/*
 * Chooses the decoder for a field of the older format by comparing the field's method with a list
 * of known GUIDs. Mostly the method alone decides, including the width of integers and whether
 * there are runs; for symbols the type of the field decides as well. The table adds what the
 * decoders need beyond that, such as its string encoding.
 */
#include "cdfutilitylib/decoders/older/methods.h"

#include "cdfutilitylib/decoders/datetimes.h"
#include "cdfutilitylib/decoders/older/blobs.h"
#include "cdfutilitylib/decoders/older/numbers.h"
#include "cdfutilitylib/decoders/older/points.h"
#include "cdfutilitylib/decoders/older/shapes.h"
#include "cdfutilitylib/decoders/older/strings.h"

namespace tabrinx::cdf {
namespace {

// These values are stored in the tables themselves, so they are part of the format: with one digit
// changed, fields of that method would no longer find their decoder.
constexpr GUID kIntegers32 = GuidConstant(u"{C682F4E4-5B79-421F-A3CC-1CA9632D5044}");
constexpr GUID kIntegers64 = GuidConstant(u"{9710052E-4565-493D-BDCB-5273C15C0C4C}");
constexpr GUID kIntegerRuns32 = GuidConstant(u"{0EA100F5-6463-4C5C-A2A7-006C6CF187EA}");
constexpr GUID kIntegerRuns64 = GuidConstant(u"{CF0843E2-572B-4934-98EF-365150272882}");
constexpr GUID kWords = GuidConstant(u"{D3B0716B-A9EB-4AC1-84ED-2F13F459CCE0}");
constexpr GUID kWordsWithRepeats = GuidConstant(u"{F247BC09-278F-4D3B-A46E-87781219948E}");
constexpr GUID kDoubles = GuidConstant(u"{A5B23CCE-37FD-4338-A8EB-819B301EE4F1}");
constexpr GUID kShapes32 = GuidConstant(u"{0F5BEE0B-7929-4836-AE31-688FE185842C}");
constexpr GUID kShapes64 = GuidConstant(u"{7E606015-EC12-4097-BDD6-AACA7AB65561}");
constexpr GUID kPoints32 = GuidConstant(u"{B987C269-FDEF-4B90-85C8-8EDC59F711B9}");
constexpr GUID kPoints64 = GuidConstant(u"{13E66F4A-9927-43C1-ACCE-C729231A4698}");
constexpr GUID kBlobs = GuidConstant(u"{EE15BFD1-B078-48C0-B990-240F3B80D603}");
constexpr GUID kSymbols = GuidConstant(u"{8DF92473-4CD6-4BB5-BE23-9B2B08ED8DBF}");
constexpr GUID kDates = GuidConstant(u"{F9D26385-96E4-46EA-8847-D2032C7F9354}");

}  // namespace

std::unique_ptr<ICDFDecompressor> CreateDecompressor9x0(const TableInfo& table,
                                                        const field_info_t& field) {
  const GUID& method = field.method;
  // Both forms share one decoder, and the flag tells it whether to expect a header of repeat
  // counts.
  if (method == kIntegers32 || method == kIntegerRuns32) {
    return std::make_unique<NLDecompressor9x0<int32_t>>(method == kIntegerRuns32);
  }
  if (method == kIntegers64 || method == kIntegerRuns64) {
    return std::make_unique<NLDecompressor9x0<int64_t>>(method == kIntegerRuns64);
  }
  if (method == kDoubles) return std::make_unique<DoubleDecompressor9x0>();
  // Dates have no decoder of their own for the older format; they use the general one from
  // datetimes.h.
  if (method == kDates) return std::make_unique<DatetimeDecompressor>();

  if (method == kWords || method == kWordsWithRepeats) {
    return std::make_unique<CdfFreqword9x0>(method == kWordsWithRepeats, table.stringEncoding);
  }
  if (method == kSymbols) {
    // One method serves texts and GUIDs, so only the field's type can tell which kind of column to
    // make.
    if (field.type == CdfFieldType::kGuid || field.type == CdfFieldType::kGlobalId) {
      return std::make_unique<CdfGuid9x0>(table.stringEncoding);
    }
    return std::make_unique<CdfSymbol9x0>(table.stringEncoding);
  }
  if (method == kBlobs) return std::make_unique<CdfBlob9x0>();

  // Worked out only here, since the methods handled above have no use for a shape type.
  const GeometryType type = ShapeTypeToGeometryType(field.shapeType);
  // The width comes from the method's GUID; unlike in CreateGeometryDecompressor,
  // hasWideCoordinates is not consulted.
  if (method == kShapes32) return std::make_unique<ShapeDecompressor9x0<int32_t>>(table, type);
  if (method == kShapes64) return std::make_unique<ShapeDecompressor9x0<int64_t>>(table, type);
  if (method == kPoints32) return std::make_unique<PointDecompressor9x0<int32_t>>(table);
  if (method == kPoints64) return std::make_unique<PointDecompressor9x0<int64_t>>(table);
  // Callers must test for this before they use the decoder.
  return nullptr;
}

}  // namespace tabrinx::cdf
