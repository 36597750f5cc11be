// The latitudes by which an ellipsoid of squared eccentricity `e2` is mapped onto a sphere, in
// radians: conformal (keeps angles), authalic (areas), rectifying (lengths along the meridians),
// reduced (the parameter of the meridian ellipse) and geocentric (the direction from the centre).
#pragma once

namespace tabrinx {

// Good to 1e-15 on the Earth's ellipsoids. On a sphere, at 0 and at a pole the argument itself
// comes back.
double kx_lat_geodetic_to_conformal(double e2, double lat);
double kx_lat_conformal_to_geodetic(double e2, double conformal);
double kx_lat_geodetic_to_authalic(double e2, double lat);
double kx_lat_authalic_to_geodetic(double e2, double authalic);
// These two go on beyond the poles, as the meridian does.
double kx_lat_geodetic_to_rectifying(double e2, double lat);
double kx_lat_rectifying_to_geodetic(double e2, double rectifying);

// A latitude beyond a pole is folded back.
double kx_lat_geodetic_to_reduced(double e2, double lat);
double kx_lat_reduced_to_geodetic(double e2, double reduced);

double kx_lat_geodetic_to_geocentric(double e2, double lat);
double kx_lat_geocentric_to_geodetic(double e2, double geocentric);

// What the conversions of one auxiliary latitude need of one ellipsoid, for callers with many
// points: seven doubles for the series from the geodetic latitude, seven for the series back, and
// up to four for the closed forms that flatter ellipsoids than the Earth's take instead.
using kx_auxlat_coef = double[18];

// The mask of a filler. With any but the first, only what the converters will read for this e2 is
// written. The conformal filler never goes beyond 16 doubles, the rectifying one beyond 17.
enum { KX_AUXLAT_ALL = 0, KX_AUXLAT_FORWARD = 1, KX_AUXLAT_INVERSE = 2 };

void kx_lat_conformal_coef(double e2, kx_auxlat_coef coef, int mask);
void kx_lat_authalic_coef(double e2, kx_auxlat_coef coef, int mask);
void kx_lat_rectifying_coef(double e2, kx_auxlat_coef coef, int mask);

// Bit for bit the results of the functions above. `coef` was filled for the same e2; on a sphere
// it is not read and may be null.
double kx_lat_geodetic_to_conformal_coef(double e2, double lat, const double* coef);
double kx_lat_conformal_to_geodetic_coef(double e2, double conformal, const double* coef);
double kx_lat_geodetic_to_authalic_coef(double e2, double lat, const double* coef);
double kx_lat_authalic_to_geodetic_coef(double e2, double authalic, const double* coef);
double kx_lat_geodetic_to_rectifying_coef(double e2, double lat, const double* coef);
double kx_lat_rectifying_to_geodetic_coef(double e2, double rectifying, const double* coef);

}  // namespace tabrinx
