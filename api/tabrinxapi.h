// Tabrinx: create, read, write and search a Cartovault, a geographic database kept in a folder.
// This is the only header that a program includes. It needs C++17. The pages and examples that it
// names lie beside the library's sources, and after an installation in share/doc/tabrinx.
//
//   TabrinxAPI::Cartovault vault;
//   TabrinxAPI::EnumRows rows;
//   TabrinxAPI::Row row;
//   TabrinxAPI::OpenCartovault(L"world.kvt", vault);
//   vault.ExecuteSQL(L"SELECT Name FROM Cities ORDER BY Name", true, rows);
//   while (rows.Next(row) == TabrinxAPI::kOk) row.GetString(L"Name", name);
//
// Results. Operations return an int: 0 is success, 1 is "nothing" (such as the end of the rows),
// and all else is a failure, which ErrorInfo explains. Nothing throws, except that copying an
// object that holds texts can run out of memory as copying a text can. An object that is not set up
// (a closed Cartovault, an unbound Table or Row) answers kUnexpected. Many causes, among them a
// full disk and a damaged file, arrive as a plain kFailure: docs/errors.md tells them apart.
//
// Folders. The path of a Cartovault is Unicode, and reaches the file system as UTF-8 in any locale.
// std::filesystem::path throws when it converts a letter beyond ASCII to or from std::wstring: go
// through std::u32string, as examples/quickstart.cc does.
//
// Datasets. A table with a geometry field is a feature class. Feature classes of one spatial
// reference can be grouped in a feature dataset. Each dataset has a path, such as "\\Owners" or
// "\\Transport\\Roads", and a catalogue item that holds its definition; tables made with SQL have
// neither. The first backslash of a path may be left out. Names and paths match in any case, and a
// table's name is unique in its Cartovault. Names consist of letters, digits and underscores, and
// begin with no digit. A field's has up to 64 characters, a dataset's up to 160. No table's begins
// with DELTA_. docs/features.md introduces shapes, spatial references and the spatial index.
//
// XML. Definitions are UTF-8 texts, of which docs/definitions.md has examples. An empty one, or one
// that is not UTF-8, gives kInvalidArgument; one that breaks the schema gives kFailure. What needs
// a table's catalogue item answers kItemNotFound for a table that has none.
//
// Lifetimes. Objects may be closed and destroyed in any order. Closing a Cartovault unbinds its
// Tables and empties its cursors; a Row and a FieldInfo keep what they hold.
//
// Threads and processes. One object belongs to one thread at a time. Any number of threads and
// processes may have one folder open, each through objects of its own. A table has either readers
// or one writer among processes; the one who comes second gets kLockConflict and may try again. An
// open cursor is a reader, and two programs that each have one keep each other from writing. So
// take the write lock before you search for rows to change; see docs/errors.md. The threads of one
// process do not lock each other out, so a thread that reads a value, changes it and writes it back
// can undo another's change: see Table::SetWriteLock. They share a table's load-only mode, which
// refuses some of their updates: see Table::LoadOnlyMode. A process with an open Cartovault must
// not fork without exec.
//
// Durability. A write that returned 0 survives the death of the process. What a power cut can take
// is told in docs/durability.md.
#pragma once

#include <cstdint>
#include <ctime>
#include <memory>
#include <string>
#include <vector>

#define TABRINX_EXPORT __attribute__((visibility("default")))

namespace tabrinx {
struct ApiAccess;
class Session;
class TableBinding;
class Cursor;
class RowBinding;
struct FieldList;
}  // namespace tabrinx

namespace TabrinxAPI {

// The results that a program is likely to act on. There are others. Some, such as kDiskFull, come
// more often as the code of an error record than as a result: see docs/errors.md.
enum ResultCode : int {
  kOk = 0,
  kNothing = 1,
  kNotImplemented = static_cast<int>(0x80004001),
  kFailure = static_cast<int>(0x80004005),
  kUnexpected = static_cast<int>(0x8000FFFF),
  kFileNotFound = static_cast<int>(0x80070002),
  kPathNotFound = static_cast<int>(0x80070003),
  kAccessDenied = static_cast<int>(0x80070005),
  kOutOfMemory = static_cast<int>(0x8007000E),
  kDiskFull = static_cast<int>(0x80070027),
  kFileExists = static_cast<int>(0x80070050),
  kInvalidArgument = static_cast<int>(0x80070057),
  kNotSupported = static_cast<int>(0x80040203),
  kNoPermission = static_cast<int>(0x80040205),
  kInvalidSql = static_cast<int>(0x80040207),
  kSchemaLockConflict = static_cast<int>(0x80040216),
  kLockNotHeld = static_cast<int>(0x80040218),
  kLockConflict = static_cast<int>(0x8004022D),
  kReadOnly = static_cast<int>(0x80040263),
  kDatasetNameInvalid = static_cast<int>(0x80040302),
  kDatasetExists = static_cast<int>(0x80040303),
  kTableNotFound = static_cast<int>(0x80040351),
  kTableNameInvalid = static_cast<int>(0x80040352),
  kTableExists = static_cast<int>(0x80040353),
  kNoObjectId = static_cast<int>(0x80040354),
  kFieldNameInvalid = static_cast<int>(0x80040652),
  kFieldNotFound = static_cast<int>(0x80040653),
  kFieldExists = static_cast<int>(0x80040654),
  kFieldTypeInvalid = static_cast<int>(0x80040655),
  kFieldNotNullable = static_cast<int>(0x80040659),
  kFieldRequired = static_cast<int>(0x8004065B),
  kIndexNotFound = static_cast<int>(0x80040753),
  kRowNotFound = static_cast<int>(0x80040952),
  kBadValue = static_cast<int>(0x80040955),
  kTypeMismatch = static_cast<int>(0x8004100D),
  kGridSizeInvalid = static_cast<int>(0x80041202),
  kSpatialReferenceInvalid = static_cast<int>(0x80041204),
  kXmlInvalid = static_cast<int>(0x80041901),
  kItemNotFound = static_cast<int>(0x80042601),
  kDomainNotFound = static_cast<int>(0x80043001),
  kDomainExists = static_cast<int>(0x80043004),
  // From the Setup of a shape buffer. The only failure that is positive.
  kWrongGeometryType = 522,
};

// The type of a field, with the accessor of Row that belongs to it.
enum FieldType : int {
  kFieldSmallInteger = 0,  // GetShort
  kFieldInteger = 1,       // GetInteger
  kFieldSingle = 2,        // GetFloat
  kFieldDouble = 3,        // GetDouble
  kFieldString = 4,        // GetString
  kFieldDate = 5,          // GetDate
  kFieldOID = 6,           // GetOID: the number of the row, given by the table
  kFieldGeometry = 7,      // GetGeometry
  kFieldBlob = 8,          // GetBinary
  kFieldRaster = 9,
  kFieldGUID = 10,      // GetGUID
  kFieldGlobalID = 11,  // GetGlobalID: a GUID given by the table
  kFieldXML = 12,       // GetXML
};

// ---- Values -------------------------------------------------------------------------------------

// A 16-byte identifier; all zero when new.
class TABRINX_EXPORT Guid {
 public:
  bool operator==(const Guid& other) const;
  bool operator!=(const Guid& other) const { return !(*this == other); }

