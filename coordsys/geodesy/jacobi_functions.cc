/*
 * Evaluates Jacobi's functions for real and complex arguments. JacobiAt chooses by m: elementary
 * functions at 0 and 1, the reciprocal parameter above 1, otherwise the amplitude from the
 * arithmetic and geometric means. The complex functions combine such a triple for u and m with
 * another for v and 1 - m, and epsilon and Pi pass the amplitude on to the incomplete integrals.
 */
#include "coordsys/geodesy/elliptic_functions.h"
#include "coordsys/geodesy/math.h"

namespace tabrinx {
namespace {

// am(u | m) for m below 1, by the descending Landen transformation.
double Amplitude(double u, double m) {
  constexpr int kMaxTerms = 50;
  double a[kMaxTerms] = {1};
  double g[kMaxTerms] = {std::sqrt(1 - m)};
  double h[kMaxTerms] = {};
  const int last = kx_agm_sequence(a, g, h, kMaxTerms);
  double phi = std::ldexp(a[last] * u, last);
  // Each step solves sin(2 phi' - phi) = h / a * sin(phi) for the earlier amplitude phi'. The
  // halvings undo the factor 2^last above: for m = 0 every h is 0 and u comes back. Whole turns
  // are kept, so that epsilon goes on growing with u.
  for (int i = last; i > 0; --i) phi = (std::asin(h[i] / a[i] * std::sin(phi)) + phi) / 2;
  return phi;
}

struct Jacobi {
  double sn, cn, dn;
};

Jacobi JacobiAt(double u, double m) {
  if (m == 0) return {kx_sin_tol(u, 0x1p-52), kx_cos_tol(u, 0x1p-52), 1};
  if (m == 1) return {std::tanh(u), 1 / std::cosh(u), 1 / std::cosh(u)};
  if (m > 1) {
    const double modulus = std::sqrt(m);
    const Jacobi reciprocal = JacobiAt(modulus * u, 1 / m);
    // cn and dn change places under the reciprocal parameter. For m = 4 the triple is taken at 2u
    // and 1/4, and its sn is halved.
    return {reciprocal.sn / modulus, reciprocal.dn, reciprocal.cn};
  }
  const SinCos phi = SinCos::Of(Amplitude(u, m));
  return {phi.sin, phi.cos, std::sqrt(Square(phi.cos) + (1 - m) * Square(phi.sin))};
}

// The terms of the addition theorem for u + iv.
struct ComplexArgument {
  ComplexArgument(double u, double v, double m)
      : real(JacobiAt(u, m)),
        imaginary(JacobiAt(v, 1 - m)),
        divisor(Square(imaginary.cn) + m * Square(real.sn * imaginary.sn)) {}

  // The order matters: divisor is computed from the two members before it, and the callers unpack
  // all three by position.
  Jacobi real;
  Jacobi imaginary;
  double divisor;
};

}  // namespace

int kx_agm_sequence(double* a, double* g, double* h, int size) {
  for (int i = 1; i < size; ++i) {
    a[i] = (a[i - 1] + g[i - 1]) / 2;
    g[i] = std::sqrt(a[i - 1] * g[i - 1]);
    h[i] = (a[i - 1] - g[i - 1]) / 2;
    if (std::fabs(h[i]) < KX_TOLERANCE) return i;
  }
  return size - 1;
}

double kx_jacobi_am(double u, double m) {
  if (m < 1) return Amplitude(u, m);
  const Jacobi at = JacobiAt(u, m);
  // Here m is at least 1 and cn is not negative, so the amplitude stays within a quarter turn of
  // 0.
  return std::atan2(at.sn, at.cn);
}

double kx_jacobi_sn(double u, double m) { return JacobiAt(u, m).sn; }
double kx_jacobi_cn(double u, double m) { return JacobiAt(u, m).cn; }
double kx_jacobi_dn(double u, double m) { return JacobiAt(u, m).dn; }

double kx_jacobi_epsilon(double u, double m) {
  return kx_ellint_e_incomplete(kx_jacobi_am(u, m), m);
}

double kx_ellint_pi_of_u(double n, double u, double m) {
  return kx_ellint_pi_incomplete(n, kx_jacobi_am(u, m), m);
}

double* kx_jacobi_sn_complex(double u, double v, double m, double* re, double* im) {
  const auto [x, y, divisor] = ComplexArgument(u, v, m);
  *re = x.sn * y.dn / divisor;
  *im = x.cn * x.dn * y.sn * y.cn / divisor;
  return re;
}

double* kx_jacobi_cn_complex(double u, double v, double m, double* re, double* im) {
  const auto [x, y, divisor] = ComplexArgument(u, v, m);
  *re = x.cn * y.cn / divisor;
  *im = -x.sn * x.dn * y.sn * y.dn / divisor;
  return re;
}

double* kx_jacobi_dn_complex(double u, double v, double m, double* re, double* im) {
  const auto [x, y, divisor] = ComplexArgument(u, v, m);
  *re = x.dn * y.cn * y.dn / divisor;
  *im = -m * x.sn * x.cn * y.sn / divisor;
  return re;
}

void kx_jacobi_epsilon_complex(double u, double v, double m, double* re, double* im) {
  // For m = 0 the last two terms of the imaginary part are -tanh v and tanh v, which leaves u +
  // iv.
  const auto [x, y, divisor] = ComplexArgument(u, v, m);
  *re = kx_jacobi_epsilon(u, m) + m * x.sn * x.cn * x.dn * Square(y.sn) / divisor;
  *im = v - kx_jacobi_epsilon(v, 1 - m) + Square(x.dn) * y.sn * y.cn * y.dn / divisor;
}

}  // namespace tabrinx
