#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "schema/interfaces.h"
#include "system/geometry/geometry.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

class RecordSortData;
class SqlNode;
class SqlNodeWhere;
class SqlStatement;

// What a cursor answers beside S_OK and failures. Neither is a failure, so compare with S_OK.
inline constexpr HRESULT kNoRowAtObjectId = 0x40001;
inline constexpr HRESULT kEndOfRows = 0x40002;

// The options that a query passes to a geometry's projection: the one that it starts with, and the
// one for shapes that leave the table's coordinate system.
inline constexpr int32_t kDefaultProjectionOption = 7;
inline constexpr int32_t kOutputProjectionOption = 4;

// What one kind of table keeps for one cursor. It does not refer to its table, so either may be
// destroyed first.
class FormatSpecificContext {
 public:
  virtual ~FormatSpecificContext() = default;
};

// A source of object ids in an order of its own, such as a sorter.
class RowEnumerator {
 public:
  virtual ~RowEnumerator() = default;
  // S_FALSE and -1 at the end.
  virtual HRESULT NextRow(int32_t* objectId) = 0;
  virtual HRESULT Reset() { return S_OK; }
  // Whether a cursor may take ids before their rows are due: nobody else takes any.
  virtual bool MayBeReadAhead() const { return false; }
};

// Runs the subqueries of a statement, which read other tables than the one that is being searched.
class SubqueryRunner {
 public:
  // Stores the result in `node`, one of the nodes that SqlSubqueryRefs finds.
  virtual HRESULT RunSubquery(SqlNode& node) = 0;

 protected:
  ~SubqueryRunner() = default;
};

// How the filter geometry must relate to the shape of a row.
enum qarvSpatialRel : int32_t {
  qarvSpatialRelUndefined = 0,
  qarvSpatialRelIntersects = 1,
  qarvSpatialRelEnvelopeIntersects = 2,
  qarvSpatialRelIndexIntersects = 3,  // decided by the envelope test alone
  qarvSpatialRelTouches = 4,
  qarvSpatialRelOverlaps = 5,
  qarvSpatialRelCrosses = 6,
  qarvSpatialRelWithin = 7,
  qarvSpatialRelContains = 8,
  qarvSpatialRelRelation = 9,  // by the relation text
};

// The spatial filter of a query. While it is active, rows without a shape never pass.
struct SpatialPredicate {
  // Lets the rows pass whose envelopes meet `envelope`, and makes no exact test.
  void SetEnvelopeFilter(const WKSEnvelope& envelope);

  bool m_active = false;
  // Rows whose envelopes are disjoint from m_filterEnvelope do not pass.
  bool m_envelopeDisjointTest = false;
  WKSEnvelope m_filterEnvelope;  // in the table's spatial reference
  // Rows whose envelopes are empty do not pass.
  bool m_emptyEnvelopeTest = false;

  // The exact test: m_relationalOperator is asked about the row's shape.
  bool m_exactTest = true;
  InterfacePtr<IRelationalOperator> m_relationalOperator;
  InterfacePtr<IGeometry> m_filterGeometry;
  qarvSpatialRel m_spatialRel = qarvSpatialRelUndefined;
  std::u16string m_relationText;
  bool m_isDisjoint = false;  // the envelope tests must then stay off
};

// A column reference of the select list's expressions, and the field that it stands for.
struct ExpressionColumn {
  int32_t columnIndex;
  int32_t field;
};

// The state of one pass over one table. Its builder fills in what it wants, has the table make the
// cursor (Datafile::CreateContext) and hands the context to every row operation. A context as it
// is constructed walks all rows in the order of their ids. For one table and one thread.
class QueryContext {
 public:
  // `objectId` is the row that FetchRow, UpdateRow and DeleteRow act on; 0 before a walk.
  explicit QueryContext(int32_t objectId = 0);
  QueryContext(const QueryContext&) = delete;
  QueryContext& operator=(const QueryContext&) = delete;
  ~QueryContext();

  int32_t GetObjectId() const { return m_objectId; }
  void SetObjectId(int32_t objectId) { m_objectId = objectId; }
  // Moves to the next candidate: that of the index result set, else that of the enumerator, else
  // the next id. kEndOfRows when there is none.
  HRESULT AdvanceObjectId();
  bool HasCandidateSource() const { return m_indexResultSet != nullptr || m_enumerator; }
  // Keeps only the candidates that are also in `found`, which it takes over, and rewinds them. Null
  // means that nothing is known about the candidates.
  HRESULT NarrowCandidates(InterfacePtr<IFIDSet> found);

  // When present, the only candidates. It is read from where its own cursor stands. Only the
  // table fills and reads it, so its numbers need not be object ids.
  InterfacePtr<IFIDSet> m_indexResultSet;
  // The caller's candidates, which the preparation of the query combines with those above.
  InterfacePtr<IFIDSet> m_restrictingSet;
  std::unique_ptr<RowEnumerator> m_enumerator;
  // The whole result of a query with groups or aggregates, which then has no cursor.
  std::unique_ptr<RecordSortData> m_groups;

  // Shapes and blobs are handed out as views of the cursor's buffers, which the next row overwrites
  // and which die with the context. Leave it off when the values may outlive either.
  bool m_noCopy = false;
  // Rows are not read; of the fields only the object id is delivered.
  bool m_idsOnly = false;
  // The stored shape is read even when the field map does not ask for it (GetShapeEnvelope).
  bool m_shapeRequired = false;
  // A table that tracks changes is read as its own files have it.
  bool m_skipDelta = false;

  // When this is a SELECT with expressions, but without aggregates and "*", NextRow stores the
  // value of each expression in the slot of its position in the select list.
  SqlStatement* m_statement = nullptr;
  // Set beside m_statement by a builder that leaves the statement to the context.
  std::unique_ptr<SqlStatement> m_ownedStatement;
  // Resolved and typed. It is not evaluated while it says that it is fully resolved.
  SqlNodeWhere* m_whereClause = nullptr;
  // The field of each column reference of m_whereClause.
  std::vector<int32_t> m_whereFields;
  std::vector<ExpressionColumn> m_expressionColumns;

  // Whether shapes are projected into m_ipOutputSpatialReference before they are handed out.
  bool m_projectGeometries = false;
  int32_t m_projectionOption = kDefaultProjectionOption;
  InterfacePtr<ISpatialReference> m_ipOutputSpatialReference;

  SpatialPredicate m_spatialPredicate;

  std::unique_ptr<FormatSpecificContext> m_formatContext;

 private:
  int32_t m_objectId;
};

}  // namespace tabrinx