  // Makes all bytes zero.
  void SetNull();
  // Takes a new random value.
  void Create();
  // Gives the form {0B1C2D3E-4F50-4172-8394-A5B6C7D8E9FA}.
  int ToString(std::wstring& text) const;
  // Reads that form, in either case. Any other text fails and changes nothing.
  int FromString(const std::wstring& text);

 private:
  friend struct tabrinx::ApiAccess;
  std::uint8_t m_bytes[16] = {};
};

// The bytes of a blob value. To write one: Allocate, fill `buffer`, set `usedSize`.
class TABRINX_EXPORT ByteArray {
 public:
  explicit ByteArray(std::uint32_t size = 0);
  ByteArray(const ByteArray&) = delete;
  ByteArray& operator=(const ByteArray&) = delete;
  ~ByteArray();

  // Makes room for `size` bytes, keeping the contents; never shrinks. False without memory.
  bool Allocate(std::uint32_t size);

  std::uint8_t* buffer = nullptr;  // owned
  std::uint32_t allocatedSize = 0;
  std::uint32_t usedSize = 0;  // the length of the value
};

// Stands for a raster value. Rasters can be neither read nor written.
class TABRINX_EXPORT Raster {
 public:
  Raster() = default;
  Raster(const Raster&) = delete;
  Raster& operator=(const Raster&) = delete;
};

// A rectangle with a Z range. NaN marks a value that is not set.
class TABRINX_EXPORT Envelope {
 public:
  // Empty.
  Envelope();
  // Mind the order: both x values come first. The Z range is not set.
  Envelope(double minX, double maxX, double minY, double maxY);

  // Whether xMin is NaN.
  bool IsEmpty() const;
  // Makes all six values NaN.
  void SetEmpty();

  double xMin, yMin, xMax, yMax, zMin, zMax;
};

// ---- Shapes -------------------------------------------------------------------------------------

// The kind of shapes that a feature class holds.
enum GeometryType : int {
  kGeometryNull = 0,
  kGeometryPoint = 1,
  kGeometryMultipoint = 2,
  kGeometryPolyline = 3,
  kGeometryPolygon = 4,
  kGeometryMultiPatch = 9,
};

// The first word of a shape: a basic type, to which any of the bits may be added, as in
// `kShapeGeneralPolyline | kShapeHasZs | kShapeHasCurves`.
enum ShapeType : std::uint32_t {
  kShapeNull = 0,
  kShapePoint = 1,
  kShapePointZ = 9,
  kShapePointZM = 11,
  kShapePointM = 21,
  kShapeMultipoint = 8,
  kShapeMultipointZ = 20,
  kShapeMultipointZM = 18,
  kShapeMultipointM = 28,
  kShapePolyline = 3,
  kShapePolylineZ = 10,
  kShapePolylineZM = 13,
  kShapePolylineM = 23,
  kShapePolygon = 5,
  kShapePolygonZ = 19,
  kShapePolygonZM = 15,
  kShapePolygonM = 25,
  kShapeMultiPatch = 32,  // a multipatch always has Z
  kShapeMultiPatchM = 31,
  // The general types leave Z and M to the bits.
  kShapeGeneralPolyline = 50,
  kShapeGeneralPolygon = 51,
  kShapeGeneralPoint = 52,
  kShapeGeneralMultipoint = 53,
  kShapeGeneralMultiPatch = 54,

  kShapeHasZs = 0x80000000,
  kShapeHasMs = 0x40000000,
  kShapeHasCurves = 0x20000000,  // polylines and polygons
  kShapeHasIDs = 0x10000000,
  kShapeHasNormals = 0x08000000,    // multipatches
  kShapeHasTextures = 0x04000000,   // multipatches
  kShapeHasMaterials = 0x01000000,  // multipatches
};

constexpr ShapeType operator|(ShapeType a, ShapeType b) {
  return static_cast<ShapeType>(static_cast<std::uint32_t>(a) | static_cast<std::uint32_t>(b));
}

// One point of a shape, where it lies at a multiple of 4 bytes.
#pragma pack(push, 4)
struct Point {
  double x, y;
};
#pragma pack(pop)

// One shape as a record of bytes, which Row::GetGeometry fills and Row::SetGeometry takes. Use the
// subclass for the kind of shape: Setup makes a zeroed record, and the accessors point into it.
//
//   const Point ring[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}};  // clockwise and closed
//   MultiPartShapeBuffer square;
//   Point* points = nullptr;
//   square.Setup(kShapePolygon, 1, 5);  // one part, which starts at point 0
//   square.GetPoints(points);
//   std::copy(ring, ring + 5, points);
//   row.SetGeometry(square);
//
// The record is little-endian and has no padding. Coordinates are doubles, all else 32-bit words.
// It has n points in p parts, and what stands in [ ] only if its ShapeType says so:
//
//   point        type, x, y, [z], [m], [id]
//   multipoint   type, box, n, points, [Z block], [M block], [ids]
//   polyline,    type, box, p, n, part starts, points, [Z block], [M block],
//   polygon      [curve count, curves], [ids]
//   multipatch   type, box, p, n, part starts, part descriptors, points, Z block,
//                count, [M block], count, [ids], count, [normals],
//                texture count, [textures], material count, [materials]
//
// The box is xmin, ymin, xmax, ymax. A Z or M block is minimum, maximum and n values. A part start
// is the index of the part's first point; the first is 0, and they never fall.
//
// Setup answers kWrongGeometryType for a ShapeType of another class, kInvalidArgument for a
// negative count and kOutOfMemory for a record of 4 GiB or more; the buffer then stays as it was.
//
// An accessor answers kNothing, with null or 0, when the shape lacks the block, as a polygon in a
// PointShapeBuffer does, or the block does not lie wholly within usedSize. Its pointer holds until
// the buffer grows. A double* may be aligned to 4 bytes only: go through std::memcpy where the
// compiler or processor minds that.
class TABRINX_EXPORT ShapeBuffer {
 public:
  explicit ShapeBuffer(std::uint32_t size = 0);
  ShapeBuffer(const ShapeBuffer&) = delete;
  ShapeBuffer& operator=(const ShapeBuffer&) = delete;
  virtual ~ShapeBuffer();

