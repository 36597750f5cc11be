// New_Zealand_Map_Grid, the conformal projection of that country's standard. A series gives the
// difference psi in isometric latitude from the origin, and a complex polynomial the grid:
//   y + i x = a (B1 z + ... + B6 z⁶),   z = psi + i (lon - lon0)
// The coefficients are the standard's and hold its ellipsoid and its latitude; of the system's own
// spheroid only the axis counts.

#include "coordsys/geodesy/complex_values.h"
#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/oblique/description.h"

namespace tabrinx {
namespace {

// The two real series count latitudes in 100,000 seconds of arc.
constexpr double kUnitsPerRadian = 2.0626480624709638;
constexpr double kRadiansPerUnit = 0.48481368110953593;

// Each begins with the factor of the first power.
constexpr std::array kToIsometric = {0.6399175073, -0.1358797613, 0.063294409, -0.02526853,
                                     0.0117879,    -0.0055161,    0.0026906,   -0.001333,
                                     0.00067,      -0.00034};
constexpr std::array kFromIsometric = {1.5627014243, 0.5185406398, -0.03333098,
                                       -0.1052906,   -0.0368594,   0.007317,
                                       0.0122,       0.00394,      -0.0013};
using ComplexSeries = std::array<kx_cx, 6>;
constexpr ComplexSeries kToGrid = {{{0.7557853228, 0},
                                    {0.249204646, 0.003371507},
                                    {-0.001541739, 0.04105856},
                                    {-0.10162907, 0.01727609},
                                    {-0.26623489, -0.36249218},
                                    {-0.6870983, -1.1651967}}};
constexpr ComplexSeries kFromGrid = {{{1.3231270439, 0},
                                      {-0.577245789, -0.007809598},
                                      {0.508307513, -0.112208952},
                                      {-0.15094762, 0.18200602},
                                      {1.01418179, 1.64497696},
                                      {1.9660549, 2.5127645}}};

struct Sum {
  kx_cx value;
  kx_cx slope;
};

Sum SumOf(const ComplexSeries& series, kx_cx z) {
  Sum sum = {series.back() * z, series.back()};
  for (size_t i = series.size() - 1; i > 0; --i) {
    const kx_cx inner = sum.value + series[i - 1];
    sum = {inner * z, sum.slope * z + inner};
  }
  return sum;
}

class NewZealandMapGrid {
 public:
  static constexpr bool kMadePerCall = true;

  explicit NewZealandMapGrid(const MapParameters& p)
      : m_meridian(p), m_a(p.a), m_origin(p[KX_SLOT_LATITUDE_OF_ORIGIN]) {}

  XY Forward(LonLat point) const {
    const double north = (point.lat - m_origin) * kUnitsPerRadian;
    const kx_cx z = {north * Polynomial(kToIsometric, north), m_meridian.DifferenceTo(point.lon)};
    const kx_cx grid = SumOf(kToGrid, z).value;
    return {m_a * grid.im, m_a * grid.re};
  }

  // The standard prescribes the inverse polynomial and two steps of Newton's method.
  LonLat Inverse(XY point) const {
    const kx_cx grid = {point.y / m_a, point.x / m_a};
    kx_cx z = SumOf(kFromGrid, grid).value;
    for (int step = 0; step < 2; ++step) {
      const Sum at = SumOf(kToGrid, z);
      z = z - (at.value - grid) / at.slope;
    }
    return {m_meridian.LongitudeAt(z.im),
            m_origin + kRadiansPerUnit * z.re * Polynomial(kFromIsometric, z.re)};
  }

 private:
  CentralMeridian m_meridian;
  double m_a;
  double m_origin;
};

template <kx_horizon* (*kCap)(double, double, double, double, double, double)>
kx_horizon* CapAroundOrigin(const double* spheroid, double* values) {
  constexpr double kRadius = 20 * kRadiansPerDegree;
  constexpr double kStep = 0.25;
  return kCap(spheroid[0], spheroid[1], values[KX_SLOT_CENTRAL_MERIDIAN],
              values[KX_SLOT_LATITUDE_OF_ORIGIN], kRadius, kStep);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  return ProjectOutline<NewZealandMapGrid>(CapAroundOrigin<kx_horizon_cap_pcs>(spheroid, values),
                                           MapParameters(spheroid, values));
}

uint32_t Flags(const MapParameters& p) {
  return NearerPoleInside(p[KX_SLOT_LATITUDE_OF_ORIGIN], 70 * kRadiansPerDegree);
}

using GridParameters =
    Parameters<Required(KX_PAR_LONGITUDE_OF_ORIGIN), Optional(KX_PAR_LATITUDE_OF_ORIGIN)>;

}  // namespace

extern constexpr ProjectionMethod kNewZealandMapGridMethod =
    MethodOf<NewZealandMapGrid, GridParameters>({
        .horizon_gcs = CapAroundOrigin<kx_horizon_cap>,
        .horizon_pcs = Outline,
        .properties = PropertiesBy<Flags>,
    });

}  // namespace tabrinx
