// Robinson's map has no formula but a table, with the length of every fifth parallel and its
// distance from the equator. Between two rows the values lie on the parabola through those two and
// the row before. A y beyond the map gives the pole.
//
// Robinson draws the sphere of equal area, Robinson_DRU_MEL that of radius a with other lengths.

#include "coordsys/geodesy/radii.h"
#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {
namespace {

// From -5 to 90 degrees.
using Column = std::array<double, 20>;
constexpr double kRowStep = 5 * kRadiansPerDegree;
constexpr int kEquatorRow = 1;
constexpr int kLastRowBeforePole = 18;

constexpr Column kLengths = {0.9986, 1.0,    0.9986, 0.9954, 0.99,   0.9822, 0.973,
                             0.96,   0.9427, 0.9216, 0.8962, 0.8679, 0.835,  0.7986,
                             0.7597, 0.7186, 0.6732, 0.6213, 0.5722, 0.5322};
constexpr Column kDruMelLengths = {0.9844, 0.9858, 0.9844, 0.9813, 0.9759, 0.9682, 0.9591,
                                   0.9463, 0.9293, 0.9085, 0.8835, 0.8556, 0.8231, 0.7872,
                                   0.7489, 0.7084, 0.6636, 0.6125, 0.5641, 0.5246};
constexpr Column kDistances = {-0.062, 0.0,    0.062,  0.124,  0.186,  0.248,  0.31,
                               0.372,  0.434,  0.4958, 0.5571, 0.6176, 0.6769, 0.7346,
                               0.7903, 0.8435, 0.8936, 0.9394, 0.9761, 1.0};

// The values from one row (at 0) to the next (at 1).
struct Parabola {
  Parabola(const Column& column, int row)
      : start(column[row]),
        slope((column[row + 1] - column[row - 1]) / 2),
        bend((column[row + 1] + column[row - 1]) / 2 - start) {}

  double At(double part) const { return start + part * (slope + part * bend); }
  double PartFor(double value) const {
    const double rise = value - start;
    return 2 * rise / (slope + std::sqrt(slope * slope + 4 * bend * rise));
  }

  double start;
  double slope;
  double bend;
};

// The row from which to interpolate so many rows beyond the equator.
int RowAt(double rows) {
  return rows < kLastRowBeforePole - kEquatorRow ? kEquatorRow + static_cast<int>(rows)
                                                 : kLastRowBeforePole;
}

template <const Column& kLengthColumn>
class TabulatedParallels {
 public:
  Parallel AtLatitude(double lat) const {
    const double rows = std::min(std::fabs(lat), kHalfPi) * (1 / kRowStep);
    const int row = RowAt(rows);
    const double part = rows - (row - kEquatorRow);
    return {lat, std::copysign(m_top * Parabola(kDistances, row).At(part), lat), Scale(row, part)};
  }

  Parallel AtY(double y) const {
    const double distance = std::min(std::fabs(y / m_top), 1.0);
    // No rows lie further apart than the first, so this is never past the one sought.
    int row = RowAt(distance * (1 / kDistances[kEquatorRow + 1]));
    while (row < kLastRowBeforePole && kDistances[row + 1] < distance) ++row;
    const double part = distance == 1 ? 1 : Parabola(kDistances, row).PartFor(distance);
    return {std::copysign((row - kEquatorRow + part) * kRowStep, y), y, Scale(row, part)};
  }

 protected:
  TabulatedParallels(double scale, double top) : m_scale(scale), m_top(top) {}

 private:
  double Scale(int row, double part) const {
    return m_scale * Parabola(kLengthColumn, row).At(part);
  }

  double m_scale;
  double m_top;
};

class Robinson : public TabulatedParallels<kLengths> {
 public:
  explicit Robinson(const MapParameters& p) : Robinson(kScale * kx_radius_authalic(p.a, p.e2)) {}

 private:
  static constexpr double kScale = 0.8487;
  static constexpr double kHeightToWidth = 0.5072;

  explicit Robinson(double scale) : TabulatedParallels(scale, scale * kHeightToWidth * kPi) {}
};

struct RobinsonDruMel : TabulatedParallels<kDruMelLengths> {
  explicit RobinsonDruMel(const MapParameters& p) : TabulatedParallels(p.a, p.a * kHalfPi) {}
};

}  // namespace

extern constexpr ProjectionMethod kRobinsonMethod = FlatWorldMethod<Pseudocylinder<Robinson>>();
extern constexpr ProjectionMethod kRobinsonDruMelMethod =
    FlatWorldMethod<PlainPseudocylinder<RobinsonDruMel>>();

}  // namespace tabrinx