  // Makes room for `size` bytes, keeping the contents; never shrinks. False without memory.
  bool Allocate(std::uint32_t size);

  // Whether usedSize is too small for a ShapeType.
  bool IsEmpty() const;
  // Sets usedSize to 0 and keeps the memory.
  void SetEmpty();

  // kNothing, and kShapeNull, for an empty buffer.
  int GetShapeType(ShapeType& shapeType) const;
  // kGeometryNull for an empty buffer and for a ShapeType that does not exist.
  int GetGeometryType(GeometryType& geometryType) const;
  static GeometryType GetGeometryType(ShapeType shapeType);

  // By the basic type or by the bit.
  static bool HasZs(ShapeType shapeType);
  static bool HasMs(ShapeType shapeType);
  // By the bit.
  static bool HasCurves(ShapeType shapeType);
  static bool HasIDs(ShapeType shapeType);
  static bool HasNormals(ShapeType shapeType);
  static bool HasTextures(ShapeType shapeType);
  static bool HasMaterials(ShapeType shapeType);

  std::uint8_t* buffer = nullptr;  // owned
  std::uint32_t allocatedSize = 0;
  std::uint32_t usedSize = 0;  // the length of the record
};

class TABRINX_EXPORT PointShapeBuffer : public ShapeBuffer {
 public:
  ~PointShapeBuffer() override;

  int Setup(ShapeType shapeType);

  int GetPoint(Point*& point) const;
  int GetZ(double*& z) const;
  int GetM(double*& m) const;
  int GetID(int*& id) const;
};

class TABRINX_EXPORT MultiPointShapeBuffer : public ShapeBuffer {
 public:
  ~MultiPointShapeBuffer() override;

  int Setup(ShapeType shapeType, int numPoints);

  // The four numbers of the box.
  int GetExtent(double*& extent) const;
  int GetNumPoints(int& numPoints) const;
  int GetPoints(Point*& points) const;
  // An extent is the minimum and the maximum; the values are one for each point.
  int GetZExtent(double*& zExtent) const;
  int GetZs(double*& zs) const;
  int GetMExtent(double*& mExtent) const;
  int GetMs(double*& ms) const;
  int GetIDs(int*& ids) const;

  // Sets the box and the Z and M extents from the values, passing over NaN.
  int CalculateExtent();
};

// A polyline, whose parts are paths, or a polygon, whose parts are rings: closed, clockwise around
// an area and counter-clockwise around a hole. What MultiPointShapeBuffer has too means the same.
class TABRINX_EXPORT MultiPartShapeBuffer : public ShapeBuffer {
 public:
  ~MultiPartShapeBuffer() override;

  // Leaves room for `numCurves` records of the largest kind.
  int Setup(ShapeType shapeType, int numParts, int numPoints, int numCurves = 0);

  int GetExtent(double*& extent) const;
  int GetNumParts(int& numParts) const;
  int GetNumPoints(int& numPoints) const;
  // The part starts.
  int GetParts(int*& parts) const;
  int GetPoints(Point*& points) const;
  int GetZExtent(double*& zExtent) const;
  int GetZs(double*& zs) const;
  int GetMExtent(double*& mExtent) const;
  int GetMs(double*& ms) const;
  int GetNumCurves(int& numCurves) const;
  // The first curve record; the others follow without a gap. Each holds the start point index, the
  // CurveType, and the further members of its class below: 28, 40 or 52 bytes (8 for another type).
  int GetCurves(unsigned char*& curves) const;
  // The ids are the last bytes of the record, before PackCurves and after it.
  int GetIDs(int*& ids) const;

  // Looks at the points alone. Widen the box yourself where a curve bulges out of it: searches by
  // rectangle go by the box.
  int CalculateExtent();
  // Gives up the room that the curve records have not used. kNothing without curves.
  int PackCurves();
};

// The surface of a body. The library stores part descriptors, textures and materials without
// interpreting them. What MultiPartShapeBuffer has too means the same.
class TABRINX_EXPORT MultiPatchShapeBuffer : public ShapeBuffer {
 public:
  ~MultiPatchShapeBuffer() override;

  int Setup(ShapeType shapeType, int numParts, int numPoints, int numTextureCoords = 0,
            int textureDimension = 0, int numMaterials = 0, std::uint32_t materialBytes = 0);

  int GetExtent(double*& extent) const;
  int GetNumParts(int& numParts) const;
  int GetNumPoints(int& numPoints) const;
  int GetParts(int*& parts) const;
  // One word for each part.
  int GetPartDescriptors(int*& partDescriptors) const;
  int GetPoints(Point*& points) const;
  int GetZExtent(double*& zExtent) const;
  int GetZs(double*& zs) const;
  int GetMExtent(double*& mExtent) const;
  int GetMs(double*& ms) const;
  int GetIDs(int*& ids) const;
  // Three floats for each point, which are stored in steps of 1/128.
  int GetNormals(float*& normals) const;
  // One offset for each part, rising from 0, and numTextureCoords * textureDimension floats.
  int GetTextures(int& numTextureCoords, int& textureDimension, int*& partOffsets,
                  float*& coordinates) const;
  // numMaterials + 1 rising offsets into `materials`, of which the last is their length. The
  // compression type is the word before the offsets.
  int GetMaterials(int& numMaterials, int& compressionType, int*& offsets,
                   unsigned char*& materials) const;

