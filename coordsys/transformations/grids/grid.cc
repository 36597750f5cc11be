/*
 * Handles what the grid formats have in common: whole-block reads from a file, header fields moved
 * in file order, numbers printed alike in every locale, text lines split into fields, and axes
 * checked and clipped. A reader adopts a stream, takes the header through the codec and builds two
 * axes, which have to pass their check before the other axis functions are used. Clipping shortens
 * the axes in place and returns the nodes dropped, which lead back to positions in the file.
 */
#include "coordsys/transformations/grids/grid.h"

#include <locale.h>
#include <sys/stat.h>

#include <cmath>
#include <cstdarg>

#include "coordsys/horizons/extent_rectangle.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

constexpr double kIndexLimit = 1 << 29;

// While one lives, this thread prints numbers as in the "C" locale.
class PlainNumbers {
 public:
  // The locale object is made once and kept. uselocale() changes the calling thread alone, and the
  // locale found here is put back by the destructor.
  PlainNumbers() {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    m_before = uselocale(plain);
  }
  ~PlainNumbers() { uselocale(m_before); }

 private:
  locale_t m_before;
};

char* Unquoted(char* field) {
  const size_t length = strlen(field);
  const bool quoted =
      length > 1 && (*field == '"' || *field == '\'') && field[length - 1] == *field;
  if (!quoted) return field;
  field[length - 1] = '\0';
  return kx_str_trim(field + 1);
}

char* EndOfField(char* text) {
  for (bool quoted = false; *text && (quoted || !kx_isspace(*text)); ++text) {
    if (*text == '"') quoted = !quoted;
  }
  return text;
}

}  // namespace

// Closing first also drops the lock, so Share() has to follow Adopt(). If the size cannot be had
// it stays 0, and Holds() then refuses any record.
bool GridFile::Adopt(FILE* stream) {
  Close();
  m_stream = stream;
  struct stat status;
  m_size = stream && fstat(fileno(stream), &status) == 0 ? status.st_size : 0;
  return stream != nullptr;
}

bool GridFile::Share() {
  if (!m_lock) m_lock = kx_lock_new();
  return m_lock != nullptr;
}

// The error flag goes with the stream, so it is asked before fclose(). Without an open stream the
// result is false too.
bool GridFile::Close() {
  kx_lock_del(m_lock);
  m_lock = nullptr;
  if (!m_stream) return false;
  const bool failedBefore = ferror(m_stream);
  const bool closed = fclose(m_stream) == 0;
  m_stream = nullptr;
  return closed && !failedBefore;
}

// Threads share one file position: without the lock, another seek could fall between this seek and
// its read.
bool GridFile::Read(int64_t offset, void* bytes, size_t size) const {
  if (!m_stream) return false;
  kx_lock_enter(m_lock);
  const bool read =
      fseeko(m_stream, offset, SEEK_SET) == 0 && fread(bytes, 1, size, m_stream) == size;
  kx_lock_leave(m_lock);
  return read;
}

bool GridFile::ReadFloats(int64_t offset, std::span<float> values, bool swapped) const {
  if (!Read(offset, values.data(), values.size_bytes())) return false;
  if (swapped) kx_byteswap_float32(values.data(), static_cast<int>(values.size()));
  return true;
}

void GridFile::Write(std::span<const char> bytes) {
  fwrite(bytes.data(), 1, bytes.size(), m_stream);
}

void GridFile::WriteZeros(int64_t count) {
  while (count-- > 0) fputc(0, m_stream);
}

void GridFile::WriteFloats(std::span<const float> values, bool swapped) {
  for (float value : values) {
    char bytes[sizeof value];
    FieldCodec(FieldCodec::kWrite, bytes, swapped)(value);
    Write(bytes);
  }
}

bool GridFile::Flush() {
  const bool flushed = fflush(m_stream) == 0;
  return flushed && !ferror(m_stream);
}

// The bytes are reversed at their destination, so a writer's field stays as it was. The span then
// shrinks, which makes the order of calls the layout of the header.
void FieldCodec::Move(void* field, size_t size, bool reverse) {
  assert(size <= m_rest.size());
  char* to = m_direction == kRead ? static_cast<char*>(field) : m_rest.data();
  memcpy(to, m_direction == kRead ? m_rest.data() : field, size);
  if (reverse) std::reverse(to, to + size);
  m_rest = m_rest.subspan(size);
}

// On a little-endian host, KX_ORDER_FLIP_ON_LITTLE_HOST gives false != true for a grid read in
// host order, which is then swapped, and true != true for one read swapped, which is not. On a
// big-endian host the same value keeps the order as read.
bool SwapsForWriting(int byteOrder, bool swappedAsRead) {
  if (byteOrder == KX_ORDER_FLIP_ON_LITTLE_HOST) return swappedAsRead != kx_is_little_endian();
  if (byteOrder == KX_ORDER_FLIP_ON_BIG_HOST) return swappedAsRead != kx_is_big_endian();
  return swappedAsRead && byteOrder != KX_ORDER_HOST;
}

int Print(FILE* stream, const char* format, ...) {
  const PlainNumbers plain;
  va_list arguments;
  va_start(arguments, format);
  const int length = vfprintf(stream, format, arguments);
  va_end(arguments);
  return length;
}

int PrintTo(std::span<char> text, const char* format, ...) {
  const PlainNumbers plain;
  va_list arguments;
  va_start(arguments, format);
  const int length = vsnprintf(text.data(), text.size(), format, arguments);
  va_end(arguments);
  return length;
}

