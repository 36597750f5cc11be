/*
 * Tests the objects that describe a table's columns (fields, geometry and raster definitions,
 * field sets) and the row values built from them. A field set holds fields by position with a map
 * beside them; FieldValues takes its slots and defaults from such a set, and ByteBuffer is tested
 * on its own. Returned codes and state are both checked, since a call may succeed without effect,
 * or fail and still change something. TakeRecordedError empties the recorded error, so calling it
 * before a step keeps older errors out of the check.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "schema/byte_buffer.h"
#include "schema/field_values.h"
#include "system/geometry/geometry.h"
#include "system/objects/memory_blob_stream.h"
#include "system/references/unknown_coordinate_system.h"
#include "tests/schema/fixtures.h"

namespace tabrinx {
namespace {

using testing::ElementsAre;

// Has no behaviour of its own, so two of them can be told apart by identity alone.
struct Domain final : Implements<IDomain> {};

std::vector<int32_t> MapOf(const FieldSet& fields) {
  return {fields.FieldMap().begin(), fields.FieldMap().end()};
}

TEST(FieldTest, NamesFallBackOnTheName) {
  const auto field = MakeObject<Field>();
  const auto names = [&] {
    return std::vector{TextOf(field.Get(), &Field::get_AliasName),
                       TextOf(field.Get(), &Field::get_ModelName),
                       TextOf(field.Get(), &Field::get_InternalName)};
  };
  field->put_ModelName(u"model");
  EXPECT_EQ(field->IsDirty(), S_FALSE);
  field->put_AliasName(u"alias");
  field->put_InternalName(u"internal");
  EXPECT_THAT(names(), ElementsAre("alias", "model", "internal"));
  EXPECT_EQ(field->IsDirty(), S_OK);

  field->put_Name(u"name");
  // An empty text unsets a name, so the getter falls back on the field's name. The internal name
  // isn't emptied here, yet after put_Name it no longer reads "internal" either.
  field->put_AliasName(u"");
  field->put_ModelName(u"");
  EXPECT_THAT(names(), ElementsAre("name", "name", "name"));
  EXPECT_EQ(field->put_Name(nullptr), E_INVALIDARG);
}

TEST(FieldTest, TypesBringTheirRules) {
  const struct {
    qarvFieldType type;
    int32_t length, scale;
    bool identifier;
  } cases[] = {{qarvFieldTypeString, 20, 0, false},
               {qarvFieldTypeDouble, 20, 3, false},
               {qarvFieldTypeGUID, 38, 0, false},
               {qarvFieldTypeOID, 4, 0, true},
               {qarvFieldTypeGlobalID, 38, 0, true}};
  for (const auto& [type, length, scale, identifier] : cases) {
    SCOPED_TRACE(type);
    // Starts with length 20 and scale 3 to show what a change of type keeps: a string keeps the
    // length, a double both, while GUID types force 38, the length of a GUID in braces, and an
    // object id 4.
    const auto field = MakeField(u"f", qarvFieldTypeSingle, 20);
    field->put_Scale(3);
    EXPECT_EQ(field->put_Type(type), S_OK);
    EXPECT_EQ(field->Length(), length);
    EXPECT_EQ(field->Scale(), scale);
    EXPECT_EQ(field->IsRequired(), identifier);
    EXPECT_EQ(field->IsNullable(), !identifier);
    EXPECT_EQ(field->IsEditable(), !identifier);
    // 1 is not VARIANT_TRUE, which is -1, so where the call succeeds it turns nullability off.
    EXPECT_EQ(field->put_IsNullable(1), identifier ? kErrFieldNotNullable : S_OK);
    EXPECT_FALSE(field->IsNullable());
  }
}

// A new field is nullable by default, but only a declared nullability stands in the way of an
// identifier type. The clone has to carry that declaration, not just the resulting flag.
TEST(FieldTest, ADeclaredNullableFieldBecomesNoIdentifierNorDoesItsClone) {
  const auto field = MakeObject<Field>();
  field->put_IsNullable(VARIANT_TRUE);
  const auto clone = CloneObject(field.Get());
  TakeRecordedError();
  EXPECT_EQ(clone->put_Type(qarvFieldTypeOID), kErrFieldNotNullable);
  EXPECT_EQ(TakeRecordedError(), kErrFieldNotNullable);
  // The error doesn't undo the change: the type is set and the field stays nullable.
  EXPECT_EQ(clone->Type(), qarvFieldTypeOID);
  EXPECT_TRUE(clone->IsNullable());
  EXPECT_EQ(CloneObject(MakeObject<Field>().Get())->put_Type(qarvFieldTypeOID), S_OK);
}

TEST(FieldTest, RefusesWhatItsStateForbids) {
  const auto field = ShapeField(GeometryType::kPoint);
  EXPECT_EQ(field->put_DomainFixed(VARIANT_FALSE), E_FAIL);
  EXPECT_EQ(field->putref_RasterDef(MakeObject<RasterDef>()), E_FAIL);

  field->put_Type(qarvFieldTypeString);
  InterfacePtr<IGeometryDef> definition;
  EXPECT_EQ(field->get_GeometryDef(&definition), S_OK);
  EXPECT_FALSE(definition);
  EXPECT_EQ(field->putref_GeometryDef(MakeObject<GeometryDef>()), E_FAIL);

  field->put_Editable(VARIANT_FALSE);
  // Editing can be switched off but not on again: the call reports S_FALSE and changes nothing.
  // put_EditableUnchecked skips that rule.
  EXPECT_EQ(field->put_Editable(VARIANT_TRUE), S_FALSE);
  EXPECT_FALSE(field->IsEditable());
  field->put_EditableUnchecked(VARIANT_TRUE);
  EXPECT_TRUE(field->IsEditable());
}

TEST(FieldTest, ChecksValues) {
  // Integers must fit their type, so 32768 fails as a small integer and passes as an integer. A
  // text is measured against the length, where 5 admits five characters and -1 refuses even one,
  // and no text is converted to a number.
  const struct {
    qarvFieldType type;
    int32_t length;
    Variant value;
    bool valid;
  } cases[] = {{qarvFieldTypeSmallInteger, 0, Variant(32767), true},
               {qarvFieldTypeSmallInteger, 0, Variant(32768), false},
               {qarvFieldTypeSmallInteger, 0, Variant(-32769), false},
               {qarvFieldTypeInteger, 0, Variant(32768), true},
               {qarvFieldTypeString, 5, Variant(u"12345"), true},
               {qarvFieldTypeString, 5, Variant(u"123456"), false},
               {qarvFieldTypeString, -1, Variant(u"1"), false},
               {qarvFieldTypeInteger, 0, Variant(u"1"), false}};
  for (const auto& [type, length, value, valid] : cases) {
    VARIANT_BOOL answer = 1;
    EXPECT_EQ(MakeField(u"f", type, length)->CheckValue(value, &answer), valid ? S_OK : S_FALSE);
    EXPECT_EQ(answer, ToVariantBool(valid));
  }
}

TEST(FieldTest, ACloneOwnsItsDefinitionAndSharesTheDomain) {
  const auto field = ShapeField(GeometryType::kPolygon);
  const auto domain = MakeObject<Domain>();
  field->putref_Domain(domain);
  field->put_AliasName(u"Outline");
  field->put_DefaultValue(Variant(u"text"));
  field->put_Required(VARIANT_TRUE);
  field->put_Editable(VARIANT_FALSE);
  field->put_DomainFixed(VARIANT_TRUE);

  const auto clone = CloneObject(field.Get());
  EXPECT_TRUE(AreEqual(field, clone));
  VARIANT_BOOL identical;
  EXPECT_EQ(field->IsIdentical(clone, &identical), S_FALSE);
  EXPECT_EQ(field->IsIdentical(field, &identical), S_OK);
  EXPECT_TRUE(clone->IsRequired() && !clone->IsEditable() && clone->IsDomainFixed());
  EXPECT_NE(clone->GetGeometryDef(), field->GetGeometryDef());
  InterfacePtr<IDomain> held;
  EXPECT_EQ(clone->get_Domain(&held), S_OK);
  EXPECT_EQ(held.Get(), domain.Get());
}

TEST(FieldTest, AssignKeepsWhatTheSourceLacks) {
  const auto field = MakeField(u"kept", qarvFieldTypeString, 9);
  // Holds an old value to show that a field without a default answers S_FALSE and still overwrites
  // the output with null.
  Variant value(u"stale");
  EXPECT_EQ(field->get_DefaultValue(&value), S_FALSE);
  EXPECT_TRUE(value.IsNull());

  field->put_DefaultValue(Variant(7));
  field->put_InternalName(u"internal");
  EXPECT_EQ(field->CopyTo(field), S_OK);
  EXPECT_TRUE(field->InternalName() == u"internal");

  // The source has no name and no default, so "kept" and 7 stay, but its type, the initial
  // Integer, replaces String.
  EXPECT_EQ(field->Assign(MakeObject<Field>()), S_OK);
  EXPECT_TRUE(field->Name() == u"kept");
  EXPECT_EQ(field->Type(), qarvFieldTypeInteger);
  EXPECT_EQ(field->get_DefaultValue(&value), S_OK);
  EXPECT_TRUE(value == Variant(7));

  EXPECT_EQ(field->Assign(MakeObject<GeometryDef>()), E_FAIL);
  EXPECT_EQ(field->Assign(nullptr), E_POINTER);
}

// Stored names count, not what the getters answer: setting the alias to the field's own name makes
// a difference, although the getter would fall back on that name anyway. Likewise a null default
// equals having none, while a default of 0 doesn't.
TEST(FieldTest, EqualityLooksAtTheColumnAndNotAtItsRules) {
  const struct {
    const char* change;
    std::function<void(Field&)> apply;
    bool equal;
  } cases[] = {
      {"case", [](Field& f) { f.put_Name(u"SHAPE"); }, true},
      {"required", [](Field& f) { f.put_Required(VARIANT_TRUE); }, true},
      {"editable", [](Field& f) { f.put_Editable(VARIANT_FALSE); }, true},
      {"domain", [](Field& f) { f.putref_Domain(MakeObject<Domain>()); }, true},
      {"null default", [](Field& f) { f.put_DefaultValue(Variant::Null()); }, true},
      {"name", [](Field& f) { f.put_Name(u"Other"); }, false},
      {"alias", [](Field& f) { f.put_AliasName(u"Shape"); }, false},
      {"model", [](Field& f) { f.put_ModelName(u"Shape"); }, false},
      {"internal", [](Field& f) { f.put_InternalName(u"x"); }, false},
      {"default", [](Field& f) { f.put_DefaultValue(Variant(0)); }, false},
      {"length", [](Field& f) { f.put_Length(1); }, false},
      {"precision", [](Field& f) { f.put_Precision(1); }, false},
      {"scale", [](Field& f) { f.put_Scale(1); }, false},
      {"nullable", [](Field& f) { f.put_IsNullable(VARIANT_FALSE); }, false},
      {"no definition", [](Field& f) { f.putref_GeometryDef(nullptr); }, false},
      {"z", [](Field& f) { f.GetGeometryDef()->put_HasZ(VARIANT_TRUE); }, false},
      {"m", [](Field& f) { f.GetGeometryDef()->put_HasM(VARIANT_TRUE); }, false},
      {"grids", [](Field& f) { f.GetGeometryDef()->put_GridCount(1); }, false},
      {"spatial reference",
       [](Field& f) {
         f.GetGeometryDef()->putref_SpatialReference(MakeObject<UnknownCoordinateSystem>());
       },
       false},
  };
  for (const auto& [change, apply, equal] : cases) {
    const auto field = ShapeField(GeometryType::kPoint), changed = ShapeField(GeometryType::kPoint);
    apply(*changed);
    EXPECT_EQ(AreEqual(field, changed), equal) << change;
    EXPECT_EQ(AreEqual(changed, field), equal) << change;
    EXPECT_TRUE(AreEqual(changed, CloneObject(changed.Get()))) << change;
  }
}

TEST(FieldTest, ComparesDefaultsThatAreObjectsAndRefusesArrays) {
  const auto compare = [](const Variant& a, const Variant& b) {
    const auto first = MakeObject<Field>(), second = MakeObject<Field>();
    first->put_DefaultValue(a);
    second->put_DefaultValue(b);
    VARIANT_BOOL equal;
    return first->IsEqualTo(second, &equal);
  };
  // Makes a new empty FieldSet on each call, so equality here comes from content, not from
  // identity.
  const auto comparable = [] { return Variant(MakeObject<FieldSet>()->GetOuterUnknown()); };
  // Can't be compared by content, so it equals itself but not another Domain.
  const Variant opaque(MakeObject<Domain>()->GetOuterUnknown());
  EXPECT_EQ(compare(comparable(), comparable()), S_OK);
  EXPECT_EQ(compare(comparable(), opaque), S_FALSE);
  EXPECT_EQ(compare(opaque, opaque), S_OK);
  EXPECT_EQ(compare(opaque, Variant(MakeObject<Domain>()->GetOuterUnknown())), S_FALSE);
  Variant bytes;
  bytes.SetBytes({});
  EXPECT_EQ(compare(bytes, bytes), E_INVALIDARG);
}

TEST(GeometryDefTest, GuardsGridsAndReportsAMissingSpatialReference) {
  const auto definition = MakeObject<GeometryDef>();
  definition->put_GridCount(3);
  EXPECT_EQ(definition->put_GridSize(2, 10), S_OK);
  EXPECT_EQ(definition->put_GridSize(3, 10), E_INVALIDARG);
  EXPECT_EQ(definition->get_GridSize(-1, nullptr), E_INVALIDARG);
  // Setting the count again, even to the same 3, resets the sizes: the 10 stored at index 2
  // becomes 0.
  definition->put_GridCount(3);
  EXPECT_EQ(definition->GridSizes()[2], 0);
  // Negative input isn't refused but taken as 0, for the count as for the average number of
  // points.
  definition->put_GridCount(-1);
  EXPECT_TRUE(definition->GridSizes().empty());
  definition->put_AvgNumPoints(-5);
  EXPECT_EQ(definition->AvgNumPoints(), 0);

  TakeRecordedError();
  InterfacePtr<ISpatialReference> reference;
  EXPECT_EQ(definition->get_SpatialReference(&reference), kErrNoSpatialReference);
  EXPECT_EQ(TakeRecordedError(), kErrNoSpatialReference);
}

TEST(GeometryDefTest, CopiesShareTheSpatialReferenceAndKeepWhatTheSourceLacks) {
  const auto definition = MakeObject<GeometryDef>();
  definition->put_ImplFlag(VARIANT_FALSE);
  EXPECT_EQ(definition->IsDirty(), S_FALSE);
  definition->put_AvgNumPoints(12);
  definition->put_GridCount(1);
  definition->put_GridSize(0, 250);
  definition->putref_SpatialReference(MakeObject<UnknownCoordinateSystem>());
  EXPECT_EQ(definition->Assign(definition), S_OK);

  const auto clone = CloneObject(definition.Get());
  EXPECT_TRUE(AreEqual(definition, clone));
  EXPECT_EQ(clone->GetSpatialReference(), definition->GetSpatialReference());

  // A new definition lacks an average and grids, so 12 and 250 stay; its missing spatial
  // reference, though, is taken over and clears the one here.
  EXPECT_EQ(clone->Assign(MakeObject<GeometryDef>()), S_OK);
  EXPECT_EQ(clone->AvgNumPoints(), 12);
  EXPECT_EQ(clone->GridSizes()[0], 250);
  EXPECT_EQ(clone->GetSpatialReference(), nullptr);
  VARIANT_BOOL flag = VARIANT_TRUE;
  clone->get_ImplFlag(&flag);
  EXPECT_EQ(flag, VARIANT_FALSE);
}

TEST(RasterDefTest, IsManagedUnlessByReferenceOrByFunction) {
  const auto definition = MakeObject<RasterDef>();
  EXPECT_TRUE(definition->IsManaged());
  // 1 isn't VARIANT_TRUE and so counts as false, which makes the raster unmanaged.
  definition->put_IsManaged(1);
  EXPECT_FALSE(CloneObject(definition.Get())->IsManaged());
  definition->put_IsByFunction(VARIANT_TRUE);
  definition->put_IsManaged(VARIANT_TRUE);
  // By function wins over the managed flag, which is still kept: once by function is off again,
  // the definition is managed without a further call.
  EXPECT_FALSE(definition->IsManaged());
  EXPECT_TRUE(CloneObject(definition.Get())->IsByFunction());
  EXPECT_TRUE(AreEqual(definition, MakeObject<RasterDef>()));
  definition->put_IsByFunction(1);
  EXPECT_TRUE(definition->IsManaged());
}

TEST(RasterDefTest, IsCopiedAndComparedWithItsField) {
  const auto field = MakeField(u"Photo", qarvFieldTypeRaster);
  field->putref_RasterDef(MakeObject<RasterDef>());
  const auto clone = CloneObject(field.Get());
  RasterDef* copy = clone->GetRasterDef();
  ASSERT_NE(copy->GetSpatialReference(), nullptr);
  EXPECT_EQ(copy->GetSpatialReference(), field->GetRasterDef()->GetSpatialReference());
  EXPECT_EQ(TextOf(copy, &RasterDef::get_Description), "Raster Column");
  EXPECT_TRUE(AreEqual(field, clone));
  // Differs in the case of one letter, which counts here, unlike in the names of fields.
  copy->put_Description(u"Raster column");
  EXPECT_FALSE(AreEqual(field, clone));

  EXPECT_TRUE(InterfacePtr<ISupportErrorInfo>(copy));
  EXPECT_FALSE(InterfacePtr<ISupportErrorInfo>(field));
}

TEST(FieldSetTest, FindsTheFirstNameWithoutCase) {
  const auto fields = FieldsOf(
      {MakeField(u"Größe", qarvFieldTypeDouble), MakeField(u"GRÖßE", qarvFieldTypeDouble)});
  fields->At(0)->put_AliasName(u"Size");
  int32_t position = 9;
  EXPECT_EQ(fields->Find(u"gRÖße"), 0);
  // An alias isn't a name, and a search that finds nothing still succeeds, with kNoPosition as its
  // answer.
  EXPECT_EQ(fields->FindField(u"Size", &position), S_OK);
  EXPECT_EQ(position, kNoPosition);
  // The first field's alias is now "Size", so the second matches, whose alias falls back on its
  // name.
  fields->FindFieldByAliasName(u"größe", &position);
  EXPECT_EQ(position, 1);
  EXPECT_EQ(fields->FindField(nullptr, &position), E_POINTER);
}

TEST(FieldSetTest, FindsQualifiedNamesThroughAParser) {
  // Keeps what follows the last dot as the column and gives null when nothing does; a '?' stands
  // for a parser that fails.
  struct AfterLastDot final : Implements<INameParser> {
    HRESULT SplitName(const char16_t* name, BSTR*, BSTR*, BSTR*, BSTR* column) override {
      if (*name == u'?') return E_UNEXPECTED;
      // Without a dot rfind gives npos, and npos + 1 wraps to 0, so the whole name is taken.
      const char16_t* last = name + (TextView(name).rfind(u'.') + 1);
      *column = *last != 0 ? SysAllocString(last) : nullptr;
      return S_OK;
    }
  };
  const auto fields = FieldsOf({MakeField(u"roads.", qarvFieldTypeInteger),
                                MakeField(u"roads.lanes", qarvFieldTypeInteger)});
  const auto parser = MakeObject<AfterLastDot>();
  int32_t position = 9;
  // The names in the set are split too: "LANES" from the request meets "lanes" from "roads.lanes".
  EXPECT_EQ(fields->FindQualifiedField(parser, u"db.r.LANES", &position), S_OK);
  EXPECT_EQ(position, 1);
  // No column comes out of this name, so it matches nothing, not even the first field, which is
  // spelled the same.
  EXPECT_EQ(fields->FindQualifiedField(parser, u"roads.", &position), S_OK);
  EXPECT_EQ(position, kNoPosition);
  EXPECT_EQ(fields->FindQualifiedField(parser, u"?", &position), E_UNEXPECTED);
}

TEST(FieldSetTest, HoldsOneOidField) {
  const auto fields =
      FieldsOf({MakeField(u"id", qarvFieldTypeOID), MakeField(u"n", qarvFieldTypeInteger)});
  const auto second = MakeField(u"id2", qarvFieldTypeOID);
  TakeRecordedError();
  EXPECT_EQ(fields->AddField(second), kErrMultipleOidFields);
  EXPECT_EQ(TakeRecordedError(), kErrMultipleOidFields);
  // Refused at position 1 because the id at 0 would stay; at 0 the new one replaces it.
  EXPECT_EQ(fields->putref_Field(1, second), kErrMultipleOidFields);
  EXPECT_EQ(fields->Count(), 2);
  EXPECT_EQ(fields->putref_Field(0, second), S_OK);
}

TEST(FieldSetTest, KeepsMapAndTypesInStepWithThePositions) {
  const auto fields = MakeObject<FieldSet>();
  const auto types = [&] {
    int32_t* array = nullptr;
    fields->get_FieldTypes(&array);
    return std::vector(array, array + fields->Count());
  };
  const auto text = MakeField(u"t", qarvFieldTypeString);
  EXPECT_EQ(fields->put_FieldCount(-1), E_INVALIDARG);
  // Makes three empty positions. They have type VT_EMPTY and map entry -1, and putref_Field fills
  // in the type but not the map.
  fields->put_FieldCount(3);
  fields->putref_Field(1, text);
  EXPECT_EQ(fields->putref_Field(3, text), E_INVALIDARG);
  EXPECT_THAT(MapOf(*fields), ElementsAre(-1, -1, -1));
  EXPECT_THAT(types(), ElementsAre(VT_EMPTY, VT_BSTR, VT_EMPTY));
  InterfacePtr<IField> field;
  // An empty position within the count gives E_FAIL, one outside it E_INVALIDARG.
  EXPECT_EQ(fields->get_Field(0, &field), E_FAIL);
  EXPECT_EQ(fields->get_Field(3, &field), E_INVALIDARG);

  // Adding behind the last position numbers the whole map anew, so the -1 entries become 0 to 2.
  fields->AddField(MakeField(u"d", qarvFieldTypeDate));
  EXPECT_THAT(MapOf(*fields), ElementsAre(0, 1, 2, 3));
  // Deletion goes by identity, so an equal clone isn't found.
  EXPECT_EQ(fields->DeleteField(CloneObject(text.Get())), E_FAIL);
  EXPECT_EQ(fields->DeleteField(text), S_OK);
  EXPECT_THAT(types(), ElementsAre(VT_EMPTY, VT_EMPTY, VT_DATE));

  fields->DeleteAllFields();
  int32_t* map = nullptr;
  EXPECT_EQ(fields->get_FieldMap(&map), S_OK);
  EXPECT_EQ(map, nullptr);
}

TEST(FieldSetTest, CopiesAreDeepAndCarryTheMap) {
  const auto a = MakeField(u"a", qarvFieldTypeInteger), b = MakeField(u"b", qarvFieldTypeInteger);
  const auto fields = FieldsOf({a, b});
  EXPECT_FALSE(AreEqual(fields, FieldsOf({b, a})));
  fields->FieldMap()[0] = 5;
  EXPECT_FALSE(AreEqual(fields, FieldsOf({a, b})));
  EXPECT_EQ(fields->Assign(fields), S_OK);

  const auto clone = CloneObject(fields.Get());
  EXPECT_THAT(MapOf(*clone), ElementsAre(5, 1));
  EXPECT_TRUE(AreEqual(fields, clone));
  // If the clone shared its fields, this would change the original too and the two would stay
  // equal.
  clone->At(1)->put_Length(3);
  EXPECT_FALSE(AreEqual(fields, clone));
}

// Returns a view into the stream, whose temporary pointer is released at the end; the value must
// hold a MemoryBlobStream and outlive the result.
std::span<const uint8_t> BlobOf(const Variant& value) {
  return InterfacePtr<MemoryBlobStream>(value.punkVal)->Bytes();
}

TEST(FieldValuesTest, ANewRowHoldsNullOrTheZeroOfEachType) {
  const Variant nullGuid(u"{00000000-0000-0000-0000-000000000000}");
  Variant smallZero, singleZero;
  smallZero.SetShort(0);
  singleZero.SetFloat(0);
  const std::pair<qarvFieldType, Variant> zeros[] = {
      {qarvFieldTypeSmallInteger, smallZero}, {qarvFieldTypeInteger, Variant(0)},
      {qarvFieldTypeSingle, singleZero},      {qarvFieldTypeDouble, Variant(0.0)},
      {qarvFieldTypeString, Variant(u"")},    {qarvFieldTypeDate, Variant(0.0, VT_DATE)},
      {qarvFieldTypeOID, Variant(0)},         {qarvFieldTypeRaster, Variant()},
      {qarvFieldTypeGUID, nullGuid},          {qarvFieldTypeGlobalID, nullGuid},
      {qarvFieldTypeXML, Variant()}};
  for (const auto& [type, zero] : zeros) {
    const auto fields = FieldsOf({MakeField(u"f", type)});
    FieldValues values(fields, true);
    // A nullable field starts as null; the identifier types aren't nullable and so start with
    // their zero.
    EXPECT_EQ(values[0].value.IsNull(), fields->At(0)->IsNullable()) << type;
    values[0].value.SetText(u"of the last row");
    fields->At(0)->put_IsNullable(VARIANT_FALSE);
    EXPECT_EQ(values.SetDefaultValues(fields), S_OK);
    EXPECT_TRUE(values[0].value == zero) << type;
    EXPECT_FALSE(values[0].changed);
  }
}

TEST(FieldValuesTest, ANewRowHoldsConvertedDefaultsAndAnEmptyGeometry) {
  const auto fields =
      FieldsOf({MakeField(u"n", qarvFieldTypeDouble), MakeField(u"bad", qarvFieldTypeInteger),
                ShapeField(GeometryType::kPolyline)});
  fields->At(0)->put_DefaultValue(Variant(u"2.5"));
  // Can't be converted to an integer, and so stays the text it is.
  fields->At(1)->put_DefaultValue(Variant(u"many"));
  FieldValues values(fields, true);
  EXPECT_TRUE(values[0].value == Variant(2.5));
  EXPECT_TRUE(values[1].value == Variant(u"many"));
  ASSERT_EQ(values[2].value.vt, VT_UNKNOWN);
  GeometryType type = GeometryType::kNull;
  InterfacePtr<IGeometry>(values[2].value.punkVal)->GetGeometryType(&type);
  EXPECT_EQ(type, GeometryType::kPolyline);

  values.Clear();
  EXPECT_EQ(values[2].value.vt, VT_EMPTY);
  // Without a definition the kind of empty geometry is unknown, so the defaults can't be set.
  fields->At(2)->putref_GeometryDef(nullptr);
  EXPECT_EQ(values.SetDefaultValues(fields), E_FAIL);
}

TEST(FieldValuesTest, EveryRowGetsABlobOfItsOwn) {
  const auto fields = FieldsOf({MakeField(u"b", qarvFieldTypeBlob)});
  fields->At(0)->put_IsNullable(VARIANT_FALSE);
  EXPECT_TRUE(BlobOf(FieldValues(fields, true)[0].value).empty());

  Variant bytes;
  bytes.SetBytes(std::vector<uint8_t>{1, 2, 3});
  fields->At(0)->put_DefaultValue(bytes);
  const FieldValues first(fields, true);
  ASSERT_EQ(first[0].value.vt, VT_UNKNOWN);
  // The default is now a stream object itself. The second row must get a copy with equal bytes, or
  // writing to one row's blob would change the other's.
  fields->At(0)->put_DefaultValue(first[0].value);
  const FieldValues second(fields, true);
  EXPECT_NE(second[0].value.punkVal, first[0].value.punkVal);
  EXPECT_TRUE(std::ranges::equal(BlobOf(second[0].value), bytes.Bytes()));
}

TEST(FieldValuesTest, RefusesTheFieldsOfAnotherLayout) {
  const auto fields = FieldsOf({MakeField(u"a", qarvFieldTypeInteger)});
  FieldValues values(fields, false);
  fields->AddField(MakeField(u"b", qarvFieldTypeInteger));
  EXPECT_EQ(values.SetDefaultValues(fields), E_INVALIDARG);
}

TEST(FieldValuesTest, RefillingASlotReusesItsText) {
  FieldValues values(3);
  EXPECT_TRUE(std::ranges::equal(values.Map(), std::vector{0, 1, 2}));
  // The longest text comes first, so its block is large enough for those that follow and none
  // needs a new one.
  values.Change(1).SetText(u"the longest text of the column");
  const BSTR block = values[1].value.bstrVal;
  for (const char16_t* text : {u"short", u"", u"a longer text again"}) {
    values.Change(1).SetText(text);
    EXPECT_EQ(static_cast<void*>(values[1].value.bstrVal), block);
  }
}

TEST(ByteBufferTest, GrowsInStepsAndTakesOverBorrowedBytes) {
  uint8_t borrowed[] = {1, 2, 3};
  ByteBuffer buffer(borrowed);
  buffer.SetLength(3);
  // Growth beyond the borrowed 3 bytes goes in steps of 1024: 4 gives 1024 and 1025 gives 2048. A
  // smaller request, such as 1, doesn't shrink the buffer, and the 3 bytes survive each move.
  for (const auto& [size, capacity] :
       {std::pair(3u, 3u), {4, 1024}, {1024, 1024}, {1025, 2048}, {1, 2048}}) {
    ASSERT_TRUE(buffer.Reserve(size, true));
    EXPECT_EQ(buffer.Capacity(), capacity);
    EXPECT_TRUE(std::ranges::equal(buffer.Bytes(), borrowed));
  }
  // With true a failed request leaves the contents as they were; with false the old bytes are
  // given up, so failure leaves an empty buffer.
  EXPECT_FALSE(buffer.Reserve(SIZE_MAX, true));
  EXPECT_EQ(*buffer.At(2), 3);
  EXPECT_FALSE(buffer.Reserve(SIZE_MAX, false));
  EXPECT_EQ(buffer.Capacity() + buffer.Length(), 0u);
}

}  // namespace
}  // namespace tabrinx