  int CalculateExtent();
};

enum CurveType : int {
  kCurveCircularArc = 1,
  kCurveBezier = 4,
  kCurveEllipticArc = 5,
};

// What takes the place of the straight segment from one point of a shape to the next. These classes
// are for a program's own use: they have the members of a curve record in its order, but cannot be
// laid over one. The library stores the numbers without interpreting them.
class TABRINX_EXPORT Curve {
 public:
  Curve(const Curve&) = default;
  Curve& operator=(const Curve&) = default;
  virtual ~Curve() = 0;

  int GetCurveType(CurveType& curveType) const;

  int startPointIndex = 0;

 protected:
  explicit Curve(CurveType curveType) : m_curveType(curveType) {}

 private:
  CurveType m_curveType;
};

class TABRINX_EXPORT CircularArcCurve : public Curve {
 public:
  CircularArcCurve() : Curve(kCurveCircularArc) {}

  Point center = {};
  std::uint32_t bits = 0;
};

class TABRINX_EXPORT BezierCurve : public Curve {
 public:
  BezierCurve() : Curve(kCurveBezier) {}

  Point controlPoint1 = {};
  Point controlPoint2 = {};
};

class TABRINX_EXPORT EllipticArcCurve : public Curve {
 public:
  EllipticArcCurve() : Curve(kCurveEllipticArc) {}

  Point center = {};
  double rotation = 0;
  double semiMajorAxis = 0;
  double minorToMajorRatio = 0;
  std::uint32_t bits = 0;
};

// ---- Spatial references -------------------------------------------------------------------------

// A coordinate system, and the grids on which XY, Z and M values are stored. It only holds what is
// set; the operation that takes it checks it, and answers kSpatialReferenceInvalid for a text that
// is no coordinate system, a resolution that is not above 0, or an infinite number.
//
// A stored value is rounded to a whole number of resolutions from the false origin, below which it
// must not lie. A resolution above 1 counts as 1. A tolerance is the distance within which two
// values are meant as one; it is kept for other programs. All these numbers are NaN when new, which
// stands for the default that suits the coordinate system.
class TABRINX_EXPORT SpatialReference {
 public:
  SpatialReference();

  // Well-known text. Only when it is empty does the id count; without either, the coordinate system
  // is the unknown one.
  int GetSpatialReferenceText(std::wstring& text) const;
  int SetSpatialReferenceText(const std::wstring& text);
  // The well-known id of a geographic or projected system, such as 4326 or 3857.
  int GetSpatialReferenceID(int& wkid) const;
  int SetSpatialReferenceID(int wkid);

  int GetXYFalseOrigin(double& x, double& y) const;
  int SetXYFalseOrigin(double x, double y);
  int GetXYResolution(double& resolution) const;
  int SetXYResolution(double resolution);
  int GetXYTolerance(double& tolerance) const;
  int SetXYTolerance(double tolerance);

  int GetZFalseOrigin(double& z) const;
  int SetZFalseOrigin(double z);
  int GetZResolution(double& resolution) const;
  int SetZResolution(double resolution);
  int GetZTolerance(double& tolerance) const;
  int SetZTolerance(double tolerance);

  int GetMFalseOrigin(double& m) const;
  int SetMFalseOrigin(double m);
  int GetMResolution(double& resolution) const;
  int SetMResolution(double resolution);
  int GetMTolerance(double& tolerance) const;
  int SetMTolerance(double tolerance);

 private:
  std::wstring m_text;
  int m_wkid = 0;
  double m_xOrigin, m_yOrigin, m_xyResolution, m_xyTolerance;
  double m_zOrigin, m_zResolution, m_zTolerance;
  double m_mOrigin, m_mResolution, m_mTolerance;
};

// One of the built-in coordinate systems.
struct SpatialReferenceInfo {
  std::wstring authorityName;  // "EPSG" or "QARV"
  int wkid = 0;
  std::wstring wkt;
  std::wstring name;
};

namespace SpatialReferences {

// False, with `info` as it was, when there is no such system, and for a code that another has
// replaced without a change, such as 32663. SpatialReference takes that, too.
TABRINX_EXPORT bool FindSpatialReferenceBySRID(int wkid, SpatialReferenceInfo& info);
// The name may be in any case. False, with `info` as it was, when there is no such system.
TABRINX_EXPORT bool FindSpatialReferenceByName(const std::wstring& name,
                                               SpatialReferenceInfo& info);

}  // namespace SpatialReferences

// Walks the two lists of built-in systems, each by rising id and independently of the other.
class TABRINX_EXPORT EnumSpatialReferenceInfo {
 public:
  // False at the end of the list.
  bool NextGeographicSpatialReference(SpatialReferenceInfo& info);
  bool NextProjectedSpatialReference(SpatialReferenceInfo& info);
  // Starts both again.
  void Reset();

 private:
  int m_geographicPosition = 0;
  int m_projectedPosition = 0;
};

// ---- Definitions --------------------------------------------------------------------------------
// A definition only holds what is set; the operation that takes it checks it. Getters give copies.

// What a geometry field holds. When new: polygons without Z and M, in the unknown system.
class TABRINX_EXPORT GeometryDef {
 public:
  int GetGeometryType(GeometryType& geometryType) const;
  int SetGeometryType(GeometryType geometryType);
  int GetHasZ(bool& hasZ) const;
  int SetHasZ(bool hasZ);
  int GetHasM(bool& hasM) const;
  int SetHasM(bool hasM);
  int GetSpatialReference(SpatialReference& spatialReference) const;
  int SetSpatialReference(const SpatialReference& spatialReference);

