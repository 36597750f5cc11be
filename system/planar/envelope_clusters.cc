// WKSEnvelope: the area that many envelopes cover, and merging them into a few.

#include <cfloat>
#include <new>
#include <vector>

#include "include/system/skip_list.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {
namespace {

// Where the range of envelope `index` on one axis starts or ends.
struct EdgeEvent {
  double coordinate = 0;
  int32_t index = 0;
  bool isStart = false;
};

// Ties go to the lower index, so edges of different envelopes stay distinct keys in the skip list.
// The two edges of one envelope differ in their coordinate, because only ranges with a positive
// size are listed.
int CompareEdgeEvents(const EdgeEvent& a, const EdgeEvent& b) {
  const int order = CompareDoubles(a.coordinate, b.coordinate);
  return order != 0 ? order : CompareInts(a.index, b.index);
}

// Of the envelopes for which `size` is not 0, in order.
std::vector<EdgeEvent> ListEdges(const WKSEnvelope* envelopes, int count, bool alongX,
                                 double (WKSEnvelope::*size)() const) {
  std::vector<EdgeEvent> events;
  for (int i = 0; i < count; ++i) {
    const WKSEnvelope& envelope = envelopes[i];
    // The negated test also skips a size that is NaN, which would upset the sort.
    if (!((envelope.*size)() > 0)) continue;
    events.push_back({alongX ? envelope.xmin : envelope.ymin, i, true});
    events.push_back({alongX ? envelope.xmax : envelope.ymax, i, false});
  }
  std::ranges::sort(events, [](auto& a, auto& b) { return CompareEdgeEvents(a, b) < 0; });
  return events;
}

// Sums the length that ranges cover, from their events in order.
class CoveredLength {
 public:
  // The stretch since the previous event counts once, however many ranges are open over it. Ranges
  // 0 to 4 and 2 to 6 give the events 0, 2, 4 and 6, which add 0, 2, 2 and 2, so the length is 6
  // and not 8.
  void Add(const EdgeEvent& event) {
    if (m_openRanges != 0) m_length += event.coordinate - m_previous;
    m_openRanges += event.isStart ? 1 : -1;
    m_previous = event.coordinate;
  }
  double Get() const { return m_length; }

 private:
  double m_length = 0;
  double m_previous = 0;
  int m_openRanges = 0;
};

// A vertical line sweeps from left to right, and knows the y ranges that it meets.
double SweepArea(const WKSEnvelope* envelopes, int count) {
  // Squares from (0, 0) to (2, 2) and from (1, 1) to (3, 3) give strips of width 1 that cover 2, 3
  // and 2 in y, so the area is 7, which is 4 + 4 - 1.
  const std::vector<EdgeEvent> events = ListEdges(envelopes, count, true, &WKSEnvelope::Area);
  SkipList<EdgeEvent> met(CompareEdgeEvents, /*blockSize=*/20, /*seed=*/1);
  double area = 0;
  // No strip follows the last event. Adding to k, instead of subtracting from the unsigned size,
  // keeps an empty list from wrapping around.
  for (size_t k = 0; k + 1 < events.size(); ++k) {
    const int32_t i = events[k].index;
    for (const EdgeEvent& edge :
         {EdgeEvent{envelopes[i].ymin, i, true}, {envelopes[i].ymax, i, false}}) {
      // The search comes first because both the removal and the insertion without a search of its
      // own go by the place that it finds.
      met.Find(edge);
      if (!events[k].isStart) {
        met.RemoveCurrent();
      } else if (EdgeEvent* key = met.NewNodeKey()) {
        *key = edge;
        met.Insert(/*search=*/false);
      } else {
        throw std::bad_alloc();
      }
    }
    // Summed anew for each strip, so the time grows with the square of the number of envelopes
    // that overlap in x.
    CoveredLength covered;
    for (SkipList<EdgeEvent>::Iterator it(met); const EdgeEvent* edge = it.Next();)
      covered.Add(*edge);
    area += (events[k + 1].coordinate - events[k].coordinate) * covered.Get();
  }
  return area;
}

// Merges the cheapest pair again and again. `cost(i, j, scale)` prices two envelopes that are not
// empty, and `merged(i, j)` hears that j has gone into i.
template <class Cost, class Merged>
int MergeGreedily(WKSEnvelope* envelopes, int count, double minArea, double threshold, int maxCount,
                  Cost cost, Merged merged) {
  if (count < 1) return 0;
  // Without a limit, `left <= maxCount` holds from the start and the threshold alone decides when
  // to stop.
  if (maxCount < 1) maxCount = count;
  threshold = std::clamp(threshold, 0.0, 1.0);
  const WKSEnvelope all = WKSEnvelope::UnionOf(envelopes, count);
  // These cases end in one envelope without pricing a pair. Past this point the whole has some
  // extent, on which the fallback for `scale` relies.
  if (maxCount == 1 || threshold == 1 || all.MaxDimension() == 0) {
    envelopes[0] = all;
    return 1;
  }
  double scale = std::max(minArea, all.Area());
  // Squared because costs of lines divide by the root of the scale: for a whole of length 10 the
  // scale is 100, and a gap of 3 costs 0.3.
  if (scale == 0) scale = all.MaxDimension() * all.MaxDimension();

  int left = count;
  // Each round prices all remaining pairs again, so the time can grow with the cube of `count`.
  for (; left >= 2; --left) {
    double least = DBL_MAX;
    int into = -1;
    int from = -1;
    for (int i = 0; i < count; ++i) {
      for (int j = i + 1; j < count && !envelopes[i].IsEmpty(); ++j) {
        const double price = envelopes[j].IsEmpty() ? DBL_MAX : cost(i, j, scale);
        // An empty envelope is priced DBL_MAX, which is not below the initial `least`, so it is
        // not chosen. Among equal prices the first pair wins.
        if (!(price < least)) continue;
        least = price;
        into = i;
        from = j;
      }
    }
    // Above `maxCount` the cheapest pair merges whatever it costs. With a limit of 2 and a
    // threshold of 0.1, three envelopes merge even at 0.9, but two stay apart at that price.
    if (into < 0 || (left <= maxCount && least > threshold)) break;
    envelopes[into] |= envelopes[from];
    // Emptied and not removed, so that indices stay valid for the callbacks until the loop is
    // over.
    envelopes[from].SetEmpty();
    merged(into, from);
  }
  if (left == count) return count;
  const auto isEmpty = [](const WKSEnvelope& envelope) { return envelope.IsEmpty(); };
  // Keeps the order of the survivors. Entries behind the returned count hold unspecified values.
  return static_cast<int>(std::remove_if(envelopes, envelopes + count, isEmpty) - envelopes);
}

}  // namespace

