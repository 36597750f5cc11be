// The headers of an NTv2 file. Every record is a name of 8 characters and a value: 8 characters, a
// float64, or an int32 with 4 zero bytes, which some files leave out. Either byte order occurs.
//
//   overview    NUM_OREC (11), NUM_SREC (11), NUM_FILE, GS_TYPE (the unit), VERSION, SYSTEM_F,
//               SYSTEM_T, MAJOR_F, MINOR_F, MAJOR_T, MINOR_T
//   NUM_FILE x  SUB_NAME, PARENT, CREATED, UPDATED, S_LAT, N_LAT, E_LONG, W_LONG, LAT_INC,
//               LONG_INC, GS_COUNT; then for each node four float32: latitude shift, longitude
//               shift, and their accuracies
//   END         with 8 zero bytes
//
// Longitudes are positive west. The rows of nodes run from the south, each from the east. A text
// file has a line for each record, and one of two or four numbers for each node.
#pragma once

#include "coordsys/transformations/grids/grid.h"

namespace tabrinx {

inline constexpr int kNtv2Records = 11;  // of a header
inline constexpr int kNtv2RecordSize = 16;
inline constexpr int kNtv2NodeValues = 4;
inline constexpr int64_t kNtv2NodeSize = kNtv2NodeValues * sizeof(float);

// Eight characters, padded with blanks.
struct Ntv2Text {
  static constexpr int kLength = 8;

  static Ntv2Text Of(const char* text);

  // Blanks from the first byte on that cannot be printed. Adds the reason to `fixes`.
  Ntv2Text Cleaned(uint32_t& fixes) const;
  Ntv2Text Trimmed() const;
  bool Is(const char* text) const { return *this == Of(text); }
  bool operator==(const Ntv2Text&) const = default;
  const char* c_str() const { return text; }
  // Without the terminator, as a file has them.
  std::span<char, kLength> chars() { return std::span(text).first<kLength>(); }

  char text[kLength + 1] = {};
};

template <class Value>
struct Ntv2Record {
  Ntv2Text name;
  Value value;
};

// ForEach() calls visit(record, the name that it should have) in the order of the file.
struct Ntv2Overview {
  template <class Self, class Visit>
  static void ForEach(Self& h, Visit visit) {
    visit(h.num_orec, "NUM_OREC");
    visit(h.num_srec, "NUM_SREC");
    visit(h.num_file, "NUM_FILE");
    visit(h.gs_type, "GS_TYPE");
    visit(h.version, "VERSION");
    visit(h.system_f, "SYSTEM_F");
    visit(h.system_t, "SYSTEM_T");
    visit(h.major_f, "MAJOR_F");
    visit(h.minor_f, "MINOR_F");
    visit(h.major_t, "MAJOR_T");
    visit(h.minor_t, "MINOR_T");
  }

  Ntv2Record<int32_t> num_orec, num_srec, num_file;
  Ntv2Record<Ntv2Text> gs_type, version, system_f, system_t;
  Ntv2Record<double> major_f, minor_f, major_t, minor_t;
};

struct Ntv2SubfileHeader {
  template <class Self, class Visit>
  static void ForEach(Self& h, Visit visit) {
    visit(h.sub_name, "SUB_NAME");
    visit(h.parent, "PARENT");
    visit(h.created, "CREATED");
    visit(h.updated, "UPDATED");
    visit(h.s_lat, "S_LAT");
    visit(h.n_lat, "N_LAT");
    visit(h.e_long, "E_LONG");
    visit(h.w_long, "W_LONG");
    visit(h.lat_inc, "LAT_INC");
    visit(h.long_inc, "LONG_INC");
    visit(h.gs_count, "GS_COUNT");
  }

  Ntv2Record<Ntv2Text> sub_name, parent, created, updated;
  Ntv2Record<double> s_lat, n_lat, e_long, w_long, lat_inc, long_inc;
  Ntv2Record<int32_t> gs_count;
};

// Moves the records of a header out of the bytes of a binary file, or into them.
template <class Header>
void CodeNtv2Header(FieldCodec fields, Header& header, bool padded) {
  Header::ForEach(header, [&]<class Value>(Ntv2Record<Value>& record, const char*) {
    for (char& c : record.name.chars()) fields(c);
    if constexpr (std::is_same_v<Value, Ntv2Text>) {
      for (char& c : record.value.chars()) fields(c);
    } else {
      fields(record.value);
    }
    int32_t pad = 0;
    if (std::is_same_v<Value, int32_t> && padded) fields(pad);
  });
}

// Up to 16 significant digits, 15 where the last look like rounding: 45.0, 0.1, 1e+20. The buffer
// holds KX_NUMBER_MAX bytes. Returns it.
char* kx_ntv2_number_text(char* buffer, double value);

// A value of a record, or any other, as the text form and the reports show it.
class Ntv2ValueText {
 public:
  Ntv2ValueText(double value) { kx_ntv2_number_text(m_text, value); }
  Ntv2ValueText(int value) { kx_int_to_string(value, m_text); }
  Ntv2ValueText(const Ntv2Text& value) { PrintTo(m_text, "%s", value.Trimmed().c_str()); }

  const char* c_str() const { return m_text; }

 private:
  char m_text[KX_NUMBER_MAX];
};

}  // namespace tabrinx