 private:
  GeometryType m_geometryType = kGeometryPolygon;
  bool m_hasZ = false;
  bool m_hasM = false;
  SpatialReference m_spatialReference;
};

// A field. When new: a nullable kFieldInteger without a name.
class TABRINX_EXPORT FieldDef {
 public:
  int GetName(std::wstring& name) const;
  int SetName(const std::wstring& name);
  // The name to show to people. A table's field that was given none has its name here.
  int GetAlias(std::wstring& alias) const;
  int SetAlias(const std::wstring& alias);
  int GetType(FieldType& type) const;
  int SetType(FieldType type);
  // For a text field the most characters that it holds, counted in UTF-16 units; 0 stands for 255.
  int GetLength(int& length) const;
  int SetLength(int length);
  // A field of kFieldOID or kFieldGlobalID is never nullable, whatever is set here.
  int GetIsNullable(bool& isNullable) const;
  int SetIsNullable(bool isNullable);
  // Counts only for kFieldGeometry.
  int GetGeometryDef(GeometryDef& geometryDef) const;
  int SetGeometryDef(const GeometryDef& geometryDef);

 private:
  std::wstring m_name;
  std::wstring m_alias;
  FieldType m_type = kFieldInteger;
  int m_length = 0;
  bool m_isNullable = true;
  GeometryDef m_geometryDef;
};

// An index.
class TABRINX_EXPORT IndexDef {
 public:
  IndexDef() = default;
  IndexDef(const std::wstring& name, const std::wstring& fields, bool isUnique = false)
      : m_name(name), m_fields(fields), m_isUnique(isUnique) {}

  int GetName(std::wstring& name) const;
  int SetName(const std::wstring& name);
  // The names of its fields, with ", " between them.
  int GetFields(std::wstring& fields) const;
  int SetFields(const std::wstring& fields);
  // No index refuses equal values, so one that you add reads back as not unique.
  int GetIsUnique(bool& isUnique) const;
  int SetIsUnique(bool isUnique);

 private:
  std::wstring m_name;
  std::wstring m_fields;
  bool m_isUnique = false;
};

// ---- Rows ---------------------------------------------------------------------------------------

// Describes the fields of a Table, a Row or a cursor, whose GetFieldInformation sets it up.
// Positions start at 0; one that is out of range gives kInvalidArgument.
class TABRINX_EXPORT FieldInfo {
 public:
  FieldInfo();
  FieldInfo(const FieldInfo&) = delete;
  FieldInfo& operator=(const FieldInfo&) = delete;
  ~FieldInfo();

  int GetFieldCount(int& count) const;
  int GetFieldName(int position, std::wstring& name) const;
  int GetFieldType(int position, FieldType& type) const;
  // For a text field the most characters that it holds, counted in UTF-16 units.
  int GetFieldLength(int position, int& length) const;
  int GetFieldIsNullable(int position, bool& isNullable) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::FieldList> m_fields;
};

// The values of one row. Table::CreateRowObject binds it to a new row, EnumRows::Next to a row that
// was found. Setters change only this object; Table::Insert and Table::Update write it. All Rows
// that one cursor has bound show the values of its latest row.
//
// A field is named by its position (from 0, the faster way) or by its name, in any case. Accessors
// do not convert: each serves one FieldType. They fail with
//   kFieldNotFound  for an unknown name or position,
//   kTypeMismatch   for a field of another type,
//   kFailure        when a getter meets a null value; ask IsNull first.
class TABRINX_EXPORT Row {
 public:
  Row();
  Row(const Row&) = delete;
  Row& operator=(const Row&) = delete;
  ~Row();

  // A position that is out of range gives kUnexpected here.
  int IsNull(int position, bool& isNull) const;
  int IsNull(const std::wstring& field, bool& isNull) const;
  // kFieldNotNullable for a field that must have a value.
  int SetNull(int position);
  int SetNull(const std::wstring& field);

  // The row's object id and global id, which a new row has once it is inserted. kFieldNotFound
  // when the table has no such field or the query did not select it.
  int GetOID(int& objectId) const;
  int GetGlobalID(Guid& globalId) const;

  int GetShort(int position, short& value) const;
  int GetShort(const std::wstring& field, short& value) const;
  int SetShort(int position, short value);
  int SetShort(const std::wstring& field, short value);

  int GetInteger(int position, int& value) const;
  int GetInteger(const std::wstring& field, int& value) const;
  int SetInteger(int position, int value);
  int SetInteger(const std::wstring& field, int value);

  int GetFloat(int position, float& value) const;
  int GetFloat(const std::wstring& field, float& value) const;
  int SetFloat(int position, float value);
  int SetFloat(const std::wstring& field, float value);

  int GetDouble(int position, double& value) const;
  int GetDouble(const std::wstring& field, double& value) const;
  int SetDouble(int position, double value);
  int SetDouble(const std::wstring& field, double value);

  // A text ends at its first zero character. One that is too long for its field is refused when
  // the row is written.
  int GetString(int position, std::wstring& value) const;
  int GetString(const std::wstring& field, std::wstring& value) const;
  int SetString(int position, const std::wstring& value);
  int SetString(const std::wstring& field, const std::wstring& value);

  // Whole seconds, without a time zone, from 2 January 100 to 31 December 9999. SetDate gives
  // kFailure for a day or time that does not exist; it ignores tm_wday, tm_yday and tm_isdst.
  int GetDate(int position, std::tm& value) const;
  int GetDate(const std::wstring& field, std::tm& value) const;
  int SetDate(int position, const std::tm& value);
  int SetDate(const std::wstring& field, const std::tm& value);

  int GetGUID(int position, Guid& value) const;
  int GetGUID(const std::wstring& field, Guid& value) const;
  int SetGUID(int position, const Guid& value);
  int SetGUID(const std::wstring& field, const Guid& value);

  // UTF-8 text, stored as it is.
  int GetXML(int position, std::string& value) const;
  int GetXML(const std::wstring& field, std::string& value) const;
  int SetXML(int position, const std::string& value);
  int SetXML(const std::wstring& field, const std::string& value);

  // Copies the bytes. Enlarges the array as needed and sets its usedSize.
  int GetBinary(int position, ByteArray& value) const;
  int GetBinary(const std::wstring& field, ByteArray& value) const;
  // Copies the first usedSize bytes.
  int SetBinary(int position, const ByteArray& value);
  int SetBinary(const std::wstring& field, const ByteArray& value);

