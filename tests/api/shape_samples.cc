#include "tests/api/shape_samples.h"

#include <algorithm>
#include <numeric>

namespace TabrinxAPI {
namespace {

constexpr int kParts = 2;
constexpr int kPoints = 9;
constexpr Point kSamplePoints[kPoints] = {{10, 20},   {10, 24}, {13, 24},    {13, 20},  {10, 20},
                                          {11, 21.5}, {12, 21}, {12, 22.25}, {11, 21.5}};
constexpr int kSecondPartStart = 5;

template <class Buffer>
void FillPoints(Buffer& shape) {
  Point* points = nullptr;
  double* values = nullptr;
  int* ids = nullptr;
  shape.GetPoints(points);
  std::ranges::copy(kSamplePoints, points);
  for (int i = 0; i < kPoints && shape.GetZs(values) == kOk; ++i) Put(values, i, 100.5 - i);
  for (int i = 0; i < kPoints && shape.GetMs(values) == kOk; ++i) Put(values, i, 7.25 * (i + 1));
  if (shape.GetIDs(ids) == kOk) std::iota(ids, ids + kPoints, -3);
}

template <class Buffer>
void FillParts(Buffer& shape) {
  int* parts = nullptr;
  shape.GetParts(parts);
  parts[1] = kSecondPartStart;
  FillPoints(shape);
}

void FillCurves(MultiPartShapeBuffer& shape) {
  unsigned char* record = nullptr;
  if (shape.GetCurves(record) != kOk) return;
  const int records[][3] = {
      {0, kCurveCircularArc, 28}, {2, kCurveBezier, 40}, {5, kCurveEllipticArc, 52}};
  for (const auto& [start, type, size] : records) {
    std::iota(record, record + size, 1);
    std::memcpy(record, &start, sizeof start);
    std::memcpy(record + sizeof start, &type, sizeof type);
    record += size;
  }
}

std::unique_ptr<ShapeBuffer> SamplePoint(ShapeType type) {
  auto shape = std::make_unique<PointShapeBuffer>();
  Point* point = nullptr;
  double* value = nullptr;
  int* id = nullptr;
  shape->Setup(type);
  shape->GetPoint(point);
  *point = {11.5, 22.25};
  if (shape->GetZ(value) == kOk) Put(value, 0, -33.5);
  if (shape->GetM(value) == kOk) Put(value, 0, 44.75);
  if (shape->GetID(id) == kOk) *id = 55;
  return shape;
}

void FillPatch(MultiPatchShapeBuffer& shape) {
  FillParts(shape);
  int count = 0, word = 0;
  int* words = nullptr;
  float* floats = nullptr;
  unsigned char* bytes = nullptr;
  shape.GetPartDescriptors(words);
  std::iota(words, words + kParts, 2);
  for (int i = 0; i < 3 * kPoints && shape.GetNormals(floats) == kOk; ++i) {
    floats[i] = static_cast<float>(i % 9 - 4) / 4;
  }
  if (shape.GetTextures(count, word, words, floats) == kOk) {
    words[1] = kSecondPartStart;
    std::iota(floats, floats + count * word, 0.1f);
  }
  if (shape.GetMaterials(count, word, words, bytes) == kOk) {
    words[-1] = 1;
    words[1] = 3;
    words[2] = 7;
    std::iota(bytes, bytes + 7, 'a');
  }
}

}  // namespace

void Fill(ShapeBuffer& shape, const Bytes& bytes) {
  shape.usedSize = static_cast<std::uint32_t>(bytes.size());
  shape.Allocate(shape.usedSize);
  std::ranges::copy(bytes, shape.buffer);
}

std::vector<ShapeType> AllShapeTypes() {
  std::vector<ShapeType> types = {
      kShapePoint,       kShapePointZ,      kShapePointM,       kShapePointZM,  kShapeMultipoint,
      kShapeMultipointZ, kShapeMultipointM, kShapeMultipointZM, kShapePolyline, kShapePolylineZ,
      kShapePolylineM,   kShapePolylineZM,  kShapePolygon,      kShapePolygonZ, kShapePolygonM,
      kShapePolygonZM,   kShapeMultiPatch,  kShapeMultiPatchM};
  const auto addChoices = [&](ShapeType basic, const std::vector<ShapeType>& bits) {
    const size_t first = types.size();
    types.push_back(basic);
    for (const ShapeType bit : bits) {
      for (size_t i = first, end = types.size(); i < end; ++i) types.push_back(types[i] | bit);
    }
  };
  for (const ShapeType basic : {kShapeGeneralPoint, kShapeGeneralMultipoint}) {
    addChoices(basic, {kShapeHasZs, kShapeHasMs, kShapeHasIDs});
  }
  for (const ShapeType basic : {kShapeGeneralPolyline, kShapeGeneralPolygon}) {
    addChoices(basic, {kShapeHasZs, kShapeHasMs, kShapeHasIDs, kShapeHasCurves});
  }
  addChoices(kShapeGeneralMultiPatch,
             {kShapeHasMs, kShapeHasIDs, kShapeHasNormals, kShapeHasTextures, kShapeHasMaterials});
  return types;
}

std::unique_ptr<ShapeBuffer> SampleShape(ShapeType type, bool finished) {
  switch (ShapeBuffer::GetGeometryType(type)) {
    case kGeometryPoint:
      return SamplePoint(type);
    case kGeometryMultipoint: {
      auto shape = std::make_unique<MultiPointShapeBuffer>();
      shape->Setup(type, kPoints);
      FillPoints(*shape);
      if (finished) shape->CalculateExtent();
      return shape;
    }
    case kGeometryMultiPatch: {
      auto shape = std::make_unique<MultiPatchShapeBuffer>();
      shape->Setup(type, kParts, kPoints, kPoints, 2, 2, 7);
      FillPatch(*shape);
      if (finished) shape->CalculateExtent();
      return shape;
    }
    default: {
      auto shape = std::make_unique<MultiPartShapeBuffer>();
      shape->Setup(type, kParts, kPoints, 3);
      FillParts(*shape);
      FillCurves(*shape);
      if (finished) shape->CalculateExtent();
      if (finished) shape->PackCurves();
      return shape;
    }
  }
}

std::unique_ptr<MultiPartShapeBuffer> PolyShape(ShapeType type,
                                                const std::vector<std::vector<Point>>& parts) {
  std::vector<int> starts;
  std::vector<Point> all;
  for (const std::vector<Point>& part : parts) {
    starts.push_back(static_cast<int>(all.size()));
    all.insert(all.end(), part.begin(), part.end());
  }
  auto shape = std::make_unique<MultiPartShapeBuffer>();
  int* partStarts = nullptr;
  Point* points = nullptr;
  shape->Setup(type, static_cast<int>(starts.size()), static_cast<int>(all.size()));
  shape->GetParts(partStarts);
  shape->GetPoints(points);
  std::ranges::copy(starts, partStarts);
  std::ranges::copy(all, points);
  return shape;
}

std::vector<Point> Ring(double xMin, double yMin, double xMax, double yMax) {
  return {{xMin, yMin}, {xMin, yMax}, {xMax, yMax}, {xMax, yMin}, {xMin, yMin}};
}

}  // namespace TabrinxAPI
