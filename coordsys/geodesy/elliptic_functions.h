// Elliptic integrals and Jacobi's functions of parameter `m`, the square of the modulus. `phi` is
// the amplitude in radians and `n` the characteristic. Outside its domain a function gives NaN, at
// a singularity a signed infinity.
#pragma once

namespace tabrinx {

// Carlson's symmetric integrals. No argument is negative, and at most one of x, y and z is 0.
double kx_ellint_rf(double x, double y, double z);
double kx_ellint_rd(double x, double y, double z);
double kx_ellint_rc(double x, double y);
double kx_ellint_rj(double x, double y, double z, double p);

// K(m), E(m) and Pi(n | m): the complete integrals of the first, second and third kind.
double kx_ellint_k_complete(double m);
double kx_ellint_e_complete(double m);
double kx_ellint_pi_complete(double n, double m);

// F(phi | m) and E(phi | m). NaN for m above 1, but for phi = 0.
double kx_ellint_f_incomplete(double phi, double m);
double kx_ellint_e_incomplete(double phi, double m);
// Pi(n; phi | m). Where the integrand has a pole (n >= 1) the integral cannot be continued over
// whole turns, and the amplitude is taken modulo the period instead.
double kx_ellint_pi_incomplete(double n, double phi, double m);

inline constexpr auto& kx_elliptic_k = kx_ellint_k_complete;
inline constexpr auto& kx_elliptic_e = kx_ellint_e_complete;
inline constexpr auto& kx_elliptic_pi = kx_ellint_pi_complete;
inline constexpr auto& kx_elliptic_f_phi = kx_ellint_f_incomplete;
inline constexpr auto& kx_elliptic_e_phi = kx_ellint_e_incomplete;
inline constexpr auto& kx_elliptic_pi_phi = kx_ellint_pi_incomplete;

// Continues the arithmetic and geometric means from a[0] and g[0], with their half differences in
// h[1] and on, until those vanish or the arrays of `size` are full. Returns the last index.
int kx_agm_sequence(double* a, double* g, double* h, int size);

// The amplitude at which F(phi | m) is u, and the functions of it.
double kx_jacobi_am(double u, double m);
double kx_jacobi_sn(double u, double m);
double kx_jacobi_cn(double u, double m);
double kx_jacobi_dn(double u, double m);
// E and Pi at that amplitude.
double kx_jacobi_epsilon(double u, double m);
double kx_ellint_pi_of_u(double n, double u, double m);

// The same at u + iv. Those with a result return `re`.
double* kx_jacobi_sn_complex(double u, double v, double m, double* re, double* im);
double* kx_jacobi_cn_complex(double u, double v, double m, double* re, double* im);
double* kx_jacobi_dn_complex(double u, double v, double m, double* re, double* im);
void kx_jacobi_epsilon_complex(double u, double v, double m, double* re, double* im);

}  // namespace tabrinx
