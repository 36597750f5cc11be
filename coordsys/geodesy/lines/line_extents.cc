/*
 * Bounds a line by its two ends first, then widens the bounds where its latitude turns on the way.
 * The public functions normalize the points, build an Extent and let it write the outputs that are
 * wanted. Geodesics and great ellipses share one path: the inverse problem gives the azimuths at
 * both ends, and their north components tell whether a vertex lies at an end, between them or
 * nowhere. Rhumb lines need the ends alone.
 */
#include "coordsys/geodesy/lines/line_extents.h"

#include <algorithm>

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/geodesy/lines/geodesic_line.h"
#include "coordsys/geodesy/lines/line_conventions.h"

namespace tabrinx {
namespace {

// Starts out as NaN without a vertex, which is the answer when there is no extent. ExtentOfEnds()
// fills the first four fields by position, so their order matters.
struct Extent {
  int Store(double* latMinOut, double* latMaxOut, double* lonFromOut, double* lonToOut,
            double* lonVertexOut) const {
    StoreIfWanted(latMinOut, latMin);
    StoreIfWanted(latMaxOut, latMax);
    StoreIfWanted(lonFromOut, lonFrom);
    StoreIfWanted(lonToOut, lonTo);
    StoreIfWanted(lonVertexOut, lonVertex);
    return vertex;
  }

  void AddVertex(bool north, LonLat point) {
    vertex = north ? KX_VERTEX_NORTH : KX_VERTEX_SOUTH;
    lonVertex = point.lon;
    latMin = std::min(latMin, point.lat);
    latMax = std::max(latMax, point.lat);
  }

