// What the descriptions of the azimuthal projections share: each is valid on a cap around its
// centre, from which follow its two horizons and the places of the poles.
#pragma once

#include "coordsys/projections/azimuthal/aspect.h"
#include "coordsys/projections/frame/auxiliary_sphere.h"
#include "coordsys/projections/frame/method.h"

namespace tabrinx {

// On a sphere, whatever the spheroid. A radius of NaN stands for no cap at all.
struct ValidCap {
  // New lists in radians, or null.
  kx_horizon* Region() const { return kx_horizon_cap(1, 0, centre.lon, centre.lat, radius, step); }
  kx_horizon* Outline() const {
    return kx_horizon_cap_pcs(1, 0, centre.lon, centre.lat, radius, step);
  }
  // The four pole fields of kx_properties::flags.
  uint32_t PoleFlags() const;

  LonLat centre;
  double radius;
  double step = 0.25;  // degrees of azimuth between the points of the edge
};

using CapFunction = ValidCap (*)(const MapParameters&);

// The horizon_gcs and horizon_pcs functions of a map that is valid on the cap kCapOf(parameters).
template <CapFunction kCapOf>
kx_horizon* CapRegion(const double* spheroid, double* values) {
  return kCapOf(MapParameters(spheroid, values)).Region();
}
template <class Map, CapFunction kCapOf>
kx_horizon* CapOutline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return ProjectOutline<Map>(kCapOf(p).Outline(), p);
}

// Its flags, for PropertiesBy().
template <CapFunction kCapOf>
uint32_t CapFlags(const MapParameters& p) {
  return KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR | kCapOf(p).PoleFlags();
}

// The maps that show the whole world but for the surroundings of the antipode lose only 2e-7
// radians around it when their centre is about as near to a pole.
bool IsCentredOnPole(const MapParameters& p);
ValidCap CapOfWorld(const MapParameters& p, double radius);
// Their flags; without KX_PROPERTY_WHOLE_WORLD for a cap of at most 179 degrees.
uint32_t FlagsOfWorld(const MapParameters& p, double radius);

// The horizon_gcs function of the auxiliary-sphere form of such a map.
template <CapFunction kCapOf>
kx_horizon* WorldRegionOnAuxiliarySphere(const double* spheroid, double* values) {
  if (IsCentredOnPole(MapParameters(spheroid, values))) return CapRegion<kCapOf>(spheroid, values);
  return RegionOnAuxiliarySphere<CapRegion<kCapOf>>(spheroid, values);
}

// The box, as a kx_extent_fn gives it, around a disc of the map. Its centre lies `north` metres
// from the origin.
bool ExtentOfDisc(const kx_projcs& projcs, double radius, double north, double* minimum,
                  double* maximum);

// The extent function of a map that is a disc of kRadiusOf(parameters) metres around its origin.
template <double (*kRadiusOf)(const MapParameters&)>
bool DiscExtent(const kx_projcs* projcs, double* minimum, double* maximum) {
  return projcs && ExtentOfDisc(*projcs, kRadiusOf(ParametersOf(*projcs)), 0, minimum, maximum);
}

// The radius of the auxiliary sphere for the extents of the world maps, which take the type
// without the allowance of ChoiceOf().
double RadiusOfWorldDisc(const MapParameters& p);

using OriginParameters = MeridianParameters::And<Optional(KX_PAR_LATITUDE_OF_ORIGIN)>;
using CentreParameters =
    Parameters<Required(KX_PAR_LONGITUDE_OF_CENTER), Required(KX_PAR_LATITUDE_OF_CENTER)>;

}  // namespace tabrinx
