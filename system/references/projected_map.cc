// The part of ProjectedCoordinateSystem that converts points and tells the shape of the map.

#include "coordsys/geodesy/angles.h"
#include "coordsys/horizons/convergence.h"
#include "coordsys/objects/systems/projection_driver.h"
#include "coordsys/runtime/memory.h"
#include "system/references/library_memory.h"
#include "system/references/projected_coordinate_system.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// The library takes coordinates as a flat array of x, y, x, y and converts them in place. The cast
// relies on a point being two doubles with no padding.
static_assert(sizeof(WKSPoint) == 2 * sizeof(double));
double* PairsOf(WKSPoint* points) { return reinterpret_cast<double*>(points); }

// A negative count means that the call itself was refused. Otherwise the number of converted
// points decides: 3 of 3 give S_OK, 2 of 3 give S_FALSE.
HRESULT ResultOfConversion(int converted, int32_t count) {
  return converted < 0 ? E_INVALIDARG : Verdict(converted == count);
}

}  // namespace

HRESULT ProjectedCoordinateSystem::Forward(int32_t count, WKSPoint* points) {
  return ResultOfConversion(kx_projcs_geog_to_proj(Definition(), count, PairsOf(points)), count);
}

HRESULT ProjectedCoordinateSystem::Inverse(int32_t count, WKSPoint* points) {
  return ResultOfConversion(kx_projcs_proj_to_geog(Definition(), count, PairsOf(points)), count);
}

HRESULT ProjectedCoordinateSystem::InverseWithLeftLongitude(double leftLongitude, int32_t count,
                                                            WKSPoint* points) {
  // The library wants the middle of the range of longitudes, not its left end. In degrees a left
  // end of 0 gives 180, hence longitudes from 0 to 360.
  const double middle = leftLongitude + HalfTurn();
  return ResultOfConversion(
      kx_projcs_proj_to_geog_near(Definition(), count, PairsOf(points), middle), count);
}

// In the unit of the geographic system: 180 for degrees, 200 for grads. The first call may have to
// make that system.
double ProjectedCoordinateSystem::HalfTurn() {
  double halfTurn;
  double tolerance;
  GetGeographicAngles(&halfTurn, &tolerance);
  return halfTurn;
}

HRESULT ProjectedCoordinateSystem::GetHorizon(WKSEnvelope* box, VARIANT_BOOL* inclusive,
                                              IUnknown** shape) {
  if (!box || !inclusive || !shape) return E_POINTER;
  // A search that finds nothing is remembered too, as an empty box, so it is not repeated until
  // NotifyChanged. The call still succeeds then.
  if (!m_horizon) {
    double minimum[2];
    double maximum[2];
    const bool found =
        WithLibraryMemory([&] { return kx_extent_generic(Definition(), minimum, maximum); });
    m_horizon = found ? WKSEnvelope(minimum[0], minimum[1], maximum[0], maximum[1]) : WKSEnvelope();
  }
  *box = *m_horizon;
  *inclusive = VARIANT_TRUE;
  *shape = nullptr;
  return S_OK;
}

HRESULT ProjectedCoordinateSystem::LoadProperties(bool withExtent) {
  // Properties loaded without an extent serve for flags and poles, but not for a caller who needs
  // the extent. A map that has none is therefore examined again at each such request.
  if (m_properties && (!withExtent || (m_properties->flags & KX_PROPERTY_HAS_EXTENT))) return S_OK;
  const int mode = withExtent ? KX_EXTENT_ROUNDED : KX_EXTENT_NONE;
  // The library allocates the result. HeapBlock owns it while its contents are copied into the
  // member, which then depends on no library memory.
  const auto properties = WithLibraryMemory(
      [&] { return HeapBlock<kx_properties>(kx_projcs_properties(Definition(), mode)); });
  if (!properties) return kErrNotSupported;
  // Reached only on success, so a failed load leaves in place what an earlier one found.
  m_properties = *properties;
  return S_OK;
}

HRESULT ProjectedCoordinateSystem::get_CentralLongitude(double* longitude) {
  RETURN_IF_FAILED(LoadProperties(/*withExtent=*/false));
  return StoreResult(longitude, m_properties->pole_longitude);
}

HRESULT ProjectedCoordinateSystem::GetNorthPole(WKSPoint* pole) {
  return GetPole(KX_NORTH_POLE_POSITION_SHIFT, 1, pole);
}