  double latMin = kx_nan();
  double latMax = kx_nan();
  double lonFrom = kx_nan();
  double lonTo = kx_nan();
  double lonVertex = kx_nan();
  int vertex = KX_VERTEX_NONE;
};

// For a line that spans no longitude: the meridian of its ends, or 0 when two poles disagree.
double OwnMeridian(LonLat p1, LonLat p2) {
  if (IsPole(p1.lat) != IsPole(p2.lat)) return IsPole(p1.lat) ? p2.lon : p1.lon;
  if (kx_double_eq(p1.lon, p2.lon)) return p1.lon;
  return IsNearZero(LongitudeStep(p1, p2)) ? kPi : 0;
}

// Of the ends alone. The sign of `eastward` is the line's way; 0 stands for meridians.
Extent ExtentOfEnds(LonLat p1, LonLat p2, double eastward) {
  if (std::isnan(p1.lon + p1.lat + p2.lon + p2.lat + eastward)) return {};
  Extent extent = {std::min(p1.lat, p2.lat), std::max(p1.lat, p2.lat), p1.lon, p2.lon};
  if (IsPole(p1.lat) || IsPole(p2.lat) || IsNearZero(LongitudeStep(p1, p2))) {
    extent.lonFrom = extent.lonTo = OwnMeridian(p1, p2);
    return extent;
  }
  // A line going west from 10° to -20° is stored as -20° to 10°. Over a pole neither way is east,
  // so the smaller longitude comes first.
  if (eastward < 0 || (eastward == 0 && p1.lon > p2.lon)) std::swap(extent.lonFrom, extent.lonTo);

  // A bound on the antimeridian takes the side of the other.
  if (IsHalfTurn(extent.lonFrom) && !IsNearZero(extent.lonTo)) {
    // From 180° to -170° becomes -180° to -170°, without a jump of a whole turn.
    extent.lonFrom = std::copysign(extent.lonFrom, extent.lonTo);
  }
  if (IsHalfTurn(extent.lonTo) && !IsNearZero(extent.lonFrom)) {
    extent.lonTo = std::copysign(extent.lonTo, extent.lonFrom);
  }
  return extent;
}

// The first vertex ahead of a start that is none. A meridian keeps its longitude at the pole.
LonLat VertexAhead(double e2, LonLat start, SinCos heading) {
  const EllipsoidShape shape(e2);
  const GeodesicLine line(shape, ReducedLatitude(shape.axisRatio, start.lat), heading);
  // The sine is 1 for a northward heading and -1 for a southward one, with a cosine of 0: a
  // quarter turn of arc from the equator, where the latitude peaks.
  const SinCos vertex = {SignOf(heading.cos), 0};
  const double dlon = heading.sin == 0 ? 0 : line.Longitude(line.ArcTo(vertex));
  return {kx_angle_normalize(start.lon + dlon), line.GeodeticLatitude(vertex)};
}

// Of the line that is a geodesic on the ellipsoid `lineE2` when the latitudes are taken as
// geocentric ones of the ellipsoid `geocentricE2`. One of the two is a sphere.
Extent ExtentWithVertex(double lineE2, double geocentricE2, LonLat p1, LonLat p2) {
  if (AreCoincident(p1, p2)) return ExtentOfEnds(p1, p2, 0);
  if (IsPole(p1.lat) || IsPole(p2.lat)) {
    Extent extent = ExtentOfEnds(p1, p2, 0);
    const double pole = IsPole(p2.lat) ? p2.lat : p1.lat;
    extent.AddVertex(pole > 0, {extent.lonFrom, pole});
    return extent;
  }

  // Geocentric latitudes keep directions from the centre, so they turn a great ellipse into a
  // great circle. With `geocentricE2` 0, for a geodesic, they are the latitudes as given.
  const LonLat start = {p1.lon, kx_lat_geodetic_to_geocentric(geocentricE2, p1.lat)};
  double az12, az21;
  kx_geodesic_inverse(1, lineE2, start.lon, start.lat, p2.lon,
                      kx_lat_geodetic_to_geocentric(geocentricE2, p2.lat), nullptr, &az12, &az21);
  const SinCos departure = SinCos::Exact(az12);
  // The azimuth at the end looks back to the start, so its negated cosine is the north component
  // of travel there.
  const double northAtEnd = -kx_cos_exact(az21);
  Extent extent = ExtentOfEnds(p1, p2, departure.sin);
  if (departure.cos == 0) {
    // The start itself is the vertex. Along the equator both components are 0, and it counts as a
    // northern one.
    extent.AddVertex(northAtEnd <= 0, p1);
  } else if (northAtEnd == 0) {
    extent.AddVertex(departure.cos > 0, p2);
  } else if (departure.cos * northAtEnd < 0) {
    // Leaving at 60° and arriving with a heading of 120° gives 0.5 * -0.5 < 0: the line has turned
    // in between.
    LonLat vertex = VertexAhead(lineE2, start, departure);
    vertex.lat = kx_lat_geocentric_to_geodetic(geocentricE2, vertex.lat);
    extent.AddVertex(departure.cos > 0, vertex);
  }
  return extent;
}

}  // namespace

int kx_geodesic_extent(double e2, double lon1, double lat1, double lon2, double lat2,
                       double* latMin, double* latMax, double* lonFrom, double* lonTo,
                       double* lonVertex) {
  return ExtentWithVertex(e2, 0, LonLat::Normalized(lon1, lat1), LonLat::Normalized(lon2, lat2))
      .Store(latMin, latMax, lonFrom, lonTo, lonVertex);
}

int kx_great_ellipse_extent(double e2, double lon1, double lat1, double lon2, double lat2,
                            double* latMin, double* latMax, double* lonFrom, double* lonTo,
                            double* lonVertex) {
  return ExtentWithVertex(0, e2, LonLat::Normalized(lon1, lat1), LonLat::Normalized(lon2, lat2))
      .Store(latMin, latMax, lonFrom, lonTo, lonVertex);
}

int kx_rhumb_extent(double, double lon1, double lat1, double lon2, double lat2, double* latMin,
                    double* latMax, double* lonFrom, double* lonTo, double* lonVertex) {
  const LonLat p1 = LonLat::Normalized(lon1, lat1);
  const LonLat p2 = LonLat::Normalized(lon2, lat2);
  // At a constant azimuth the latitude never turns back, so the ends bound it.
  return ExtentOfEnds(p1, p2, LongitudeStep(p1, p2))
      .Store(latMin, latMax, lonFrom, lonTo, lonVertex);
}

int kx_normal_section_extent(double, double, double, double, double, double* latMin, double* latMax,
                             double* lonFrom, double* lonTo, double* lonVertex) {
  return Extent().Store(latMin, latMax, lonFrom, lonTo, lonVertex);
}

}  // namespace tabrinx
