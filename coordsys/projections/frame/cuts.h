// What the horizons of interrupted maps are drawn with. The geographic horizon of such a map is a
// list of thin excluded rings, one along each line where the globe is cut open. Radians throughout.
#pragma once

#include <vector>

#include "coordsys/horizons/horizon.h"
#include "coordsys/projections/frame/map.h"

namespace tabrinx {

using LonLatPath = std::vector<LonLat>;

// How far a ring or an outline stays from a cut.
inline constexpr double kCutMargin = 2e-7;
// A point on a cut belongs to a certain side, though its unit's rounding moved it so far across.
inline constexpr double kCutRounding = 4 * KX_TOLERANCE;

// Lists of one part; null without memory. A ring must bring its closing point.
kx_horizon* NewValidRing(const LonLatPath& ring, int wrap = KX_WRAP_NONE);
kx_horizon* NewExcludedRing(const LonLatPath& ring, int wrap);
kx_horizon* NewLine(LonLat from, LonLat to, int wrap = KX_WRAP_NONE);

// Collects lists of one part and joins them. A local value.
class HorizonParts {
 public:
  // Takes the list over.
  void Add(kx_horizon* part) { m_parts.push_back(OwnedHorizon(part)); }
  // The joined list, for the caller to own; null when a part was null.
  kx_horizon* Finish();

 private:
  std::vector<OwnedHorizon> m_parts;
};

// The wrap code of a part along one meridian: both ways when that is within `margin` of 0.
int WrapOfMeridian(double lon, double margin = 0);
// That of any part: both ways when it has longitudes of both signs.
int WrapOfPath(const LonLatPath& path);

// Appends the parallels at every quarter degree strictly between two latitudes on one meridian.
void AppendMeridian(LonLatPath* path, double lon, double fromLat, double toLat);
// Appends the way from a pole (`pole` is its latitude) along one side of a cut to the equator, and
// back along the other, with the map on the right. Both ends are left out.
void AppendNotch(LonLatPath* path, double lon, double pole);

// The excluded ring around a meridian from the equator to a pole, and from pole to pole.
kx_horizon* NewHalfMeridianCut(double lon, double pole);
kx_horizon* NewMeridianCut(double lon);

// On the unit sphere: `count` points, at least two, at equal distances along a great circle, both
// ends included; the azimuth at the start; and the end of a line.
LonLatPath GreatArc(LonLat from, LonLat to, int count);
double AzimuthOfArc(LonLat from, LonLat to);
LonLat EndOfArc(LonLat from, double azimuth, double length);

}  // namespace tabrinx
