#include "cdfutilitylib/shapes/curve_box.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace tabrinx::cdf {
namespace {

using std::numbers::pi;

constexpr uint32_t kArcIsDegenerate = 0x61;
constexpr uint32_t kArcIsCounterClockwise = 0x8;
constexpr uint32_t kArcIsMinor = 0x10;

constexpr uint32_t kEllipseIsDegenerate = 0x6C1;
constexpr uint32_t kEllipseIsCounterClockwise = 0x800;
constexpr uint32_t kEllipseIsWhole = 0x2000;
constexpr double kNegligibleTilt = 1e-13;

void IncludeX(double x, WKSEnvelope* box) {
  if (std::isfinite(x)) box->Union(x, box->ymin);
}
void IncludeY(double y, WKSEnvelope* box) {
  if (std::isfinite(y)) box->Union(box->xmin, y);
}

// Counter-clockwise from the positive x axis: an even code is on an axis, an odd one between two.
constexpr int kDirectionCodes = 8;

int DirectionCode(const WKSPoint& v) {
  if (v.y == 0) return v.x < 0 ? 4 : 0;
  if (v.x == 0) return v.y > 0 ? 2 : 6;
  if (v.y > 0) return v.x > 0 ? 1 : 3;
  return v.x < 0 ? 5 : 7;
}

void IncludeCircularArc(const Curve& arc, const WKSPoint& from, const WKSPoint& to,
                        WKSEnvelope* box) {
  if (arc.bits & kArcIsDegenerate) return;
  const WKSPoint centre(arc.parameters[0], arc.parameters[1]);
  const double radius = std::sqrt((from - centre).SquaredLength());
  int first = DirectionCode(from - centre);
  int last = DirectionCode(to - centre);
  if (arc.bits & kArcIsCounterClockwise) std::swap(first, last);

  // The arc now runs clockwise. With both ends in one quadrant it passes no axis, or all four.
  int span = (first - last + kDirectionCodes) % kDirectionCodes;
  if (span == 0) {
    if (from != to && (arc.bits & kArcIsMinor)) return;
    span = kDirectionCodes;
  }
  const auto passes = [&](int axis) {
    return (first - axis + kDirectionCodes) % kDirectionCodes <= span;
  };
  if (passes(0)) IncludeX(centre.x + radius, box);
  if (passes(2)) IncludeY(centre.y + radius, box);
  if (passes(4)) IncludeX(centre.x - radius, box);
  if (passes(6)) IncludeY(centre.y - radius, box);
}

// The values at which one coordinate of a cubic Bézier curve turns back; NaN where it does not.
std::array<double, 2> BezierTurns(double p0, double p1, double p2, double p3) {
  // A third of the derivative is a t^2 + 2 b t + c. This form of its roots also holds for a = 0.
  const double c = p1 - p0;
  const double b = (p2 - p1) - c;
  const double a = (p3 - p0) - 3 * (p2 - p1);
  const double q = -(b + std::copysign(std::sqrt(b * b - a * c), b));
  const auto valueAt = [&](double t) {
    return 0 < t && t < 1 ? p0 + t * (3 * c + t * (3 * b + t * a)) : NaNDouble;
  };
  return {valueAt(q / a), valueAt(c / q)};
}

void IncludeBezier(const Curve& curve, const WKSPoint& from, const WKSPoint& to, WKSEnvelope* box) {
  const auto& p = curve.parameters;
  for (const double x : BezierTurns(from.x, p[0], p[2], to.x)) IncludeX(x, box);
  for (const double y : BezierTurns(from.y, p[1], p[3], to.y)) IncludeY(y, box);
}

void IncludeEllipticArc(const Curve& arc, const WKSPoint& from, const WKSPoint& to,
                        WKSEnvelope* box) {
  const bool isWhole = (arc.bits & kEllipseIsWhole) != 0;
  if ((arc.bits & kEllipseIsDegenerate) || (from == to && !isWhole)) return;
  const WKSPoint centre(arc.parameters[0], arc.parameters[1]);
  const double rotation = arc.parameters[2];
  const double major = arc.parameters[3];
  const double minor = major * arc.parameters[4];

  // Around its centre the ellipse is xx x^2 + 2 xy x y + yy y^2 = 2.
  const double p = 1 / (major * major);
  const double q = 1 / (minor * minor);
  const double u = (p - q) * std::cos(2 * rotation);
  const double xx = (p + q) + u;
  const double yy = (p + q) - u;
  double xy = (p - q) * std::sin(2 * rotation);
  // Relative, since all three shrink with the square of the ellipse's size.
  if (std::abs(xy) < kNegligibleTilt * (p + q)) xy = 0;
  const double determinant = xx * yy - xy * xy;
  const double halfWidth = std::sqrt(2 * yy / determinant);
  const double halfHeight = std::sqrt(2 * xx / determinant);

  double first = std::atan2(from.y - centre.y, from.x - centre.x);
  double last = std::atan2(to.y - centre.y, to.x - centre.x);
  if (!(arc.bits & kEllipseIsCounterClockwise)) std::swap(first, last);
  const auto turnTo = [&](double angle) { return std::fmod(angle - first + 4 * pi, 2 * pi); };
  const auto passes = [&](double angle) { return isWhole || turnTo(angle) <= turnTo(last); };

  const double towardsRightmost = -std::atan(xy / yy);
  const double towardsHighest = std::atan(xy / xx) + pi / 2;
  if (passes(towardsRightmost)) IncludeX(centre.x + halfWidth, box);
  if (passes(towardsRightmost - pi)) IncludeX(centre.x - halfWidth, box);
  if (passes(towardsHighest)) IncludeY(centre.y + halfHeight, box);
  if (passes(towardsHighest - pi)) IncludeY(centre.y - halfHeight, box);
}

}  // namespace

WKSEnvelope CurveBox(const Curve& curve, const WKSPoint& from, const WKSPoint& to) {
  if (from.IsEmpty() || to.IsEmpty()) return {};
  WKSEnvelope box(from, to);
  if (curve.type == kCircularArcSegment) IncludeCircularArc(curve, from, to, &box);
  if (curve.type == kBezierSegment) IncludeBezier(curve, from, to, &box);
  if (curve.type == kEllipticArcSegment) IncludeEllipticArc(curve, from, to, &box);
  return box;
}

}  // namespace tabrinx::cdf
