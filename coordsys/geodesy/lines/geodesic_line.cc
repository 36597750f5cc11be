/*
 * Relates arc on the auxiliary sphere to length and longitude on the ellipsoid for one line. The
 * constructor fixes the node and the sigma of the start; an Arc from ArcOf, ArcTo or ArcOfLength
 * is then handed to the measuring methods. Its end counts from this line's node, so an Arc is of
 * use only with the line that made it. Length, lag and reduced length meet in Integrate, which
 * takes the series for e2 below kSeriesLimit and the closed form otherwise.
 */
#include "coordsys/geodesy/lines/geodesic_line.h"

#include <algorithm>

#include "coordsys/geodesy/elliptic_functions.h"
#include "coordsys/geodesy/latitude_series.h"

namespace tabrinx {
namespace {

constexpr SinCos kVertex = {1, 0};

// The sum of wave[j] * sin(2 (j + 1) sigma), by Clenshaw's recurrence.
double SumWave(const std::array<double, 4>& wave, SinCos sigma) {
  // Only the sine and cosine of 2 sigma are needed, the higher multiples come from the recurrence.
  // With wave[1] alone it gives wave[1] * 2 cos(2 sigma) * sin(2 sigma), which is wave[1] * sin(4
  // sigma).
  const SinCos doubled = sigma + sigma;
  const double factor = 2 * doubled.cos;
  const double third = wave[2] + factor * wave[3];
  const double second = wave[1] + factor * third - wave[3];
  return (wave[0] + factor * second - third) * doubled.sin;
}

}  // namespace

// The azimuth must be a unit vector. The cosine of alpha0 is a root of a sum of squares, because 1
// less the squared sine would lose its digits for a line close to the equator. m_k2 reads m_node
// and m_epsilon reads m_k2, so their order of declaration matters. A k² of 3 gives epsilon 3 / (1
// + 2)² = 1/3.
GeodesicLine::GeodesicLine(const EllipsoidShape& shape, SinCos reducedLat, SinCos azimuth)
    : m_shape(shape),
      m_reducedLat(reducedLat),
      m_azimuth(azimuth),
      m_node{azimuth.sin * reducedLat.cos,
             std::sqrt(Square(azimuth.cos) + Square(azimuth.sin * reducedLat.sin))},
      m_start(SinCos::Towards(reducedLat.sin, azimuth.cos * reducedLat.cos)),
      m_k2(shape.secondE2 * Square(m_node.cos)),
      m_epsilon(m_k2 / Square(1 + std::sqrt(1 + m_k2))) {}

GeodesicLine::Arc GeodesicLine::ArcOf(double radians) const {
  const SinCos angle = SinCos::Of(radians);
  return {radians, angle, m_start + angle};
}

GeodesicLine::Arc GeodesicLine::ArcTo(SinCos sigma) const {
  SinCos angle = sigma - m_start;
  // A sine just below zero near the half turn would otherwise turn an arc of pi into one of about
  // -pi.
  if (angle.sin <= 0) angle.sin = 0;  // rounding, at either end of the half turn
  return {angle.Radians(), angle, sigma};
}

GeodesicLine::Arc GeodesicLine::ArcOfLength(double length) const {
  const auto excess = [&](double radians) {
    const Arc arc = ArcOf(radians);
    return ValueAndSlope{Length(arc) - length, m_shape.axisRatio * Stretch(arc.end)};
  };
  // A radian of arc is between b and a long, and on average near the mean of its extremes.
  const double longest = length / m_shape.axisRatio;
  // Dividing by b gives the longest arc, and the length itself is the shortest: with an axis ratio
  // of 0.5, length 1 lies between 1 and 2 radians. For a negative length the two change places,
  // hence min and max.
  return ArcOf(SolveRising(excess, std::min(length, longest), std::max(length, longest),
                           longest * (1 - m_epsilon), LastStepTolerance(m_shape.e2)));
}

double GeodesicLine::Length(const Arc& arc) const {
  return m_shape.axisRatio * Integrate(Integral::kLength, arc);
}

// On a sphere the stretch is 1 and the spread 0, which leaves the sine of the arc.
double GeodesicLine::ReducedLength(const Arc& arc) const {
  return m_shape.axisRatio * (Stretch(arc.end) * m_start.cos * arc.end.sin -
                              Stretch(m_start) * m_start.sin * arc.end.cos -
                              m_start.cos * arc.end.cos * Integrate(Integral::kSpread, arc));
}

SinCos GeodesicLine::SphereLongitude(const Arc& arc) const {
  return {arc.angle.sin * m_azimuth.sin,
          arc.angle.cos * m_reducedLat.cos - arc.angle.sin * m_reducedLat.sin * m_azimuth.cos};
}

double GeodesicLine::LongitudeLag(const Arc& arc) const { return Integrate(Integral::kLag, arc); }

double GeodesicLine::Integrate(Integral integral, const Arc& arc) const {
  if (m_shape.e2 < kSeriesLimit) {
    const Series series = SeriesOf(integral);
    return series.rate * arc.radians +
           (SumWave(series.wave, arc.end) - SumWave(series.wave, m_start));
  }
  // The integrands are symmetric about the vertex, so the mean over this quarter turn is the
  // steady rate of the whole line.
  const double rate = ClosedForm(integral, kVertex) / kHalfPi;
  const auto wave = [&](SinCos sigma) {
    // The wave repeats after half a turn, so a sigma outside the range of ClosedForm may be moved
    // by that much: 170 degrees becomes -10.
    if (sigma.cos < 0) sigma = {-sigma.sin, -sigma.cos};
    return ClosedForm(integral, sigma) - rate * sigma.Radians();
  };
  // Whole turns enter through arc.radians alone; the wave knows just the directions of the two
  // ends.
  return rate * arc.radians + (wave(arc.end) - wave(m_start));
}

// From w = |1 - epsilon exp(2i sigma)| / (1 - epsilon). On the Earth epsilon is below 0.0018, and
// the terms left out of the length and the lag come to less than a micrometre.
GeodesicLine::Series GeodesicLine::SeriesOf(Integral integral) const {
  const double x = m_epsilon;
  const double x2 = x * x;
  const double x3 = x2 * x;
  if (integral == Integral::kSpread) return {2 * x + x2, {-x, -x2 / 4, 0, 0}};
  if (integral == Integral::kLength) {
    const double scale = 1 / (1 - x);
    return {scale * (1 + x2 / 4 + x2 * x2 / 64),
            {scale * (x3 / 16 - x / 2), scale * x2 * (x2 / 64 - 1.0 / 16), scale * x3 * (-1.0 / 48),
             scale * x2 * x2 * (-5.0 / 512)}};
  }
  // For x = 0, w is 1 and so is (2 - f) / (1 + (1 - f) w). The rate is then f sin(alpha0) and the
  // wave vanishes; the terms in x correct this.
  const double scale = m_shape.flattening * m_node.sin;
  const double h = m_shape.axisRatio / (1 + m_shape.axisRatio);
  const double scaleH = scale * h;
  return {scale - scaleH * (x + x2 * (5 - 6 * h) / 4 + x3 * (5 + h * (10 * h - 14)) / 4),
          {scaleH * (x / 2 + x2 * (0.5 - h) + x3 * (7 + h * (30 * h - 34)) / 16),
           scaleH * (x2 * (1 + 2 * h) + x3 * (1 + h * (2 - 6 * h))) / 16,
           scaleH * x3 * (1 + 2 * h * (1 + h)) * (1.0 / 48), 0}};
}

// Only the square of the cosine is used, so a sigma beyond a quarter turn would be taken for its
// mirror image. The sign of the result comes from the sine.
double GeodesicLine::ClosedForm(Integral integral, SinCos sigma) const {
  const double sin2 = Square(sigma.sin);
  const double cos2 = Square(sigma.cos);
  const double w2 = 1 + m_k2 * sin2;
  const double thirdOfCube = sigma.sin * sin2 / 3;
  if (integral == Integral::kSpread) return m_k2 * thirdOfCube * kx_ellint_rd(cos2, w2, 1);
  const double firstKind = sigma.sin * kx_ellint_rf(cos2, w2, 1);
  // w is 1 / w plus w - 1 / w, and the integral of 1 / w is the one of the first kind.
  if (integral == Integral::kLength) return firstKind + ClosedForm(Integral::kSpread, sigma);

  // Cayley's form, which stays regular beside the meridians: an integral of the third kind, less
  // the angle by which the sphere's longitude turns when its tangent is multiplied by `ratio`.
  const double secondE2 = m_shape.secondE2;
  const double thirdKind =
      firstKind - (1 + secondE2) * thirdOfCube * kx_ellint_rj(cos2, w2, 1, 1 + secondE2 * sin2);
  const double ratio = std::sqrt((1 + secondE2) / w2);
  const double east = m_node.sin * sigma.sin;
  // The difference of two arctangents in one step, multiplied through by cos² so that nothing is
  // divided by a vanishing cosine. At the vertex the turn is 0.
  const double turn = std::atan2((ratio - 1) * east * sigma.cos, cos2 + ratio * east * east);
  return secondE2 * m_shape.axisRatio * m_node.sin * thirdKind - turn;
}

}  // namespace tabrinx
