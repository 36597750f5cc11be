// Mercator and Mercator_Auxiliary_Sphere, the map of most web services.

#include "coordsys/projections/cylindrical/mercator.h"

#include "coordsys/projections/frame/auxiliary_sphere.h"

namespace tabrinx {
namespace {

constexpr uint32_t kFlags = KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR | KX_PROPERTY_RECTANGULAR;

using SecantAuxiliaryParameters =
    Parameters<Optional(KX_PAR_AUXILIARY_SPHERE_TYPE), Required(KX_PAR_CENTRAL_MERIDIAN),
               Required(KX_PAR_STANDARD_PARALLEL_1)>;

bool ExtentUpTo(double top, const kx_projcs* projcs, double* minimum, double* maximum) {
  // Two opposite corners are enough, since x depends on the longitude alone and y grows with the
  // latitude.
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN}, {{-kPi, -top}, {kPi, top}}, minimum,
                        maximum);
}

// The top of this map is a latitude of the sphere.
bool AuxiliaryExtent(const kx_projcs* projcs, double* minimum, double* maximum) {
  // A null system gives false before it is read. With type 3 on an ellipsoid, FromSphere() gives
  // the geodetic latitude that the projection carries back to 89 degrees on the sphere.
  return projcs &&
         ExtentUpTo(AuxiliarySphere(*projcs).FromSphere(kMercatorTop), projcs, minimum, maximum);
}

}  // namespace

// Narrows the world box to latitudes from -89 to 89 degrees; a null box is passed on.
kx_horizon* kx_mercator_horizon_gcs(const double* spheroid, double* values) {
  kx_horizon* box = kx_horizon_world(spheroid, values);
  if (box) {
    box->points[1] = -kMercatorTop;
    box->points[3] = kMercatorTop;
  }
  return box;
}

// At 89 degrees psi on a sphere is ln tan 89.5° = 4.74, so the outline reaches about 4.74 k each
// way, where the poles would stretch it to 38 k.
kx_horizon* kx_mercator_horizon_pcs(const double* spheroid, double* values) {
  return RectangleOutline<Mercator>(MapParameters(spheroid, values), kMercatorTop);
}

bool kx_mercator_extent(const kx_projcs* projcs, double* minimum, double* maximum) {
  return ExtentUpTo(kMercatorTop, projcs, minimum, maximum);
}

extern constexpr ProjectionMethod kMercatorMethod = MethodOf<Mercator, SecantParameters>({
    .equal = SameValues<KX_SLOT_CENTRAL_MERIDIAN, KX_SLOT_STANDARD_PARALLEL_1>,
    .horizon_gcs = kx_mercator_horizon_gcs,
    .horizon_pcs = kx_mercator_horizon_pcs,
    .properties = kFixedProperties<kFlags>,
    .extent = kx_mercator_extent,
});

// The sphere type is compared too, because it can change the radius and so x and y. The outline
// needs the wrapper to hand the plain function the chosen radius and e² = 0.
extern constexpr ProjectionMethod kMercatorAuxiliarySphereMethod =
    MethodOf<OnAuxiliarySphere<Mercator>, SecantAuxiliaryParameters>({
        .equal = SameValues<KX_SLOT_CENTRAL_MERIDIAN, KX_SLOT_STANDARD_PARALLEL_1,
                            KX_SLOT_AUXILIARY_SPHERE_TYPE>,
        .horizon_gcs = kx_mercator_horizon_gcs,
        .horizon_pcs = OutlineOnAuxiliarySphere<kx_mercator_horizon_pcs>,
        .properties = kFixedProperties<kFlags>,
        .extent = AuxiliaryExtent,
    });

}  // namespace tabrinx
