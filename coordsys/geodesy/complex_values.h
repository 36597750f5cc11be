// Complex numbers as values, for the conformal projections: a point of the plane is one number.
// Roots, logarithms and inverse functions give their principal values.
#pragma once

#include "coordsys/geodesy/angles.h"

namespace tabrinx {

struct kx_cx {
  double re;
  double im = 0;
};

inline double kx_cx_abs(double x, double y) { return kx_hypot(x, y); }
inline double kx_cx_abs(kx_cx z) { return kx_hypot(z.re, z.im); }
inline double kx_cx_arg(double x, double y) { return kx_atan2(x, y); }

constexpr kx_cx kx_cx_add(kx_cx a, kx_cx b) { return {a.re + b.re, a.im + b.im}; }
constexpr kx_cx kx_cx_sub(kx_cx a, kx_cx b) { return {a.re - b.re, a.im - b.im}; }
constexpr kx_cx kx_cx_mul(kx_cx a, kx_cx b) {
  return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
}
// NaN for a divisor of 0.
kx_cx kx_cx_div(kx_cx a, kx_cx b);
constexpr kx_cx kx_cx_conj(kx_cx z) { return {z.re, -z.im}; }
inline kx_cx kx_cx_recip(kx_cx z) { return kx_cx_div({1}, z); }

constexpr kx_cx operator+(kx_cx a, kx_cx b) { return kx_cx_add(a, b); }
constexpr kx_cx operator-(kx_cx a, kx_cx b) { return kx_cx_sub(a, b); }
constexpr kx_cx operator*(kx_cx a, kx_cx b) { return kx_cx_mul(a, b); }
constexpr kx_cx operator*(double a, kx_cx b) { return {a * b.re, a * b.im}; }
inline kx_cx operator/(kx_cx a, kx_cx b) { return kx_cx_div(a, b); }

kx_cx kx_cx_exp(kx_cx z);
kx_cx kx_cx_log(kx_cx z);
kx_cx kx_cx_sqrt(kx_cx z);

kx_cx kx_cx_sin(kx_cx z);
kx_cx kx_cx_cos(kx_cx z);
kx_cx kx_cx_tan(kx_cx z);
kx_cx kx_cx_asin(kx_cx z);
kx_cx kx_cx_atan(kx_cx z);

kx_cx kx_cx_sinh(kx_cx z);
kx_cx kx_cx_cosh(kx_cx z);
kx_cx kx_cx_tanh(kx_cx z);
kx_cx kx_cx_atanh(kx_cx z);

// Jacobi's sn and his epsilon function, the integral of dn², at u + iv for the parameter m.
kx_cx kx_cx_jacobi_sn(double u, double v, double m);
kx_cx kx_cx_jacobi_e(double u, double v, double m);

}  // namespace tabrinx
