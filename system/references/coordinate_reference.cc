#include "system/references/coordinate_reference.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

namespace tabrinx {
namespace {

using Record = CoordinateReferenceRecord;

constexpr Record kInitialRecord;

// Powers of ten up to 10^22 are exact, so the quotient is the nearest double to 10^-n.
double PrecisionStep(double units) {
  if (units <= 1) return 1;
  const double decimals = std::trunc(std::log10(units - 1) + 1);
  return decimals < 0 ? std::pow(10.0, -decimals) : 1 / std::pow(10.0, decimals);
}

int32_t SetAxis(Record* record, double Record::*origin, Record::Scale Record::*scale, double value,
                double units) {
  if (!crs_is_valid(record)) return kCrsNotARecord;
  if (units < 1) return kCrsOutOfRange;
  const double step = PrecisionStep(units);
  record->*origin = value;
  record->*scale = {units, step, step / 2};
  return 0;
}

int32_t GetAxis(const Record* record, double Record::*origin, Record::Scale Record::*scale,
                double* value, double* units) {
  if (!crs_is_valid(record)) return kCrsNotARecord;
  if (!value || !units) return kCrsNullPointer;
  *value = record->*origin;
  *units = (record->*scale).units;
  return 0;
}

bool EqualButForRounding(double a, double b) {
  return a == b || std::abs(a - b) <= ((std::abs(a) + std::abs(b)) / 2 + 1) * 0x1p-52;
}

bool AxesEqual(double originA, double unitsA, double originB, double unitsB) {
  // Units are at least 1, so units whose difference matters to no coordinate differ by rounding.
  return EqualButForRounding(unitsA, unitsB) &&
         (std::abs(originA - originB) * std::min(unitsA, unitsB) <= 0.5 ||
          EqualButForRounding(originA, originB));
}

}  // namespace

int32_t crs_create(Record** record) {
  if (!record) return kCrsNullPointer;
  *record = new (std::nothrow) Record;
  return *record ? 0 : kCrsOutOfMemory;
}

void crs_free(Record* record) {
  if (crs_is_valid(record)) delete record;
}

bool crs_is_valid(const Record* record) {
  return record && std::memcmp(record->magic, kInitialRecord.magic, sizeof record->magic) == 0;
}

int32_t crs_set_xy(Record* record, double falseX, double falseY, double units) {
  const int32_t result = SetAxis(record, &Record::falseX, &Record::xy, falseX, units);
  if (result == 0) record->falseY = falseY;
  return result;
}

int32_t crs_set_z(Record* record, double falseZ, double units) {
  return SetAxis(record, &Record::falseZ, &Record::z, falseZ, units);
}

int32_t crs_set_m(Record* record, double falseM, double units) {
  return SetAxis(record, &Record::falseM, &Record::m, falseM, units);
}

int32_t crs_get_xy(const Record* record, double* falseX, double* falseY, double* units) {
  if (crs_is_valid(record) && !falseY) return kCrsNullPointer;
  const int32_t result = GetAxis(record, &Record::falseX, &Record::xy, falseX, units);
  if (result == 0) *falseY = record->falseY;
  return result;
}

int32_t crs_get_z(const Record* record, double* falseZ, double* units) {
  return GetAxis(record, &Record::falseZ, &Record::z, falseZ, units);
}

int32_t crs_get_m(const Record* record, double* falseM, double* units) {
  return GetAxis(record, &Record::falseM, &Record::m, falseM, units);
}

int32_t crs_set_precision(Record* record, int32_t precision) {
  if (!crs_is_valid(record)) return kCrsNotARecord;
  if (precision < 0) return kCrsOutOfRange;
  if (precision == kCrsBasicPrecision || precision == kCrsLowPrecision ||
      precision == kCrsHighPrecision) {
    record->precision = precision;
  }
  return 0;
}

int32_t crs_get_precision(const Record* record, int32_t* precision) {
  if (!crs_is_valid(record)) return kCrsNotARecord;
  if (!precision) return kCrsNullPointer;
  *precision = record->precision;
  return 0;
}

bool crs_equal(const Record* a, const Record* b) {
  return crs_is_valid(a) && crs_is_valid(b) &&
         AxesEqual(a->falseX, a->xy.units, b->falseX, b->xy.units) &&
         AxesEqual(a->falseY, a->xy.units, b->falseY, b->xy.units) &&
         AxesEqual(a->falseZ, a->z.units, b->falseZ, b->z.units) &&
         AxesEqual(a->falseM, a->m.units, b->falseM, b->m.units) &&
         (a->precision == kCrsLowPrecision) == (b->precision == kCrsLowPrecision);
}

int32_t crs_assign(const Record* source, Record* target) {
  if (!crs_is_valid(source) || !crs_is_valid(target)) return kCrsNotARecord;
  if (!crs_equal(source, target)) crs_copy(target, source);
  return 0;
}

void crs_copy(Record* target, const Record* source) {
  if (crs_is_valid(target) && crs_is_valid(source)) *target = *source;
}

}  // namespace tabrinx