  // Copies the shape into `shape`, which grows as needed and may be of any subclass. It is empty
  // after a failure, and for a new row that has no shape yet. A row stored without a shape is null.
  int GetGeometry(ShapeBuffer& shape) const;
  // Copies the shape; an empty buffer or kShapeNull is no shape. In the copy the curves are packed,
  // and the box and the Z and M extents are calculated, so you need do neither. Only in a shape
  // with curves does an extent stay that holds all values, as you may have widened it for a curve:
  // if you edit such a shape, call CalculateExtent and widen the box anew. kInvalidArgument, with
  // the row unchanged, for a record that is cut short or whose parts are out of order. A shape of
  // another kind than the field's, or one that lies below the false origin, is refused when the row
  // is written.
  //
  // Double fields named after the geometry field, such as Shape_Length and Shape_Area, receive the
  // length of a polyline and the length and area of a polygon: in the units of the coordinates,
  // with curves taken as straight, and 0 for no shape. Counter-clockwise area is negative.
  int SetGeometry(const ShapeBuffer& shape);

  // kNotImplemented for a raster field.
  int GetRaster(const std::wstring& field, Raster& value) const;
  int SetRaster(const std::wstring& field, const Raster& value);

  // Describes this row's fields.
  int GetFieldInformation(FieldInfo& information) const;
  // Describes this row's fields.
  int GetFields(std::vector<FieldDef>& fields) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::RowBinding> m_binding;
};

// A cursor over the result of Table::Search or of a SELECT run by Cartovault::ExecuteSQL. While it
// is open no other process can write to its table, so read it to the end or Close it.
class TABRINX_EXPORT EnumRows {
 public:
  EnumRows();
  EnumRows(const EnumRows&) = delete;
  EnumRows& operator=(const EnumRows&) = delete;
  ~EnumRows();

  // Binds `row` to the next row and returns kOk. At the end (kNothing) and after a failure `row` is
  // unbound and the cursor closed.
  int Next(Row& row);
  // Ends the query early.
  void Close();
  // Describes the columns of the result. Ask before the rows end.
  int GetFieldInformation(FieldInfo& information) const;
  // Describes the columns of the result. Ask before the rows end.
  int GetFields(std::vector<FieldDef>& fields) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::Cursor> m_cursor;
};

// ---- Tables and Cartovaults ---------------------------------------------------------------------

// One table, bound by Cartovault::OpenTable or CreateTable. It follows its table through Rename and
// Move. Once the table is deleted, it and its cursors answer kTableNotFound for good.
class TABRINX_EXPORT Table {
 public:
  Table();
  Table(const Table&) = delete;
  Table& operator=(const Table&) = delete;
  ~Table();

  // Runs "SELECT <subFields> FROM <this table> WHERE <whereClause>". `subFields` is "*" or a list
  // of columns; `whereClause` may be empty and may end in ORDER BY. Both are SQL as they stand: in
  // a text that you put between single quotes, double each single quote. A text that makes another
  // table the one that is searched gives kInvalidSql. `recycling` is not used.
  int Search(const std::wstring& subFields, const std::wstring& whereClause, bool recycling,
             EnumRows& rows);
  // Searches only among the rows whose shapes have envelopes that meet `envelope`, unless that is
  // empty or the table has no geometry field.
  // The stored, rounded coordinates count: widen it by a resolution to be sure of those on its
  // edge. Reversed ends are exchanged, so search twice across the 180th meridian. Without a spatial
  // index this reads every row: see LoadOnlyMode for how a table gets one.
  int Search(const std::wstring& subFields, const std::wstring& whereClause,
             const Envelope& envelope, bool recycling, EnumRows& rows);

  // Binds `row` to a new row: each field has its default, else null, else the zero of its type.
  // These are the fields that this process last saw. If another may have added some, call GetFields
  // first.
  int CreateRowObject(Row& row);

  // Each of these three takes a Row of this table (else kInvalidArgument), from CreateRowObject or
  // from a search, and holds the write lock while it runs. They fail with kNoPermission for a table
  // that is not editable and with kBadValue for a value that does not fit its field.
  //
  // Insert adds the row and stores its new object id in `row`, which can be used again. An XML or
  // geometry field that is not nullable has no default: set it first.
  int Insert(Row& row);
  // Update writes the values that were set in `row`, and Delete removes it. Both need its object
  // id (else kNoObjectId), so a search must select that field.
  //
  // A column is written to the field that it shows, whatever its alias. One that is computed, or
  // whose field was deleted since, is passed over by Insert; if it was set, Update answers
  // kFieldNotFound and writes nothing.
  int Update(Row& row);
  // For a row that is gone already: kRowNotFound if the table has an index, else kOk.
  int Delete(Row& row);

  // False for a table whose rows belong to a feature that this library cannot keep consistent,
  // such as a relationship class or editor tracking, and for KVT_SystemCatalog.
  int IsEditable(bool& isEditable);

  // Keeps other processes from reading and writing the table. Hold it around a series of writes:
  // they are many times faster. Locks nest; FreeWriteLock gives back one that this object took
  // (else kLockNotHeld), and unbinding the Table gives back all. With the last one indexes and
  // headers are written, so look at the result.
  //
  // It does not keep out the threads of this process, whichever objects they use. Where several of
  // them read a value and write back what follows from it, guard both steps with a mutex of your
  // own, or let one SQL UPDATE do them, as in "UPDATE T SET N = N + 1 WHERE ID = 7".
  int SetWriteLock();
  int FreeWriteLock();

  // While it is on, writes do not keep the indexes up and searches do not use them; switching it
  // off builds them anew. For loading many rows. The mode is the table's: it holds for all threads
  // of this process, and any of them can end it.
  //
  // Every failure is a kFailure. If another process uses the table, a record has kLockConflict.
  // When the indexes cannot be built, the mode goes on.
  //
  // A feature class that was made without grid sizes gets its spatial index only when this mode
  // ends, never from Insert alone. To index one that is filled already, switch it on and off.
  //
  // The index's grid suits the shapes that were there then. Insert and Update refuse a shape that
  // would cover more than 8,000 of its cells with kGridSizeInvalid. Insert such a shape in this
  // mode: a new grid is chosen when it ends.
  //
  // In this mode Update refuses, with kUnexpected, to change an indexed value or a shape that the
  // row has already; one that is null may be set. To give a row a shape that is too large for the
  // grid, SetNull the old shape and Update outside the mode, then switch it on, set the new shape,
  // Update, and switch it off.
  int LoadOnlyMode(bool on);

