// What the readers and writers of all grid formats share: bounded reads, byte order, numbers
// without a locale, and the axes of a grid with their check and their clipping.
#pragma once

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <cstring>
#include <memory>
#include <optional>
#include <span>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/os_layer.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {

inline constexpr double kDegreesPerRadian = 57.29577951308232;

// Memory, from the library's heap.

struct GridDeleter {
  template <class Grid>
  void operator()(Grid* grid) const {
    if (grid) grid->~Grid();
    kx_mem_free(grid);
  }
};
template <class Grid>
using OwnedGrid = std::unique_ptr<Grid, GridDeleter>;

// The grid that a load has stored, or null; and the unload function that goes with it.
template <class Grid>
Grid* LoadedGrid(const kx_constants* constants) {
  return static_cast<Grid*>(kx_constants_data(constants));
}
template <class Grid>
void UnloadGrid(kx_constants* constants) {
  GridDeleter()(LoadedGrid<Grid>(constants));
  kx_constants_set_data(constants, nullptr);
}

// Uninitialised, or null. `count` must have been checked against the size of a file.
template <class T>
HeapBlock<T[]> NewNodes(int64_t count) {
  return HeapBlock<T[]>(static_cast<T*>(kx_mem_alloc(std::max<int64_t>(count, 1) * sizeof(T))));
}

// Files.

// The open file of a grid, which owns it. Several threads may read once Share() has succeeded.
class GridFile {
 public:
  GridFile() = default;
  GridFile(const GridFile&) = delete;
  GridFile& operator=(const GridFile&) = delete;
  ~GridFile() { Close(); }

  // Takes the stream over. False for null.
  bool Adopt(FILE* stream);
  bool Open(const char* path, const char* mode) { return Adopt(kx_fopen_utf8(path, mode)); }
  // Makes the lock under which a seek and its read stay together.
  bool Share();
  // False when anything that was written may not have reached the file.
  bool Close();

  FILE* stream() const { return m_stream; }
  // As it was when the file was opened.
  int64_t size() const { return m_size; }
  // Whether `count` records of `length` bytes lie in the file from `offset` on.
  bool Holds(int64_t offset, int64_t count, int64_t length) const {
    return offset >= 0 && offset <= m_size && count >= 0 && length > 0 &&
           count <= (m_size - offset) / length;
  }

  // All or failure.
  bool Read(int64_t offset, void* bytes, size_t size) const;
  bool ReadFloats(int64_t offset, std::span<float> values, bool swapped) const;

  // A failed write is remembered: Flush() and Close() tell of it.
  void Write(std::span<const char> bytes);
  void WriteZeros(int64_t count);
  void WriteFloats(std::span<const float> values, bool swapped);
  bool Flush();

 private:
  FILE* m_stream = nullptr;
  kx_lock* m_lock = nullptr;
  int64_t m_size = 0;
};

// Moves the fields of a header, one after the other, out of its bytes or into them. One function
// that names the fields so serves a format's reader and its writer.
class FieldCodec {
 public:
  enum Direction { kRead, kWrite };
  FieldCodec(Direction direction, std::span<char> bytes, bool swapped)
      : m_direction(direction), m_rest(bytes), m_swapped(swapped) {}

  // Numbers, and arrays of char, which are never reversed. Only for writing may they be const.
  template <class... Fields>
  void operator()(Fields&... fields) {
    (Move(const_cast<std::remove_const_t<Fields>*>(&fields), sizeof fields,
          m_swapped && std::is_arithmetic_v<Fields>),
     ...);
  }

 private:
  void Move(void* field, size_t size, bool reverse);

  Direction m_direction;
  std::span<char> m_rest;
  bool m_swapped;
};

// Byte orders in which a grid is written. Any other value keeps the order of the file that was
// read.
enum {
  KX_ORDER_AS_READ = 0,
  KX_ORDER_FLIP_ON_LITTLE_HOST = 1,  // big-endian, for a grid that was read in the host's order
  KX_ORDER_FLIP_ON_BIG_HOST = 2,     // little-endian, for such a grid
  KX_ORDER_HOST = 3,
};
bool SwapsForWriting(int byteOrder, bool swappedAsRead);

// Text.

