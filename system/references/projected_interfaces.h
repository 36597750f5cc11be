// What a projected spatial reference offers beyond IProjectedCoordinateSystem, whose conventions
// hold here too. ProjectedCoordinateSystem answers all of these.
#pragma once

#include "system/references/spatial_reference.h"

namespace tabrinx {

struct IProjectedCoordinateSystem2 : IProjectedCoordinateSystem {
  TABRINX_INTERFACE(IProjectedCoordinateSystem2, IProjectedCoordinateSystem);
  TABRINX_PROJECTION_PARAMETER(LongitudeOfCenter, "Longitude_of_Center")
  TABRINX_PROJECTION_PARAMETER(LatitudeOfCenter, "Latitude_of_Center")
  TABRINX_PROJECTION_PARAMETER(PseudoStandardParallel1, "Pseudo_Standard_Parallel_1")
  TABRINX_PROJECTION_PARAMETER(XScale, "X_Scale")
  TABRINX_PROJECTION_PARAMETER(YScale, "Y_Scale")
  TABRINX_PROJECTION_PARAMETER(XYPlaneRotation, "XY_Plane_Rotation")
  TABRINX_PROJECTION_PARAMETER(LatitudeOfOrigin, "Latitude_of_Origin")

  virtual HRESULT GetGeographicAngles(double* halfTurn, double* angularTolerance) = 0;
  // As Inverse, with longitudes from `leftLongitude` to one turn further.
  virtual HRESULT InverseWithLeftLongitude(double leftLongitude, int32_t count,
                                           WKSPoint* points) = 0;
  // The same map in other units; null keeps one. Grids and tolerances keep their numbers.
  virtual HRESULT ChangeUnits(ILinearUnit* linear, IAngularUnit* angular) = 0;
  virtual HRESULT IsEqualIgnoringNames(IProjectedCoordinateSystem* other, VARIANT_BOOL* equal) = 0;
};

struct IProjectedCoordinateSystem3 : IProjectedCoordinateSystem2 {
  TABRINX_INTERFACE(IProjectedCoordinateSystem3, IProjectedCoordinateSystem2);
  TABRINX_PROJECTION_PARAMETER(Height, "Height")
};

// The shape of the map. Kinds, bits and flags are the fields of kx_properties::flags.
struct IProjectedCoordinateSystem4 : IProjectedCoordinateSystem3 {
  TABRINX_INTERFACE(IProjectedCoordinateSystem4, IProjectedCoordinateSystem3);
  // The box around the valid part of the map; empty when there is none. `inclusive` is always true
  // and `shape` null.
  virtual HRESULT GetHorizon(WKSEnvelope* box, VARIANT_BOOL* inclusive, IUnknown** shape) = 0;
  virtual HRESULT get_CentralLongitude(double* longitude) = 0;
  // S_FALSE and an empty point for a pole that is not on the map.
  virtual HRESULT GetNorthPole(WKSPoint* pole) = 0;
  virtual HRESULT GetSouthPole(WKSPoint* pole) = 0;
  // Where the poles lie.
  virtual HRESULT get_NorthPoleKind(int32_t* position) = 0;
  virtual HRESULT get_SouthPoleKind(int32_t* position) = 0;
  // What the north and the south pole look like.
  virtual HRESULT get_PropertyBits2To3(int32_t* shape) = 0;
  virtual HRESULT get_PropertyBits6To7(int32_t* shape) = 0;
  virtual HRESULT get_PropertyFlag100(VARIANT_BOOL* interrupted) = 0;
  virtual HRESULT get_PropertyFlag200(VARIANT_BOOL* convex) = 0;
  virtual HRESULT get_PropertyFlag400(VARIANT_BOOL* wholeWorld) = 0;
};

struct IProjectedCoordinateSystem5 : IProjectedCoordinateSystem4 {
  TABRINX_INTERFACE(IProjectedCoordinateSystem5, IProjectedCoordinateSystem4);
  virtual HRESULT get_PropertyFlag1000(VARIANT_BOOL* regular) = 0;
  // By how many degrees the meridian at a projected point leans west of grid north, or east when
  // `westPositive` is false. NaN outside the map.
  virtual HRESULT GetConvergenceAngle(double x, double y, VARIANT_BOOL westPositive,
                                      double* degrees) = 0;
};

}  // namespace tabrinx
