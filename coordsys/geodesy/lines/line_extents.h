// The latitudes and longitudes that a line between two points covers. The conventions are those of
// coordsys/geodesy/lines/geodesic.h.
//
// The longitudes run eastward from `lonFrom` to `lonTo`, perhaps across the antimeridian. Where the
// line has a vertex, a point at which its latitude turns or a pole, `lonVertex` is the longitude of
// that and the result tells its kind; otherwise they are NaN and KX_VERTEX_NONE.
#pragma once

namespace tabrinx {

enum { KX_VERTEX_SOUTH = -1, KX_VERTEX_NONE = 0, KX_VERTEX_NORTH = 1 };

int kx_geodesic_extent(double e2, double lon1, double lat1, double lon2, double lat2,
                       double* latMin, double* latMax, double* lonFrom, double* lonTo,
                       double* lonVertex);
int kx_great_ellipse_extent(double e2, double lon1, double lat1, double lon2, double lat2,
                            double* latMin, double* latMax, double* lonFrom, double* lonTo,
                            double* lonVertex);
// Never has a vertex.
int kx_rhumb_extent(double e2, double lon1, double lat1, double lon2, double lat2, double* latMin,
                    double* latMax, double* lonFrom, double* lonTo, double* lonVertex);
// This kind of line offers no extent: every output becomes NaN.
int kx_normal_section_extent(double e2, double lon1, double lat1, double lon2, double lat2,
                             double* latMin, double* latMax, double* lonFrom, double* lonTo,
                             double* lonVertex);

}  // namespace tabrinx
