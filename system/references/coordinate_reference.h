#pragma once

// The record in which a spatial reference keeps the grid of its coordinates, and the functions
// that handle it. They answer 0 or one of the negative codes below, and change nothing on failure.

#include <cstdint>

namespace tabrinx {

inline constexpr int32_t kCrsNullPointer = -2002;
inline constexpr int32_t kCrsOutOfRange = -2003;
inline constexpr int32_t kCrsOutOfMemory = -2018;
inline constexpr int32_t kCrsNotARecord = -2023;

// Precision codes: how large the stored integers may become.
inline constexpr int32_t kCrsBasicPrecision = 0;
inline constexpr int32_t kCrsLowPrecision = 32;
inline constexpr int32_t kCrsHighPrecision = 64;

struct CoordinateReferenceRecord {
  struct Scale {
    double units = 1;  // Stored integers per coordinate unit; at least 1.
    double step = 1;   // The decimal place that shows one stored integer.
    double halfStep = 0.5;
  };

  char magic[4] = "CrS";
  double falseX = 0;
  double falseY = 0;
  double falseZ = 0;
  double falseM = 0;
  Scale xy;
  Scale z;
  Scale m;
  int32_t precision = kCrsBasicPrecision;
};

int32_t crs_create(CoordinateReferenceRecord** record);
void crs_free(CoordinateReferenceRecord* record);
bool crs_is_valid(const CoordinateReferenceRecord* record);

// Units below 1 are out of range.
int32_t crs_set_xy(CoordinateReferenceRecord* record, double falseX, double falseY, double units);
int32_t crs_set_z(CoordinateReferenceRecord* record, double falseZ, double units);
int32_t crs_set_m(CoordinateReferenceRecord* record, double falseM, double units);
int32_t crs_get_xy(const CoordinateReferenceRecord* record, double* falseX, double* falseY,
                   double* units);
int32_t crs_get_z(const CoordinateReferenceRecord* record, double* falseZ, double* units);
int32_t crs_get_m(const CoordinateReferenceRecord* record, double* falseM, double* units);

// A positive number that is no precision code changes nothing.
int32_t crs_set_precision(CoordinateReferenceRecord* record, int32_t precision);
int32_t crs_get_precision(const CoordinateReferenceRecord* record, int32_t* precision);

// Units that differ by rounding only, origins within half a resolution step, and the same
// precision code; the basic one passes for high precision.
bool crs_equal(const CoordinateReferenceRecord* a, const CoordinateReferenceRecord* b);
// Copies unless the two are equal already.
int32_t crs_assign(const CoordinateReferenceRecord* source, CoordinateReferenceRecord* target);
void crs_copy(CoordinateReferenceRecord* target, const CoordinateReferenceRecord* source);

}  // namespace tabrinx