int PrintNameColumn(FILE* stream, const char* name, int width) {
  const bool fits = strlen(name) <= static_cast<size_t>(width);
  if (!fits) Print(stream, "%s\n", name);
  return Print(stream, "%-*s", width, fits ? name : "");
}

// The fields point into the line's own buffer and last until the next call. A "#" ends the line
// even between quotes, since it is cut before the fields are split.
bool GridLine::Read(FILE* stream, int maxFields) {
  assert(maxFields <= kMaxFields);
  m_count = 0;
  char* rest;
  do {
    if (!fgets(m_text, sizeof m_text, stream)) return false;
    m_text[strcspn(m_text, "#")] = '\0';
    rest = kx_str_trim(m_text);
  } while (!*rest);

  while (*rest) {
    char* field = rest;
    // With two fields at most, "a b c" gives "a" and "b c".
    rest = m_count + 1 < maxFields ? EndOfField(field) : field + strlen(field);
    while (kx_isspace(*rest)) *rest++ = '\0';
    m_fields[m_count++] = Unquoted(field);
  }
  return true;
}

bool HasExtension(const char* path, const char* extension) {
  const char* dot = path ? strrchr(path, '.') : nullptr;
  return dot && kx_keyword_compare(dot + 1, extension) == 0;
}

const char* GridMessageText(std::span<const GridMessage> messages, int code, char* buffer) {
  const auto found = std::ranges::find(messages, code, &GridMessage::code);
  if (found == messages.end()) return buffer ? kx_int_to_string(code, buffer) : "?";
  if (!buffer) return found->text;
  kx_str_copy(buffer, found->text);
  return buffer;
}

// The limits come before the cast, because converting NaN or a double beyond the range of int is
// undefined. A value of 1e12 gives 2^29.
int TruncatedIndex(double value) {
  return static_cast<int>(value > -kIndexLimit ? std::min(value, kIndexLimit) : -kIndexLimit);
}

int RoundedIndex(double value) { return TruncatedIndex(std::round(value)); }

// The count is checked by going back from the far end: bounds 0 and 10 with step 0.25 give
// position 40 and so 41 nodes. A step too small to change the bounds, such as 1 at 1e20, fails
// here.
bool GridAxis::IsSound() const {
  return std::isfinite(min - step) && std::isfinite(max + step) && step > 0 && count >= 2 &&
         count < kIndexLimit && RoundedIndex(PositionOf(max)) == count - 1;
}

// For an axis from 0 to 10 in steps of 1, clipping to 2.5 and 7.2 drops two nodes at either end
// and leaves 2 to 8. The first cut lowers the count, so the second is limited by what remains.
AxisCut GridAxis::Clip(double low, double high, double cell) {
  const double nodesPerCell = std::round(cell / step);
  const auto cut = [&](double distance) {
    const int nodes =
        std::clamp(TruncatedIndex(std::floor(distance / cell) * nodesPerCell), 0, count - 2);
    count -= nodes;
    return nodes;
  };
  AxisCut nodes;
  nodes.low = cut(low - min);
  nodes.high = cut(max - high);
  min += nodes.low * step;
  max -= nodes.high * step;
  return nodes;
}

std::optional<DegreeBox> DegreeBox::Of(const kx_extent* extent) {
  if (kx_extent_is_empty(extent)) return std::nullopt;
  const double degrees = extent->factor * kDegreesPerRadian;
  return DegreeBox{extent->llon * degrees + extent->primem, extent->slat * degrees,
                   extent->rlon * degrees + extent->primem, extent->nlat * degrees};
}

// On an axis from -180 to 180, a box from 170 to -170 becomes 170 to 190, which overlaps as it is
// and again as -190 to -170; the result is -190 to 190.
std::optional<DegreeBox> TurnedTo(const GridAxis& lon, DegreeBox box, double tolerance) {
  if (box.east < box.west) box.east += 360;

  // A box across the seam of a global grid overlaps it twice, and then all between stays too.
  double west = kx_infinity(1);
  double east = kx_infinity(-1);
  for (const double turn : kTurns) {
    const bool overlaps = IsBelow(box.west + turn, lon.max, tolerance) &&
                          IsBelow(lon.min, box.east + turn, tolerance);
    if (!overlaps) continue;
    west = std::min(west, box.west + turn);
    east = std::max(east, box.east + turn);
  }
  if (!(west < east)) return std::nullopt;
  return DegreeBox{west, box.south, east, box.north};
}

// Both directions are tested before either axis is clipped, so a miss leaves them unchanged.
std::optional<GridCut> ClipToBox(GridAxis& lon, GridAxis& lat, const DegreeBox& box,
                                 double tolerance) {
  const std::optional<DegreeBox> turned = TurnedTo(lon, box, tolerance);
  const bool overlaps = turned && box.south < box.north && IsBelow(box.south, lat.max, tolerance) &&
                        IsBelow(lat.min, box.north, tolerance);
  if (!overlaps) return std::nullopt;
  return GridCut{lon.Clip(turned->west, turned->east), lat.Clip(box.south, box.north)};
}

std::optional<GridCut> ClipToExtent(GridAxis& lon, GridAxis& lat, const kx_extent* extent) {
  const std::optional<DegreeBox> box = DegreeBox::Of(extent);
  return box ? ClipToBox(lon, lat, *box) : GridCut{};
}

}  // namespace tabrinx
