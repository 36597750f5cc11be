// Krovak's oblique conformal conic, in four steps: from the ellipsoid onto Gauss's conformal sphere
// of the centre; to the pole of that sphere that lies Azimuth from the true one, on the centre's
// meridian; onto the cone around that apex which touches along Pseudo_Standard_Parallel_1, with x
// southward and y westward; and through X_Scale, Y_Scale and XY_Plane_Rotation to the user's axes.
#pragma once

#include "coordsys/projections/slots.h"

namespace tabrinx {

kx_horizon* kx_krovak_horizon_gcs(const double* spheroid, double* values);
int kx_krovak_properties(kx_properties* properties, const kx_projcs* projcs, const double* spheroid,
                         double angularFactor, double* values);

}  // namespace tabrinx
