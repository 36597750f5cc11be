// Tables whose shapes lie on a map: their spatial reference, and the extent of their spatial index.

#include "schema/fid_set.h"
#include "system/references/builtin_coordinate_systems.h"
#include "tests/storage/table_test.h"

namespace tabrinx {
namespace {

using ::testing::ElementsAre;

std::u16string TextOf(int32_t code) {
  const BuiltinCoordinateSystemRecord* row = nullptr;
  BuiltinSystemKind kind;
  return FindBuiltinSpatialReferenceByWkid(code, &row, &kind) ? FromUtf8(std::string(row->wkt))
                                                              : u"";
}

class ProjectedIndexTest : public TableTest {
 protected:
  // The table reopened, with cells of a kilometre and a point at each place.
  Datafile& CreatePoints(ISpatialReference* reference, const std::vector<WKSPoint>& places) {
    const InterfacePtr<Field> field = MakeShapeField(GeometryType::kPoint);
    field->GetGeometryDef()->SetGridSizes(std::vector{1000.0});
    field->GetGeometryDef()->putref_SpatialReference(reference);
    Datafile& table = Create({field});
    for (const WKSPoint& place : places) {
      EXPECT_EQ(InsertValues(table, {PointValue(place.x, place.y)}), S_OK);
    }
    return Reopen(OpenMode::kReadOnly);
  }

  // The rows within a metre of a place, for which the index must offer `candidates` rows.
  static ObjectIds RowsAt(Datafile& table, WKSPoint place, int candidates) {
    TestQuery query(table);
    query.Within(WKSEnvelope(place, 2, 2), true);
    EXPECT_EQ(query.HasCandidates() ? FIDSet::From(query.context.m_indexResultSet)->Count() : 0,
              candidates);
    return query.Ids();
  }
};

TEST_F(ProjectedIndexTest, ProjectedAndCompoundTablesAreSearchedAfterReopening) {
  const std::u16string heights =
      uR"(,VERTCS["Harbour",VDATUM["Sea"],PARAMETER["Vertical_Shift",2.5],)"
      uR"(PARAMETER["Direction",1.0],UNIT["Foot",0.3048]])";
  // The last two lie east of the map, and share the cell at its edge.
  const std::vector<WKSPoint> places = {
      {500000.25, 5e6}, {-3e5, -4e6}, {500100, 5e6}, {7e6, 0}, {9e6, 0}};
  for (const std::u16string& text : {TextOf(32633), TextOf(32633) + heights}) {
    InterfacePtr<ISpatialReference> reference;
    ASSERT_EQ(CreateSpatialReference(text, &reference), S_OK);
    Datafile& table = CreatePoints(reference, places);

    const InterfacePtr<ISpatialReference> stored = table.GetSchema().spatialReference;
    EXPECT_EQ(InterfacePtr<IClone>(stored)->IsEqual(InterfacePtr<IClone>(reference), nullptr),
              S_OK);
    EXPECT_EQ(InterfacePtr<ISpatialReference2>(stored)->IsXYPrecisionEqual(reference, nullptr),
              S_OK);
    EXPECT_THAT(RowsAt(table, places[0], 2), ElementsAre(1));
    EXPECT_THAT(RowsAt(table, places[1], 1), ElementsAre(2));
    EXPECT_THAT(RowsAt(table, places[4], 2), ElementsAre(5));
    m_catalog.ReleaseDatafile(kName);
    for (const std::string& name : FileNames()) {
      if (name.starts_with("t.")) std::filesystem::remove(m_folder.Narrow(name));
    }
  }
}

TEST_F(ProjectedIndexTest, TableOnAMapWithoutAnExtentOpensWithItsOwnGrid) {
  std::u16string text = TextOf(3857);
  text.replace(text.find(u"Parallel_1\",0"), 13, u"Parallel_1\",90");
  InterfacePtr<ISpatialReference> reference;
  ASSERT_EQ(CreateSpatialReference(text, &reference), S_OK);
  ASSERT_EQ(reference->SetXYOriginAndScale(-1e5, -1e5, 1000), S_OK);
  Datafile& table = CreatePoints(reference, {{-5e4, 7}, {5e4, 7}});
  EXPECT_THAT(RowsAt(table, {-5e4, 7}, 1), ElementsAre(1));
}

}  // namespace
}  // namespace tabrinx
