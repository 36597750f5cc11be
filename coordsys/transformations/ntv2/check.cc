// Checking an NTv2 grid, and repairing the names and texts of its headers.

#include "coordsys/transformations/ntv2/hierarchy.h"

namespace tabrinx {
namespace {

struct Detail {
  const char* label;
  Ntv2ValueText value;
};
using Details = std::initializer_list<Detail>;

// Prints problems, the file's path before the first, and keeps the code of the last.
class Report {
 public:
  // `result` is the code reached so far. Handing it from one report to the next is what prints the
  // path only once for a whole check. The path is not copied and must outlive the report.
  Report(const char* path, FILE* stream, int result)
      : m_path(path), m_stream(stream), m_result(result) {}

  int result() const { return m_result; }

  // What the problems that follow are about.
  template <class... Indexes>
  void SetSubject(const char* format, Indexes... indexes) {
    PrintTo(m_subject, format, indexes...);
  }

  // `axis` takes the place of each "%s" in the text, and of the one in a label.
  void Problem(int code, const char* text, Details details = {}, const char* axis = "") {
    // Must come before the code changes, since Begin looks at the old one.
    Begin();
    m_result = code;
    if (!m_stream) return;
    Print(m_stream, "  %s: ", m_subject);
    Print(m_stream, text, axis, axis);
    Print(m_stream, "\n");
    for (const Detail& detail : details) {
      Print(m_stream, "    %-11s = %s\n", detail.label, detail.value.c_str());
    }
  }

  // Replaces the text in place even without a stream, but only a reported repair changes the
  // result.
  void Repair(Ntv2Text& stored, const Ntv2Text& expected) {
    if (stored == expected) return;
    if (m_stream) {
      NeedsFixing();
      Print(m_stream, "  %s: \"", m_subject);
      for (const unsigned char c : stored.chars()) {
        const bool printable = c >= 32 && c < 128;
        // Control characters appear in caret notation: byte 1 prints as ^A, since 1 + 64 is 65,
        // the letter A.
        if (!printable) fputc('^', m_stream);
        fputc(printable ? c : c + 64, m_stream);
      }
      Print(m_stream, "\" should be \"%s\"\n", expected.c_str());
    }
    stored = expected;
  }

  // Lifts the result from OK only, so an error found earlier is not hidden by a mere repair.
  void NeedsFixing() {
    Begin();
    if (m_result == KX_NTV2_OK) m_result = KX_NTV2_NEEDS_FIXING;
  }

 private:
  void Begin() const {
    if (m_stream && m_result == KX_NTV2_OK) Print(m_stream, "%s:\n", m_path);
  }

