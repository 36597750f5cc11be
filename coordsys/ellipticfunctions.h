// Elliptic integrals of parameter `m`, the square of the modulus.
#pragma once

namespace tabrinx {

// Carlson's symmetric integrals of the first and second kind. No argument is negative, and at most
// one is 0; NaN otherwise.
double kx_ellint_rf(double x, double y, double z);
double kx_ellint_rd(double x, double y, double z);

// E(m) and E(phi | m), of the second kind. NaN for m above 1, but for phi = 0.
double kx_ellint_e_complete(double m);
double kx_ellint_e_incomplete(double phi, double m);

}  // namespace tabrinx