  // kLockConflict while another process writes the table.
  int GetRowCount(int& count) const;
  // The rectangle and Z range around all shapes. Neither shrinks, except by a DELETE without WHERE.
  // kNothing, and empty, without a geometry field. kLockConflict while another process writes the
  // table.
  int GetExtent(Envelope& extent) const;

  // Describes the table's fields as they are now. Like GetIndexes and GetDefinition, this gives
  // kLockConflict while another process writes the table.
  int GetFields(std::vector<FieldDef>& fields) const;
  // The same for a FieldInfo.
  int GetFieldInformation(FieldInfo& information) const;

  // Changing the fields gives kSchemaLockConflict while another process has a cursor on the table.
  // Cursors of this process fail once a field was added or deleted; its Rows can still be written.
  //
  // AddField takes a Field element or a FieldDef, of any type but geometry (kNotSupported); a
  // FieldDef cannot be a raster either. The rows that exist read null in the new field, whatever
  // its default.
  int AddField(const std::string& fieldDefinition);
  int AddField(const FieldDef& field);
  // Gives the field of that name the alias, model name, domain and default of the Field element.
  // The model name shows only in the stored form; GetDefinition gives the field's name for it.
  int AlterField(const std::string& fieldDefinition);
  // Removes the field with its values and its indexes. kFieldRequired for the object id, the global
  // id and the geometry. An unknown name gives kFailure, or kFieldNotFound without an item.
  int DeleteField(const std::wstring& fieldName);

  // Builds an index from an Index element, or from an IndexDef that names exactly one field (else
  // kFieldNotFound). A name that is taken gets a number, and an empty one is made from the fields.
  // The object id, global id and geometry fields take one index each: a second adds nothing. A blob
  // field takes none (kUnexpected), and a table no more than 1,000 (kNotSupported).
  int AddIndex(const std::string& indexDefinition);
  int AddIndex(const IndexDef& index);
  // kIndexNotFound for an unknown name, kNoPermission while another process has the index open.
  int DeleteIndex(const std::wstring& indexName);
  // Replaces what the vector holds by Index elements.
  int GetIndexes(std::vector<std::string>& indexDefinitions) const;
  // Appends to what the vector holds.
  int GetIndexes(std::vector<IndexDef>& indexes) const;

  // The DataElement that Cartovault::CreateTable takes. For a table without a catalogue item it is
  // given too, together with kItemNotFound.
  int GetDefinition(std::string& definition) const;
  // Any text about the table, as a rule XML; it is stored as it is, and empty at first. kFailure
  // for a table without a catalogue item.
  int GetDocumentation(std::string& documentation) const;
  int SetDocumentation(const std::string& documentation);

  // Subtypes divide the rows by the code in one integer field, and give other fields a domain and a
  // default for each code. They are part of the definition only: rows are neither checked
  // against them nor given their defaults.
  //
  // EnableSubtypes names that field (else kFieldNotFound or kFieldTypeInvalid) and creates the
  // first Subtype, which becomes the default one. Deleting the field removes all subtypes.
  int EnableSubtypes(const std::wstring& subtypeFieldName, const std::string& subtypeDefinition);
  // Removes all subtypes.
  int DisableSubtypes();
  // kFailure while subtypes are not enabled.
  int CreateSubtype(const std::string& subtypeDefinition);
  // Replaces the subtype of that name; kFailure when there is none.
  int AlterSubtype(const std::string& subtypeDefinition);
  // An unknown name is no failure.
  int DeleteSubtype(const std::wstring& subtypeName);
  // The code is -1 for a table without subtypes.
  int GetDefaultSubtypeCode(int& code) const;
  int SetDefaultSubtypeCode(int code);

 private:
  friend struct tabrinx::ApiAccess;
  std::unique_ptr<tabrinx::TableBinding> m_binding;
};

// An open Cartovault folder, set up by OpenCartovault or CreateCartovault. The destructor closes
// it.
class TABRINX_EXPORT Cartovault {
 public:
  Cartovault();
  Cartovault(const Cartovault&) = delete;
  Cartovault& operator=(const Cartovault&) = delete;
  ~Cartovault();

  // Binds `table` to the table named by the last part of `path` ("Roads", "\\Transport\\Roads"),
  // in any case. After a failure, such as kTableNotFound, `table` is as it was.
  int OpenTable(const std::wstring& path, Table& table);
  // Unbinds `table`, as its destructor does.
  int CloseTable(Table& table);
  // The name by which SQL knows the table at `path`, whether or not there is one. Put it between
  // double quotes where it is one of SQL's own words, such as Order.
  int GetQueryName(const std::wstring& path, std::wstring& name) const;

  // Runs one statement of the SQL that docs/sql.md describes. After a SELECT `rows` holds the
  // result; after anything else it is empty. `recycling` is not used.
  int ExecuteSQL(const std::wstring& sql, bool recycling, EnumRows& rows);

  // Makes a table or feature class from a DataElement, in the feature dataset `parentPath` ("" and
  // "\\" are the root folder), and binds `table` to it. kTableExists when the name is taken.
  //
  // Unless the definition gives it grid sizes, a feature class has no spatial index until
  // Table::LoadOnlyMode is switched off: fill it in that mode.
  int CreateTable(const std::string& tableDefinition, const std::wstring& parentPath, Table& table);
  // Makes a table or feature class from its fields, and binds `table` to it. kTableExists when the
  // name is taken. `path` is "Roads", "\\Roads" or "\\Transport\\Roads". The keyword names a way of
  // storing from the table KVT_DBTune, and may be empty.
  //
  // No field may be of kFieldRaster (kNotSupported). One should be of kFieldOID: the rows of a
  // table without it can be changed and deleted by SQL, but not through a Row. A feature class has
  // no spatial index until Table::LoadOnlyMode is switched off: fill it in that mode.
  int CreateTable(const std::wstring& path, const std::vector<FieldDef>& fields,
                  const std::wstring& configurationKeyword, Table& table);
  // Makes a feature dataset from a DataElement. kDatasetExists when there is one of that name.
  int CreateFeatureDataset(const std::string& featureDatasetDefinition);
  // The path is one such as "\\Transport"; only its last part counts. kDatasetExists when there is
  // one of that name.
  int CreateFeatureDataset(const std::wstring& path, const SpatialReference& spatialReference);

