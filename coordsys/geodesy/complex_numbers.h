// Complex numbers as pairs of doubles, real part first. Roots, logarithms and inverse functions
// give their principal values. The functions with a result return `outRe`.
#pragma once

namespace tabrinx {

double* kx_complex_mul(double re1, double im1, double re2, double im2, double* outRe,
                       double* outIm);
double* kx_complex_div(double re1, double im1, double re2, double im2, double* outRe,
                       double* outIm);
void kx_complex_recip(double re, double im, double* outRe, double* outIm);

void kx_complex_exp(double re, double im, double* outRe, double* outIm);
void kx_complex_log(double re, double im, double* outRe, double* outIm);
void kx_complex_sqrt(double re, double im, double* outRe, double* outIm);
void kx_complex_asin(double re, double im, double* outRe, double* outIm);
double* kx_complex_tanh(double re, double im, double* outRe, double* outIm);
void kx_complex_atanh(double re, double im, double* outRe, double* outIm);

// (log(1 - w) - log(1 + w)) / 2 for w = b + ia. Note that the imaginary part comes first.
void kx_complex_half_log_ratio(double a, double b, double* outRe, double* outIm);

}  // namespace tabrinx
