// The area within a ring of `count` pairs of doubles, whose last point need not repeat the first.
// It is 0 for fewer than three points.
#pragma once

namespace tabrinx {

// Whichever way the ring runs.
double kx_polygon_area_planar(int count, const double* points);

// Of longitudes and latitudes in radians, joined by the lines of `method`
// (coordsys/geodesy/lines/line_methods.h), in square units of `a`. With `clockwise` it is the area
// on the right hand of the ring, otherwise that on the left. With `parallels`, points of equal
// latitude are joined along their parallel.
double kx_polygon_area_ellipsoid(double a, double e2, int count, const double* points,
                                 bool clockwise, bool parallels, int method);

}  // namespace tabrinx