// As fprintf() and snprintf(), with '.' as the decimal point in every locale.
int Print(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
int PrintTo(std::span<char> text, const char* format, ...) __attribute__((format(printf, 2, 3)));

// The first column of a listing. A longer name gets a line of its own. Returns `width`.
int PrintNameColumn(FILE* stream, const char* name, int width);

// A line of a text grid. "#" starts a comment, fields are separated by white space outside double
// quotes, and a line of more than 255 characters counts as several.
class GridLine {
 public:
  static constexpr int kMaxFields = 4;

  // Reads the next line that is not empty. The last of `maxFields` keeps the rest of it.
  bool Read(FILE* stream, int maxFields);
  int count() const { return m_count; }
  // Without enclosing quotes; "" beyond the count.
  const char* operator[](int index) const { return index < m_count ? m_fields[index] : ""; }

 private:
  char m_text[256];
  const char* m_fields[kMaxFields];
  int m_count = 0;
};

// Whether the text behind the last '.' of a path is `extension`, in any case.
bool HasExtension(const char* path, const char* extension);

struct GridMessage {
  int code;
  const char* text;
};
// The text of a code, copied into `buffer` unless that is null. For an unknown code its digits in
// the buffer, or "?" without one.
const char* GridMessageText(std::span<const GridMessage> messages, int code, char* buffer);

// Axes.

// Smaller, and not equal within a format's tolerance.
inline bool IsBelow(double a, double b, double tolerance) {
  return a < b && !kx_double_eq(a, b, tolerance);
}

// To the nearest integer, or the integer part, held to a range in which sums cannot overflow. NaN
// gives the lowest value.
int RoundedIndex(double value);
int TruncatedIndex(double value);

// The west edge of a header, moved by one turn if it lies beyond 180 degrees either way.
inline double WithinHalfTurn(double lon) {
  if (lon < -180) return lon + 360;
  return lon > 180 ? lon - 360 : lon;
}

// The nodes that clipping has taken from the two ends of an axis.
struct AxisCut {
  int low = 0;
  int high = 0;
};

// The nodes of a grid along one axis, in degrees.
struct GridAxis {
  static GridAxis OfCount(double min, double step, int count) {
    return {min, (count - 1.0) * step + min, step, count};
  }
  static GridAxis OfBounds(double min, double max, double step) {
    return {min, max, step, RoundedIndex((max - min) / step) + 1};
  }

  // Finite, ascending, of at least two nodes, and with a count that matches the bounds. All that
  // follows needs a sound axis.
  bool IsSound() const;
  // In steps from the first node.
  double PositionOf(double degrees) const { return (degrees - min) / step; }
  double NodeAt(int index) const { return index * step + min; }
  // Whether a point lies on the axis or less than one step beyond an end.
  bool Reaches(double degrees, double tolerance = 0) const {
    return IsBelow(min - step, degrees, tolerance) && IsBelow(degrees, max + step, tolerance);
  }

  // Drops whole cells of width `cell` that lie outside [low, high]. Two nodes always stay.
  AxisCut Clip(double low, double high, double cell);
  AxisCut Clip(double low, double high) { return Clip(low, high, step); }

  double min = 0;
  double max = 0;
  double step = 0;
  int count = 0;
};

// Degrees, longitudes east of Greenwich.
struct DegreeBox {
  // Nothing for a null or empty extent.
  static std::optional<DegreeBox> Of(const kx_extent* extent);

  double west, south, east, north;
};

// Degrees that lead from a meridian to the same one as a grid may count it.
inline constexpr double kTurns[] = {0, 360, -360};

// The box in whichever turn of 360 degrees it covers some of the axis, else nothing. One that ends
// west of where it begins crosses the antimeridian.
std::optional<DegreeBox> TurnedTo(const GridAxis& lon, DegreeBox box, double tolerance = 0);

struct GridCut {
  AxisCut lon, lat;
};

// Clips a grid to all that the box covers of it. Gives nothing when the two do not overlap.
std::optional<GridCut> ClipToBox(GridAxis& lon, GridAxis& lat, const DegreeBox& box,
                                 double tolerance = 0);
// The same, but a null or empty extent cuts nothing.
std::optional<GridCut> ClipToExtent(GridAxis& lon, GridAxis& lat, const kx_extent* extent);

}  // namespace tabrinx
