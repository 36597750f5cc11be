// Vincenty's direct formula (Survey Review 23, 1975), on the sphere of reduced latitudes.

#include "coordsys/geodesicdirect.h"

#include <cmath>

#include "coordsys/angles.h"
#include "coordsys/numbertext.h"

namespace tabrinx {
namespace {

// The iteration takes a few passes on Earth and never settles for flattenings above about 0.47.
constexpr int kMaxPasses = 200;

// So that lines along a meridian or the equator stay exactly on it.
double CosOrZero(double angle) { return std::fabs(angle) == kHalfPi ? 0 : std::cos(angle); }
double SinOrZero(double angle) { return std::fabs(angle) == kPi ? 0 : std::sin(angle); }

// The arc on the sphere that starts `sigma1` behind the equator and is `length` semi-minor axes
// long on the ellipsoid.
double ArcOfLength(double length, double sigma1, double u2) {
  const double seriesA = 1 + u2 / 16384 * (4096 + u2 * (-768 + u2 * (320 - 175 * u2)));
  const double seriesB = u2 / 1024 * (256 + u2 * (-128 + u2 * (74 - 47 * u2)));
  const double mean = length / seriesA;
  double sigma = mean;
  for (int pass = 0; pass < kMaxPasses && std::isfinite(sigma); ++pass) {
    const double previous = sigma;
    const double sine = SinOrZero(sigma);
    const double cos2m = std::cos(2 * sigma1 + sigma);
    const double third = seriesB / 6 * cos2m * (4 * sine * sine - 3) * (4 * cos2m * cos2m - 3);
    const double second = seriesB / 4 * (CosOrZero(sigma) * (2 * cos2m * cos2m - 1) - third);
    sigma = mean + seriesB * sine * (cos2m + second);
    if (kx_double_eq(sigma, previous)) break;
  }
  return sigma;
}

}  // namespace

void kx_geodesic_direct(double a, double e2, double lon1, double lat1, double distance,
                        double azimuth, double* lon2, double* lat2) {
  const double axisRatio = std::sqrt(1 - e2);
  const double flattening = 1 - axisRatio;
  const bool atPole = kx_double_eq(std::fabs(lat1), kHalfPi);
  if (atPole) lon1 = 0;
  const double reduced = std::atan2(axisRatio * std::sin(lat1), std::cos(lat1));
  const double sinU = std::sin(reduced);
  const double cosU = atPole ? 0 : std::cos(reduced);

  azimuth = kx_angle_normalize(azimuth);
  const double sinAzimuth = SinOrZero(azimuth);
  const double cosAzimuth = CosOrZero(azimuth);
  const double sinAlpha = cosU * sinAzimuth;  // Of the azimuth at the equator.
  const double cos2Alpha = 1 - sinAlpha * sinAlpha;
  const double sigma1 = std::atan2(sinU, cosU * cosAzimuth);

  const double sigma = ArcOfLength(distance / (axisRatio * a), sigma1, e2 / (1 - e2) * cos2Alpha);
  const double sinSigma = SinOrZero(sigma);
  const double cosSigma = CosOrZero(sigma);

  if (lon2) {
    const double onSphere =
        std::atan2(sinSigma * sinAzimuth, cosU * cosSigma - sinU * sinSigma * cosAzimuth);
    const double c = flattening / 16 * cos2Alpha * (4 + flattening * (4 - 3 * cos2Alpha));
    const double cos2m = std::cos(2 * sigma1 + sigma);
    const double arc = sigma + c * sinSigma * (cos2m + c * cosSigma * (2 * cos2m * cos2m - 1));
    *lon2 = kx_angle_normalize(lon1 + (onSphere - (1 - c) * flattening * sinAlpha * arc));
  }
  if (lat2) {
    const double north = sinU * sinSigma - cosU * cosSigma * cosAzimuth;
    *lat2 = std::atan2(sinU * cosSigma + cosU * sinSigma * cosAzimuth,
                       axisRatio * std::sqrt(sinAlpha * sinAlpha + north * north));
  }
}

}  // namespace tabrinx
