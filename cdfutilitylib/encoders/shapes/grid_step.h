#pragma once

#include <vector>

namespace tabrinx::cdf {

// Coordinates often lie on a grid that is coarser than the table's resolution, and take fewer bits
// when they are counted in its steps. Returns the step that the finite `xs` and `ys` suggest, or
// `resolution` if they suggest none. A wrong guess costs only room: a chunk with a step of its own
// also corrects each point to the resolution.
double FindGridStep(std::vector<double> xs, std::vector<double> ys, double resolution);

}  // namespace tabrinx::cdf
