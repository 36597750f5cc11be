// The envelopes of a spatial index build wait in a temporary file while the grid sizes are not
// known yet. It has no header; a record is
//
//   f64 xmin, f64 ymin, [f64 xmax, f64 ymax unless the shapes are points], i32 object id

#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "platform/hresult.h"
#include "system/files/file.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

// Written once, then read once. Few envelopes need no file; it is gone with the object.
class ExtentsFile {
 public:
  using Visitor = std::function<HRESULT(int32_t objectId, const WKSEnvelope& envelope)>;

  explicit ExtentsFile(bool holdsPoints) : m_holdsPoints(holdsPoints) {}

  HRESULT Add(int32_t objectId, const WKSEnvelope& envelope);
  // In no particular order.
  HRESULT ForEach(const Visitor& visit);

 private:
  size_t BlockSize() const;
  HRESULT VisitBlock(const Visitor& visit) const;

  const bool m_holdsPoints;
  File m_file;
  int64_t m_blocksWritten = 0;
  std::vector<uint8_t> m_block;
};

}  // namespace tabrinx
