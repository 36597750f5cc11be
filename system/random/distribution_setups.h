// What RandomGeneratorBase works out from the parameters of a distribution, and keeps for as long
// as it is called with the same ones. Plain values; the first call sets each up.
#pragma once

#include <cstdint>

namespace tabrinx {

struct GammaSetup {
  GammaSetup() = default;
  explicit GammaSetup(double wantedShape);

  double shape = -1;
  // The constants of Cheng and Feast, for a shape above 1.
  double c1 = 0, c2 = 0, c3 = 0, c4 = 0, c5 = 0;
};

struct PoissonSetup {
  double mean = -1;
  double chanceOfZero = 0;
};

struct BinomialSetup {
  BinomialSetup() = default;
  BinomialSetup(int32_t trials, double wantedChance);

  int32_t n = -1;
  double chance = 0;  // As the caller gave it.
  double p = 0;       // The smaller of that and its complement.
  bool usesInversion = true;
  double chanceOfZero = 0;
  // For the ratio of uniforms: the centre, width and end of the hat, and the terms of the log
  // probability at the mode.
  double center = 0, width = 0, end = 0;
  int32_t mode = 0;
  double logOdds = 0, logFactorialsOfMode = 0;
};

struct GeometricSetup {
  double p = 0;
  double logScale = 0;
};

}  // namespace tabrinx
