/*
 * Turns a projection code into its table of functions through one switch, whose cases come from
 * the methods.def lists of the folders.
 */
#include "coordsys/projections/methods.h"

#include "coordsys/projections/codes.h"

namespace tabrinx {

ProjectionMethod MethodOfProjection(int code) {
  switch (code) {
// Each case declares its method itself, so a listed name without a definition fails at link time,
// and a code listed twice fails to compile.
#define KX_PROJECTION_METHOD(code, method) \
  case code:                               \
    extern const ProjectionMethod method;  \
    return method;
#include "coordsys/projections/azimuthal/methods.def"
#include "coordsys/projections/conic/methods.def"
#include "coordsys/projections/cylindrical/methods.def"
#include "coordsys/projections/oblique/methods.def"
#include "coordsys/projections/polyhedral/methods.def"
#include "coordsys/projections/transverse/methods.def"
#include "coordsys/projections/world/methods.def"
#undef KX_PROJECTION_METHOD
    default:
      return {};
  }
}

}  // namespace tabrinx
