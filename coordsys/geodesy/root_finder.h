// Root finding for projections whose auxiliary angle has no closed form.
#pragma once

namespace tabrinx {

using kx_root_fn = double (*)(double x, void* context);

// A root in [0, pi/2] of a function whose values at those two ends differ in sign, by Brent's
// method: within 2^-48 pi/2 of it, or where the function is within 2^-48 of 0. It returns for any
// function, but without such signs the result means nothing.
double kx_root_brent(void* context, kx_root_fn function);

}  // namespace tabrinx
