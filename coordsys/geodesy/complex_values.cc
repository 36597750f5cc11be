/*
 * Wraps the pointer-based complex functions so that they take and return kx_cx values. ResultOf
 * supplies the two output slots; sine, cosine, tangent and arctangent go through their hyperbolic
 * counterparts at iz, while sinh, cosh and division are worked out here from the parts.
 */
#include "coordsys/geodesy/complex_values.h"

#include "coordsys/geodesy/complex_numbers.h"
#include "coordsys/geodesy/elliptic_functions.h"

namespace tabrinx {
namespace {

// What a function stores in its last two arguments.
template <class Function, class... Arguments>
kx_cx ResultOf(Function function, Arguments... arguments) {
  kx_cx result;
  // A returned pointer is dropped, so void functions and those that return `outRe` both fit.
  // Either must write both parts, since result.re starts unset.
  function(arguments..., &result.re, &result.im);
  return result;
}

// The circular and the hyperbolic functions turn into each other by quarter turns.
kx_cx TimesI(kx_cx z) { return {-z.im, z.re}; }
kx_cx OverI(kx_cx z) { return {z.im, -z.re}; }

}  // namespace

// Smith's method, which does not square the divisor.
kx_cx kx_cx_div(kx_cx a, kx_cx b) {
  // Dividing both by i keeps the quotient but brings the larger part of the divisor to the front,
  // so the ratio stays within 1 and one recursion is enough. (1 + 2i) / 2i goes on as (2 - i) / 2,
  // which is 1 - 0.5i.
  if (std::fabs(b.re) < std::fabs(b.im)) return kx_cx_div(OverI(a), OverI(b));
  const double ratio = b.im / b.re;
  const double divisor = b.re + b.im * ratio;
  return {(a.re + a.im * ratio) / divisor, (a.im - a.re * ratio) / divisor};
}

kx_cx kx_cx_exp(kx_cx z) { return ResultOf(kx_complex_exp, z.re, z.im); }
kx_cx kx_cx_log(kx_cx z) { return ResultOf(kx_complex_log, z.re, z.im); }
kx_cx kx_cx_sqrt(kx_cx z) { return ResultOf(kx_complex_sqrt, z.re, z.im); }

kx_cx kx_cx_sin(kx_cx z) { return OverI(kx_cx_sinh(TimesI(z))); }
kx_cx kx_cx_cos(kx_cx z) { return kx_cx_cosh(TimesI(z)); }
kx_cx kx_cx_tan(kx_cx z) { return OverI(kx_cx_tanh(TimesI(z))); }
kx_cx kx_cx_asin(kx_cx z) { return ResultOf(kx_complex_asin, z.re, z.im); }
kx_cx kx_cx_atan(kx_cx z) { return OverI(kx_cx_atanh(TimesI(z))); }

kx_cx kx_cx_sinh(kx_cx z) {
  return {std::sinh(z.re) * std::cos(z.im), std::cosh(z.re) * std::sin(z.im)};
}
kx_cx kx_cx_cosh(kx_cx z) {
  return {std::cosh(z.re) * std::cos(z.im), std::sinh(z.re) * std::sin(z.im)};
}
kx_cx kx_cx_tanh(kx_cx z) { return ResultOf(kx_complex_tanh, z.re, z.im); }
kx_cx kx_cx_atanh(kx_cx z) { return ResultOf(kx_complex_atanh, z.re, z.im); }

kx_cx kx_cx_jacobi_sn(double u, double v, double m) {
  return ResultOf(kx_jacobi_sn_complex, u, v, m);
}
kx_cx kx_cx_jacobi_e(double u, double v, double m) {
  return ResultOf(kx_jacobi_epsilon_complex, u, v, m);
}

}  // namespace tabrinx
