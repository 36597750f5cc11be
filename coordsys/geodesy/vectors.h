// Vectors and planes in space, and tests of points in the plane.
#pragma once

#include <cmath>

namespace tabrinx {

struct Vector3 {
  double x, y, z;
};

inline Vector3 operator+(Vector3 a, Vector3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
inline Vector3 operator-(Vector3 a, Vector3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
inline Vector3 operator*(double factor, Vector3 a) {
  return {factor * a.x, factor * a.y, factor * a.z};
}
inline double Dot(Vector3 a, Vector3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Vector3 Cross(Vector3 a, Vector3 b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline Vector3 UnitVector(Vector3 a) { return 1 / std::sqrt(Dot(a, a)) * a; }

// On arrays of three doubles. With a null argument they write nothing and return 0. `out` may be
// one of the factors.
void kx_vec3_cross(const double* a, const double* b, double* out);
double kx_vec3_dot(const double* a, const double* b);
double kx_vec3_norm(const double* a);

// The four doubles (nx, ny, nz, d) of the plane n·p + d = 0; with `normalize`, n has length 1.
// Orientation 0 lets the points run counterclockwise around n. A positive one turns n away from
// the origin, or for a plane through it towards +z, or else +y; a negative one the other way.
void kx_plane_from_points(const double* p0, const double* p1, const double* p2, double* plane,
                          bool normalize, int orientation);

// Where a point lies on the line through A and B.
enum {
  KX_OFF_LINE = 0,
  KX_ON_SEGMENT = 3,
  KX_BEYOND_END = 4,
  KX_BEHIND_START = 5,
  KX_AT_START = 6,
};

// `side` becomes 1 when V lies left of the line from A to B, -1 when right, and 0 when exactly on
// it; `code` one of the above.
void kx_point_orientation(double ax, double ay, double bx, double by, double vx, double vy,
                          int* side, int* code);
// Whether P lies in the triangle ABV or on its boundary.
bool kx_point_in_triangle(double ax, double ay, double bx, double by, double vx, double vy,
                          double px, double py);

// Where a point lies relative to a region.
enum { KX_OUTSIDE = 0, KX_ON_EDGE = 1, KX_ON_VERTEX = 3, KX_INSIDE = 4 };

// For a ring of `count` pairs, which closes by itself.
int kx_point_in_polygon(double x, double y, const double* points, int count);

// The corners (x, y) of the box around `count` pairs, NaN left out; zeros when there is no pair.
void kx_points_extent(const double* points, int count, double* minimum, double* maximum);

}  // namespace tabrinx