double WKSEnvelope::UnionArea(const WKSEnvelope* envelopes, int count, int* dimension) {
  const WKSEnvelope all = UnionOf(envelopes, count);
  // The box around all decides the dimension. A horizontal and a vertical line that cross have
  // dimension 2 and area 0.
  if (all.Area() != 0) {
    if (dimension) *dimension = 2;
    return SweepArea(envelopes, count);
  }
  // A caller that does not ask for the dimension could not tell a length from an area, so it gets
  // 0.
  if (dimension == nullptr) return 0;
  *dimension = all.MaxDimension() != 0 ? 1 : 0;
  // Everything lies on one line along an axis here, so the ranges on that axis suffice. For a
  // single point no envelope has a size, and the sum stays 0.
  CoveredLength covered;
  for (const EdgeEvent& edge :
       ListEdges(envelopes, count, all.Height() == 0, &WKSEnvelope::MaxDimension)) {
    covered.Add(edge);
  }
  return covered.Get();
}

// The cost is what the joined box covers beyond the two. The boxes (0, 0) to (2, 2) and (1, 1) to
// (3, 3) join to 9 and cover 7, so a scale of 10 gives 0.2.
double WKSEnvelope::MergeCost(WKSEnvelope a, WKSEnvelope b, double scale) {
  if (a.IsEmpty() || b.IsEmpty()) return DBL_MAX;
  const WKSEnvelope both = a | b;
  const bool hasArea = both.Area() > 0;
  const auto size = [hasArea](const WKSEnvelope& e) {
    return hasArea ? e.Area() : e.MaxDimension();
  };
  if (size(both) == 0) return scale > 0 ? 1 : 0;
  const double covered = size(a) + size(b) - size(a & b);
  // Without a positive scale the cost is a share of the joined box. Lengths are divided by the
  // root, as the scale is an area.
  const double unit = !(scale > 0) ? size(both) : hasArea ? scale : std::sqrt(scale);
  return (size(both) - covered) / unit;
}

// Prices only the present boxes, so space wasted by an earlier merge counts as covered in later
// ones.
int WKSEnvelope::MergeEnvelopes(WKSEnvelope* envelopes, int count, double minArea, double threshold,
                                int maxCount) {
  const auto cost = [&](int i, int j, double scale) {
    return MergeCost(envelopes[i], envelopes[j], scale);
  };
  return MergeGreedily(envelopes, count, minArea, threshold, maxCount, cost, [](int, int) {});
}

// Prices against the given envelopes, so earlier waste still counts. If unit squares at x 0 and 2
// have merged into a 3 by 1 box, joining a full 3 by 1 box on top costs 1 / scale here, but 0 in
// MergeEnvelopes.
int WKSEnvelope::MergeEnvelopesExact(WKSEnvelope* envelopes, int count, double minArea,
                                     double threshold, int maxCount) {
  // The given envelopes that each of the present ones stands for.
  std::vector<std::vector<WKSEnvelope>> members;
  for (int i = 0; i < count; ++i) members.emplace_back(1, envelopes[i]);
  // Kept outside the lambda so that its memory serves one call after another.
  std::vector<WKSEnvelope> pair;

  const auto cost = [&](int i, int j, double scale) {
    pair = members[i];
    pair.insert(pair.end(), members[j].begin(), members[j].end());
    int dimension = 0;
    const double covered = UnionArea(pair.data(), static_cast<int>(pair.size()), &dimension);
    const WKSEnvelope both = envelopes[i] | envelopes[j];
    if (dimension == 1) return (both.MaxDimension() - covered) / std::sqrt(scale);
    return (both.Area() - covered) / scale;
  };
  const auto merged = [&](int into, int from) {
    // The list of `from` may stay behind, since its envelope is empty by now and is not priced
    // again.
    members[into].insert(members[into].end(), members[from].begin(), members[from].end());
  };
  return MergeGreedily(envelopes, count, minArea, threshold, maxCount, cost, merged);
}

}  // namespace tabrinx