  // `newName` is a name, not a path. `datasetType` is "Table" or "Feature Class", which mean the
  // same here, or "Feature Dataset", spelled so (else kNotSupported). Close the table's cursors and
  // free its write lock first. kSchemaLockConflict while another process uses the dataset; kFailure
  // for a feature dataset that has a member which is not editable.
  int Rename(const std::wstring& path, const std::wstring& datasetType,
             const std::wstring& newName);
  // Moves a feature class (else kNotSupported) into a feature dataset of the same spatial
  // reference, or to the root folder "\\", also while others use it. kFailure when nothing has that
  // path, in exactly that case.
  int Move(const std::wstring& path, const std::wstring& newParentPath);
  // A feature dataset is deleted with all its members. For a table its bare name will do, wherever
  // it lies; a path with a backslash in it must be the one that it has, else kItemNotFound.
  // kTableNotFound where no table has that name. `datasetType` and the other failures are those of
  // Rename.
  int Delete(const std::wstring& path, const std::wstring& datasetType);

  // A domain names the values that a field is meant to hold: a range or a list of codes. Rows are
  // not checked against it. Takes a Domain element; kDomainExists for a name that is taken. A name
  // has up to 160 characters, among them neither ' nor `.
  int CreateDomain(const std::string& domainDefinition);
  // Replaces the domain of the name that the Domain element gives.
  int AlterDomain(const std::string& domainDefinition);
  // Also one that fields still name; GetDefinition of their table then gives kDomainNotFound until
  // they are altered or deleted.
  int DeleteDomain(const std::wstring& domainName);
  int GetDomainDefinition(const std::wstring& domainName, std::string& domainDefinition) const;
  // The names of all domains.
  int GetDomains(std::vector<std::wstring>& domainNames) const;

  // Gives the room of deleted and replaced rows back to the file system. Rows keep their object
  // ids; the ids above a table's last row will be given out again. Passes over a table that another
  // process is reading or writing, and answers kOk all the same.
  int CompactDatabase();

  // Each of the members below replaces what its output holds. Those that take a path answer
  // kItemNotFound when it names no dataset. Type names match only in their own case.
  //
  // The DataElement of a table, feature class or feature dataset, as CreateTable and
  // CreateFeatureDataset take it; see also Table::GetDefinition. With the type "Workspace", that of
  // the Cartovault, whatever the path. kTableNotFound where no table has that name.
  int GetDatasetDefinition(const std::wstring& path, const std::wstring& datasetType,
                           std::string& definition) const;
  // What Table::SetDocumentation has stored. The type must be the dataset's own.
  int GetDatasetDocumentation(const std::wstring& path, const std::wstring& datasetType,
                              std::string& documentation) const;

  // The paths of the datasets in the root folder "\\" or in a feature dataset. An empty type means
  // all types.
  int GetChildDatasets(const std::wstring& parentPath, const std::wstring& datasetType,
                       std::vector<std::wstring>& paths) const;
  // The paths of the items to which relationships lead from the one at `path`. Either type may be
  // empty. A domain's path is empty.
  int GetRelatedDatasets(const std::wstring& path, const std::wstring& relationshipType,
                         const std::wstring& datasetType, std::vector<std::wstring>& paths) const;
  // The definitions of what GetChildDatasets lists, in the form in which the catalogue stores them.
  // That is not the form that CreateTable and CreateFeatureDataset take.
  int GetChildDatasetDefinitions(const std::wstring& parentPath, const std::wstring& datasetType,
                                 std::vector<std::string>& definitions) const;
  // The definitions of what GetRelatedDatasets lists, in the form in which the catalogue stores
  // them.
  int GetRelatedDatasetDefinitions(const std::wstring& path, const std::wstring& relationshipType,
                                   const std::wstring& datasetType,
                                   std::vector<std::string>& definitions) const;

  // The names that `datasetType` and `relationshipType` can have.
  int GetDatasetTypes(std::vector<std::wstring>& datasetTypes) const;
  int GetDatasetRelationshipTypes(std::vector<std::wstring>& relationshipTypes) const;

 private:
  friend struct tabrinx::ApiAccess;
  std::shared_ptr<tabrinx::Session> m_session;
};

// Makes a new Cartovault, with the folders above it that are missing, and leaves it open. ".kvt" is
// added to a path without an extension. A folder that is there already may hold other files, which
// stay as they are. kFileExists, with nothing changed, where there is a Cartovault already. First
// closes what `cartovault` had open, and waits for a process that is creating or deleting the
// folder. What is left when such a process is killed counts as no Cartovault: it can be created or
// deleted.
TABRINX_EXPORT int CreateCartovault(const std::wstring& path, Cartovault& cartovault);
// Opens the folder at `path`, which includes its extension. First closes what `cartovault` had
// open, and waits for a process that is creating or deleting the folder.
TABRINX_EXPORT int OpenCartovault(const std::wstring& path, Cartovault& cartovault);
// Afterwards the object is closed, whatever the result, and can be opened again.
TABRINX_EXPORT int CloseCartovault(Cartovault& cartovault);
// Removes the files of the Cartovault, after closing all Cartovault objects of this process that
// have it open, and the folder unless it holds others. kSchemaLockConflict while another process
// has it open. A Cartovault that is so damaged that it cannot be opened cannot be deleted either:
// remove its files by hand.
TABRINX_EXPORT int DeleteCartovault(const std::wstring& path);

// The texts of result codes, and the records that failures leave. The records are one list for the
// whole process, oldest first; it keeps the latest 10,000.
namespace ErrorInfo {

// The standard text of a code; kNothing and the empty text when it has none.
TABRINX_EXPORT int GetErrorDescription(int code, std::wstring& description);
TABRINX_EXPORT void GetErrorRecordCount(int& count);
// The text names what the failure was about: "The table was not found. [Roads]".
TABRINX_EXPORT int GetErrorRecord(int index, int& code, std::wstring& description);
TABRINX_EXPORT void ClearErrors();

}  // namespace ErrorInfo
}  // namespace TabrinxAPI