HRESULT ProjectedCoordinateSystem::GetSouthPole(WKSPoint* pole) {
  return GetPole(KX_SOUTH_POLE_POSITION_SHIFT, -1, pole);
}

HRESULT ProjectedCoordinateSystem::GetPole(int positionShift, double side, WKSPoint* pole) {
  // Emptied first, so that the returns with S_FALSE below leave an empty point behind.
  RETURN_IF_FAILED(StoreResult(pole, WKSPoint()));
  int32_t position;
  RETURN_IF_FAILED(GetPoleField(positionShift, &position));
  if (position == KX_POLE_OFF_MAP) return S_FALSE;
  // GetPoleField has filled m_properties by now. Half of a half turn is the latitude of the pole:
  // 90 in degrees for the north, and -90 for the south, where `side` is -1.
  WKSPoint point(m_properties->pole_longitude, side * HalfTurn() / 2);
  // The conversion works on a local point, so a failed one does not reach the caller. Its errors
  // also become S_FALSE.
  return Forward(1, &point) == S_OK ? StoreResult(pole, point) : S_FALSE;
}

HRESULT ProjectedCoordinateSystem::GetPoleField(int shift, int32_t* field) {
  RETURN_IF_FAILED(LoadProperties(/*withExtent=*/false));
  // The shift binds tighter than the mask, so the field is moved down to bit 0 before the higher
  // bits are cut off.
  return StoreResult(field,
                     static_cast<int32_t>(m_properties->flags >> shift & KX_POLE_FIELD_MASK));
}

HRESULT ProjectedCoordinateSystem::get_NorthPoleKind(int32_t* position) {
  return GetPoleField(KX_NORTH_POLE_POSITION_SHIFT, position);
}

HRESULT ProjectedCoordinateSystem::get_SouthPoleKind(int32_t* position) {
  return GetPoleField(KX_SOUTH_POLE_POSITION_SHIFT, position);
}

HRESULT ProjectedCoordinateSystem::get_PropertyBits2To3(int32_t* shape) {
  return GetPoleField(KX_NORTH_POLE_SHAPE_SHIFT, shape);
}

HRESULT ProjectedCoordinateSystem::get_PropertyBits6To7(int32_t* shape) {
  return GetPoleField(KX_SOUTH_POLE_SHAPE_SHIFT, shape);
}

HRESULT ProjectedCoordinateSystem::GetPropertyFlag(uint32_t bit, VARIANT_BOOL* set) {
  // The flag is required here, although the helper below treats its output as optional. The answer
  // goes out twice, in `set` and as S_OK or S_FALSE.
  if (!set) return E_POINTER;
  RETURN_IF_FAILED(LoadProperties(/*withExtent=*/false));
  return VerdictAndOptionalFlag(set, m_properties->flags & bit);
}

HRESULT ProjectedCoordinateSystem::get_PropertyFlag100(VARIANT_BOOL* interrupted) {
  return GetPropertyFlag(KX_PROPERTY_INTERRUPTED, interrupted);
}

HRESULT ProjectedCoordinateSystem::get_PropertyFlag200(VARIANT_BOOL* convex) {
  return GetPropertyFlag(KX_PROPERTY_CONVEX, convex);
}

HRESULT ProjectedCoordinateSystem::get_PropertyFlag400(VARIANT_BOOL* wholeWorld) {
  return GetPropertyFlag(KX_PROPERTY_WHOLE_WORLD, wholeWorld);
}

HRESULT ProjectedCoordinateSystem::get_PropertyFlag1000(VARIANT_BOOL* regular) {
  return GetPropertyFlag(KX_PROPERTY_REGULAR, regular);
}

HRESULT ProjectedCoordinateSystem::GetConvergenceAngle(double x, double y,
                                                       VARIANT_BOOL westPositive, double* degrees) {
  // The sign is chosen by the fifth argument: a lean of 0.02 radians to the west gives about 1.146
  // degrees, or -1.146 when `westPositive` is false. NaN passes through the division unchanged, so
  // a point outside the map is told by the value and not by the result code.
  const double radians =
      kx_projcs_convergence(Definition(), KX_MODE_PROJECTED, x, y, westPositive ? 1 : -1,
                            /*check=*/true, nullptr);
  return StoreResult(degrees, radians / kRadiansPerDegree);
}

}  // namespace tabrinx