  const char* m_path;
  FILE* m_stream;
  int m_result;
  char m_subject[48] = "";
};

void RepairTexts(Report& report, std::initializer_list<Ntv2Record<Ntv2Text>*> records) {
  uint32_t fixes = 0;
  for (auto* record : records) report.Repair(record->value, record->value.Cleaned(fixes));
}

// The words and codes of the reports on one axis.
struct AxisTerms {
  GridAxis kx_ntv2_subgrid::*axis;
  const char* word;
  const char *min, *max, *inc;
  const char *subMin, *subMax, *subInc, *parMin, *parMax, *parInc;
  const char *subMinLine, *subMaxLine, *parMinLine, *parMaxLine, *parIncLine;
  int rangeCode, minCode, maxCode, incCode;
};

// The fields are filled by position, so the order here must match AxisTerms. `axis` gives the
// member and the lower-case labels, `AXIS` the upper-case labels and the codes: lat with LAT makes
// &kx_ntv2_subgrid::lat, "LAT_MIN" and KX_NTV2_LAT_MIN.
#define KX_AXIS_TERMS(axis, AXIS)                                                                 \
  {                                                                                               \
    &kx_ntv2_subgrid::axis, #AXIS, #AXIS "_MIN", #AXIS "_MAX", #AXIS "_INC", "sub " #axis "_min", \
        "sub " #axis "_max", "sub " #axis "_inc", "par " #axis "_min", "par " #axis "_max",       \
        "par " #axis "_inc", "sub " #AXIS "_MIN", "sub " #AXIS "_MAX", "par " #AXIS "_MIN",       \
        "par " #AXIS "_MAX", "par " #AXIS "_INC", KX_NTV2_##AXIS##_RANGE, KX_NTV2_##AXIS##_MIN,   \
        KX_NTV2_##AXIS##_MAX, KX_NTV2_##AXIS##_INC                                                \
  }
constexpr AxisTerms kLat = KX_AXIS_TERMS(lat, LAT);
// Passed by reference and told apart by address (&t == &kLon), so a copy of it would get its lines
// in latitude's order.
constexpr AxisTerms kLon = KX_AXIS_TERMS(lon, LON);
#undef KX_AXIS_TERMS

void CheckDirection(Report& report, const kx_ntv2_subgrid& subgrid, const AxisTerms& t) {
  const GridAxis& axis = subgrid.*t.axis;
  // The tests are negated comparisons so that a NaN, which is neither above nor below anything,
  // counts as a problem too.
  if (!(axis.step > 0)) report.Problem(t.incCode, "%s_INC <= 0", {{t.inc, axis.step}}, t.word);
  if (!(axis.max > axis.min)) {
    report.Problem(t.rangeCode, "%s_MIN >= %s_MAX", {{t.min, axis.min}, {t.max, axis.max}}, t.word);
  }
}

// The last node, worked out from the step and the count, has to land on the stated maximum. In the
// details "n" is the number of steps and "t" the node reached.
void CheckRange(Report& report, const kx_ntv2_subgrid& subgrid, const AxisTerms& t) {
  const GridAxis& axis = subgrid.*t.axis;
  const double last = axis.NodeAt(axis.count - 1);
  if (Ntv2Equal(last, axis.max)) return;
  report.Problem(t.incCode, "%s range not a multiple of %s_INC",
                 {{t.min, axis.min},
                  {t.max, axis.max},
                  {"range", axis.max - axis.min},
                  {t.inc, axis.step},
                  {"n", axis.count - 1},
                  {"t", last}},
                 t.word);
}

int CheckSubgrid(const kx_ntv2& grid, const kx_ntv2_subgrid& subgrid, FILE* stream, int result) {
  Report report(grid.path, stream, result);
  report.SetSubject("record %3d", subgrid.index);
  const int count = subgrid.node_count;
  CheckDirection(report, subgrid, kLat);
  CheckDirection(report, subgrid, kLon);
  if (count < 1) report.Problem(KX_NTV2_GS_COUNT, "GS_COUNT <= 0", {{"num", count}});
  CheckRange(report, subgrid, kLat);
  CheckRange(report, subgrid, kLon);
  // Widened to 64 bits before multiplying: 70000 rows by 70000 columns make 4.9 billion nodes,
  // more than a 32-bit int holds.
  if (int64_t{subgrid.lat.count} * subgrid.lon.count != count) {
    report.Problem(KX_NTV2_DELTA, "NROWS * NCOLS != COUNT",
                   {{"nrows", subgrid.lat.count}, {"ncols", subgrid.lon.count}, {"num", count}});
  }
  return report.result();
}

// The child's step must go into the parent's a whole number of times. A parent step of 0.5 and a
// child step of 0.15 give 3.33, rounded to 3 cells; 3 * 0.15 is 0.45, not 0.5, so it is reported.
// A child step of 0.125 gives 4 cells and passes.
void CheckChildStep(Report& report, const GridAxis& parent, const GridAxis& child,
                    const AxisTerms& t) {
  const int cells = RoundedIndex(parent.step / child.step);
  if (Ntv2Equal(cells * child.step, parent.step)) return;
  // The reports on the two axes have the middle lines in different orders.
  Detail second = {t.parInc, parent.step};
  Detail third = {"num cells", cells};
  if (&t == &kLon) std::swap(second, third);
  report.Problem(t.incCode, "subfile %s_INC not a multiple of parent %s_INC",
                 {{t.subInc, child.step}, second, third, {"should be", cells * child.step}},
                 t.word);
}

// Tests each edge twice, for lying outside the parent and for lying off its grid lines, so one bad
// edge can give two problems. The lower edge is measured from the parent's minimum, the upper one
// from its maximum.
void CheckChildBounds(Report& report, const GridAxis& parent, const GridAxis& child,
                      const AxisTerms& t) {
  if (Ntv2Below(child.min, parent.min)) {
    Detail first = {t.subMin, child.min};
    Detail second = {t.parMin, parent.min};
    if (&t == &kLon) std::swap(first, second);
    report.Problem(t.minCode, "subfile %s_MIN < parent %s_MIN", {first, second}, t.word);
  }
  int cells = RoundedIndex(parent.PositionOf(child.min));
  double line = parent.NodeAt(cells);
  if (!Ntv2Equal(line, child.min)) {
    report.Problem(t.minCode, "subfile %s_MIN not on parent grid line",
                   {{t.parMinLine, parent.min},
                    {t.parIncLine, parent.step},
                    {"num cells", cells},
                    {t.subMinLine, child.min},
                    {"should be", line}},
                   t.word);
  }
  if (Ntv2Below(parent.max, child.max)) {
    report.Problem(t.maxCode, "subfile %s_MAX > parent %s_MAX",
                   {{t.parMax, parent.max}, {t.subMax, child.max}}, t.word);
  }
  // With a parent maximum of 50, a step of 0.5 and a child maximum of 48.8, the distance is 2.4
  // cells, rounded to 2. That line is at 49, so the edge is reported as off the grid.
  cells = RoundedIndex((parent.max - child.max) / parent.step);
  line = parent.max - cells * parent.step;
  if (!Ntv2Equal(line, child.max)) {
    report.Problem(t.maxCode, "subfile %s_MAX not on parent grid line",
                   {{t.parMaxLine, parent.max},
                    {t.parIncLine, parent.step},
                    {"num cells", cells},
                    {t.subMaxLine, child.max},
                    {"should be", line}},
                   t.word);
  }
}

// Looks only at the siblings after this one, so calling it for each in turn compares a pair once
// and does not report it twice.
int CheckLaterSiblings(const kx_ntv2& grid, const kx_ntv2_subgrid& subgrid, FILE* stream,
                       int result) {
  Report report(grid.path, stream, result);
  for (const kx_ntv2_subgrid* later = subgrid.next; later; later = later->next) {
    if (!kx_ntv2_overlap(&subgrid, later)) continue;
    report.SetSubject("record %d: record %3d", subgrid.index, later->index);
    if (subgrid.parent) {
      report.Problem(KX_NTV2_SUBFILE_OVERLAP, "subfile overlap");
    } else {
      report.Problem(KX_NTV2_PARENT_OVERLAP, "parent overlap");
    }
  }
  return report.result();
}

int ReportFixes(const kx_ntv2& grid, FILE* stream, int result) {
  // A text's position is its bit number in `fixes`, so the order here must follow the KX_NTV2_FIX_
  // flags.
  static constexpr const char* kTextsByBit[] = {"name contains unprintable character",
                                                "name contains lowercase letter",
                                                "name contains non-alphameric character",
                                                "parent name blank",
                                                "subfile name blank",
                                                "end record not found",
                                                "end record name not all alphameric",
                                                "end record pad not all zeros"};
  Report report(grid.path, stream, result);
  for (size_t bit = 0; bit < std::size(kTextsByBit); ++bit) {
    if (!(grid.fixes >> bit & 1)) continue;
    // Outside the test of the stream, so that a caller without one still gets the code.
    report.NeedsFixing();
    if (stream) Print(stream, "  fix: %s\n", kTextsByBit[bit]);
  }
  return report.result();
}

}  // namespace

int kx_ntv2_fix_overview_names(kx_ntv2* grid, FILE* stream, int result) {
  if (!grid->keep_headers) return result;
  Report report(grid->path, stream, result);
  report.SetSubject("%s", "overview record");
  Ntv2Overview& h = grid->overview;
  Ntv2Overview::ForEach(h, [&](auto& record, const char* name) {
    // The reports have both major axes before the minor ones.
    if (&record.name == &h.minor_f.name) report.Repair(h.major_t.name, Ntv2Text::Of("MAJOR_T"));
    // A second visit to major_t finds the name already right, and Repair returns without a report.
    report.Repair(record.name, Ntv2Text::Of(name));
  });
  RepairTexts(report, {&h.gs_type, &h.version, &h.system_f, &h.system_t});
  return report.result();
}

int kx_ntv2_fix_subfile_names(kx_ntv2* grid, FILE* stream, int index, int result) {
  if (!grid->keep_headers || index < 0 || index >= std::ssize(grid->subgrids)) return result;
  Report report(grid->path, stream, result);
  report.SetSubject("subfile rec %3d", index);
  Ntv2SubfileHeader& h = grid->subgrids[index].header;
  Ntv2SubfileHeader::ForEach(
      h, [&](auto& record, const char* name) { report.Repair(record.name, Ntv2Text::Of(name)); });
  RepairTexts(report, {&h.sub_name, &h.parent, &h.created, &h.updated});
  return report.result();
}

bool kx_ntv2_overlap(const kx_ntv2_subgrid* a, const kx_ntv2_subgrid* b) {
  return Ntv2Overlaps(a->lat, b->lat.min, b->lat.max) &&
         Ntv2Overlaps(a->lon, b->lon.min, b->lon.max);
}

// Divides by both steps, which must not be zero. kx_ntv2_check comes here only after
// CheckDirection has found them positive; another caller has to see to that itself.
int kx_ntv2_check_child(const char* path, const kx_ntv2_subgrid* parent,
                        const kx_ntv2_subgrid* child, FILE* stream, int result) {
  Report report(path, stream, result);
  report.SetSubject("record %3d : parent %3d", child->index, parent->index);
  CheckChildStep(report, parent->lat, child->lat, kLat);
  report.SetSubject("record %3d: parent %3d", child->index, parent->index);
  CheckChildBounds(report, parent->lat, child->lat, kLat);
  CheckChildStep(report, parent->lon, child->lon, kLon);
  CheckChildBounds(report, parent->lon, child->lon, kLon);
  return report.result();
}

// Changes the grid as well as judging it, as kept headers are repaired on the way. The result of
// each step is handed to the next, so the code of the last problem is returned, or
// KX_NTV2_NEEDS_FIXING if there were only repairs to report.
int kx_ntv2_check(kx_ntv2* grid, FILE* stream) {
  if (!grid) return KX_NTV2_NULL_HEADER;
  int result = kx_ntv2_fix_overview_names(grid, stream, KX_NTV2_OK);
  for (const kx_ntv2_subgrid& subgrid : grid->subgrids) {
    result = kx_ntv2_fix_subfile_names(grid, stream, subgrid.index, result);
    result = CheckSubgrid(*grid, subgrid, stream, result);
  }
  // A problem within a sub-grid ends the check, because the comparisons below divide by the steps
  // and rely on the bounds tested above. This needs the error codes to be greater than
  // KX_NTV2_NEEDS_FIXING.
  if (result > KX_NTV2_NEEDS_FIXING) return result;

  for (auto* top = grid->first_top_level; top; top = top->next) {
    result = CheckLaterSiblings(*grid, *top, stream, result);
  }
  for (auto* top = grid->first_top_level; top; top = top->next) {
    for (auto* child = top->first_child; child; child = child->next) {
      result = kx_ntv2_check_child(grid->path, top, child, stream, result);
      result = CheckLaterSiblings(*grid, *child, stream, result);
    }
  }
  result = ReportFixes(*grid, stream, result);
  // Sets the report off from what follows; with a result of OK nothing was printed.
  if (result != KX_NTV2_OK && stream) Print(stream, "\n");
  return result;
}

}  // namespace tabrinx
