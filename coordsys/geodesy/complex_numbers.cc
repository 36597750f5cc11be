/*
 * Does complex arithmetic on separate real and imaginary doubles by building a std::complex,
 * applying an operator or function of the standard library and handing the result to Store, which
 * writes both outputs. The logarithm is put together from its modulus and angle instead. Inputs
 * come by value and are used before Store writes, so the outputs may be the very variables passed
 * in.
 */
#include "coordsys/geodesy/complex_numbers.h"

#include <complex>

#include "coordsys/geodesy/angles.h"

namespace tabrinx {
namespace {

using Complex = std::complex<double>;

double* Store(Complex value, double* outRe, double* outIm) {
  *outRe = value.real();
  *outIm = value.imag();
  return outRe;
}

}  // namespace

double* kx_complex_mul(double re1, double im1, double re2, double im2, double* outRe,
                       double* outIm) {
  return Store(Complex(re1, im1) * Complex(re2, im2), outRe, outIm);
}

double* kx_complex_div(double re1, double im1, double re2, double im2, double* outRe,
                       double* outIm) {
  return Store(Complex(re1, im1) / Complex(re2, im2), outRe, outIm);
}

void kx_complex_recip(double re, double im, double* outRe, double* outIm) {
  Store(1.0 / Complex(re, im), outRe, outIm);
}

void kx_complex_exp(double re, double im, double* outRe, double* outIm) {
  Store(std::exp(Complex(re, im)), outRe, outIm);
}

void kx_complex_log(double re, double im, double* outRe, double* outIm) {
  // kx_atan2 gets the real part first, whereas std::atan2 takes y first.
  Store({std::log(kx_hypot(re, im)), kx_atan2(re, im)}, outRe, outIm);
}

void kx_complex_sqrt(double re, double im, double* outRe, double* outIm) {
  Store(std::sqrt(Complex(re, im)), outRe, outIm);
}

void kx_complex_asin(double re, double im, double* outRe, double* outIm) {
  Store(std::asin(Complex(re, im)), outRe, outIm);
}

double* kx_complex_tanh(double re, double im, double* outRe, double* outIm) {
  return Store(std::tanh(Complex(re, im)), outRe, outIm);
}

void kx_complex_atanh(double re, double im, double* outRe, double* outIm) {
  Store(std::atanh(Complex(re, im)), outRe, outIm);
}

void kx_complex_half_log_ratio(double a, double b, double* outRe, double* outIm) {
  // atanh(w) is (log(1 + w) - log(1 - w)) / 2, hence the minus sign: a = 0 and b = 0.5 give about
  // -0.549.
  Store(-std::atanh(Complex(b, a)), outRe, outIm);
}

}  // namespace tabrinx
