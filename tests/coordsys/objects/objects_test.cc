// The objects themselves: constructors, equality, identity, changes of unit and the lists.

#include <gtest/gtest.h>

#include <cmath>

#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/class_table.h"
#include "coordsys/runtime/names.h"
#include "coordsys/transformations/method_lists.h"
#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx {
namespace {

// Checks the object layer through its C interface, mostly by reading sample texts, calling one
// function and comparing the object's text, code or values. The cases run from calls on objects of
// another kind, through constructors, equality, units and the built-in lists, to edits of
// projected and vertical systems. Two rules recur: a refused call leaves its arguments as they
// were, and an edit that changes a definition drops its authority. The tests share no mutable
// state, so their order does not matter.
constexpr double kFoot = 0.3048;

// The result is turned into a string before the local buffer goes out of scope, so callers hold no
// pointer into it.
std::u16string DisplayName(const kx_object* object, int style) {
  char16_t buffer[KX_COMPOSED_MAX];
  return kx_object_display_name_composed(object, style, buffer);
}

TEST(Family, AnswersNeutrallyForAnotherKind) {
  const auto datum = Read(kDatumWkt);
  // The kind is the right one here, so only the zero magic can tell the calls that this is not a
  // live spheroid.
  const kx_header deleted = {.magic = 0, .kind = KX_TYPE_SPHEROID};
  for (const kx_object* other : {static_cast<const kx_object*>(datum.get()), &deleted,
                                 static_cast<const kx_object*>(nullptr)}) {
    // The buffer starts non-empty, so an empty string afterwards proves that the call wrote to it
    // rather than left it alone.
    char buffer[KX_BUFFER_MAX] = "x";
    EXPECT_STREQ(kx_spheroid_name(other, buffer), "");
    buffer[0] = 'x';
    EXPECT_EQ(kx_spheroid_to_string_ext(other, nullptr, 0, -1, buffer), -1);
    EXPECT_STREQ(buffer, "");
    EXPECT_EQ(kx_spheroid_clone(other), nullptr);
    EXPECT_EQ(kx_spheroid_code(other), -1);
    // The neutral answers differ by function: -1 for a code, but 1.0 for an axis.
    EXPECT_EQ(kx_spheroid_minor_axis(other), 1.0);
    // An object of the wrong kind is not equal even to itself.
    EXPECT_FALSE(kx_spheroid_eq(other, other));
    EXPECT_EQ(kx_geogcs_datum(other), nullptr);
  }
  // Deleting through the wrong family must do nothing. If it released the datum, the owner would
  // release it a second time at the end of the test.
  kx_spheroid_del(datum.get());
  EXPECT_TRUE(kx_hvdatum_is_valid(datum.get()));
}

TEST(Family, MakesTheAuthorityOnRequestAndKeepsIt) {
  const OwnedObject unit(kx_angunit_new("Degree", kRadiansPerDegree));
  EXPECT_EQ(kx_angunit_authority(unit.get()), nullptr);
  // The authority takes the second code, 9122, when it is given. With 0 there, as in the next
  // call, it falls back to the first.
  kx_angunit_set_codes(unit.get(), 9102, 9122, 0, "EPSG", nullptr);
  EXPECT_EQ(Written(kx_angunit_authority(unit.get()), kEverything),
            R"(AUTHORITY["EPSG",9122,"8.4.0"])");

  // New codes do not touch an authority that has already been made, so 9122 is still reported
  // below. The setter is also handed the very authority the unit holds, and must not lose it on
  // the way. Setting null discards it, and the next request makes one from the current codes,
  // giving 1.
  kx_angunit_set_codes(unit.get(), 1, 0, 0, "Other", "");
  kx_angunit_set_authority(unit.get(), kx_angunit_authority(unit.get()));
  EXPECT_EQ(kx_authority_code(kx_angunit_authority(unit.get())), 9122);
  kx_angunit_set_authority(unit.get(), nullptr);
  EXPECT_EQ(kx_authority_code(kx_object_authority(unit.get())), 1);
}

TEST(Family, DisplayNameFallsBackToTheName) {
  const auto datum = Read(kDatumWkt);
  EXPECT_EQ(DisplayName(datum.get(), KX_COMPOSE_DISPLAY), u"D_WGS_1984");
  EXPECT_TRUE(kx_datum_set_display_name(datum.get(), u"Wörld"));
  EXPECT_EQ(DisplayName(datum.get(), KX_COMPOSE_DISPLAY_NAME), u"Wörld (D_WGS_1984)");
  // An empty display name removes it: the getter then gives null, not an empty string.
  EXPECT_TRUE(kx_datum_set_display_name(datum.get(), u""));
  EXPECT_EQ(kx_datum_dispname(datum.get()), nullptr);
  EXPECT_EQ(DisplayName(Read(R"(AUTHORITY["EPSG",1])").get(), KX_COMPOSE_NAME), u"");
}

TEST(ClassTable, FindsARowByItsExactKind) {
  int rows = 0;
  // Walks through the single-bit kinds. The loop ends when the bit is shifted out of the unsigned
  // value and leaves 0.
  for (uint32_t kind = 1; kind != 0; kind <<= 1) {
    const kx_class_entry* row = kx_class_lookup(kind);
    if (!row) continue;
    EXPECT_EQ(row->kind, kind);
    ++rows;
  }
  EXPECT_EQ(rows, 25);
  EXPECT_EQ(kx_class_lookup(KX_TYPE_UNIT)->kind, KX_TYPE_UNIT);
  EXPECT_EQ(kx_class_lookup(KX_TYPE_COORDSYS), nullptr);
}

TEST(Constructors, RefuseBadArgumentsAndLeaveThePartsToTheCaller) {
  const auto datum = Read(kDatumWkt);
  const auto primem = Read(kGreenwichWkt);
  const auto meter = Read(kMeterWkt);
  const auto geogcs = Read(kGeogcsWkt);
  const auto projection = Read(R"(PROJECTION["Bonne"])");
  kx_parameter* none[KX_PARAMETER_SLOTS] = {};
  const kx_extent extent = {};
  kx_err err;
  // An object that was made after all gives 0, so a missing refusal shows up as a wrong code. The
  // constructor call is the argument and has therefore finished before err.code is read.
  const auto refusal = [&](const kx_object* object) { return object ? 0 : err.code; };

  EXPECT_EQ(refusal(kx_linunit_new_err("x", 0, &err)), KX_ERR_ARG_FACTOR);
  // The short constructor reports its error under the name of the extended one.
  EXPECT_STREQ(err.function, "kx_linunit_new_errext");
  EXPECT_EQ(refusal(kx_spheroid_new_errext("x", -1, 2, &err)), KX_ERR_ARG_AXIS);
  EXPECT_EQ(refusal(kx_spheroid_new_errext("x", 1, NAN, &err)), KX_ERR_ARG_FLATTENING);
  EXPECT_EQ(refusal(kx_metadata_new_errext("x", &extent, -1, 0, &err)), KX_ERR_ARG_ACCURACY);
  EXPECT_EQ(refusal(kx_authority_new_errext(nullptr, 1, "", &err)), KX_ERR_ARG_AUTHORITY_NAME);
  // From here on, several parts are valid objects of the wrong kind, such as a metre where an
  // angular unit belongs. This checks that kinds are tested, not just null.
  EXPECT_EQ(refusal(kx_geogcs_new_errext("x", datum.get(), primem.get(), meter.get(), &err)),
            KX_ERR_ARG_ANGUNIT);
  EXPECT_EQ(refusal(kx_geoxyzcs_new_errext("x", datum.get(), meter.get(), &err)),
            KX_ERR_ARG_GEOGCS);
  EXPECT_EQ(refusal(kx_projcs_new_errext("x", geogcs.get(), projection.get(), nullptr, meter.get(),
                                         &err)),
            KX_ERR_ARG_PARAMETERS);
  EXPECT_EQ(refusal(kx_vertcs_new_errext("x", datum.get(), none, primem.get(), &err)),
            KX_ERR_ARG_LINUNIT);
  EXPECT_EQ(refusal(kx_hvcoordsys_new_err(geogcs.get(), geogcs.get(), &err)),
            KX_ERR_ARG_COORDSYS_AND_VERTCS);
  // The name is still Bonne, so it is the unknown code alone that makes the constructor refuse the
  // projection.
  kx_projection_set_codes(projection.get(), 12345, 0, 0, "", "");
  EXPECT_EQ(
      refusal(kx_projcs_new_errext("x", geogcs.get(), projection.get(), none, meter.get(), &err)),
      KX_ERR_ARG_PROJECTION_CODE);
  // The geographic system went into several refused calls. Its unchanged text shows that none of
  // them took over or altered it.
  EXPECT_EQ(Written(geogcs.get()), kGeogcsWkt);
}

TEST(Equality, HoldsAndFailsWhereItShould) {
  const auto projcs = [](const char* from, const char* to) {
    return std::pair(kProjcsWkt, Replaced(kProjcsWkt, from, to));
  };
  // Names match without regard to case, punctuation or a GCS_ or D_ prefix, and Gauss_Kruger
  // counts as Transverse_Mercator. Metadata, authority and display name do not count for a system,
  // nor does the version of an authority. Numbers have a tolerance: inverse flattenings 8e-9 apart
  // are equal here, while 1.63e-7 apart is different in the next table. Of a dataset's path only
  // the last part counts.
  const std::pair<std::string, std::string> equal[] = {
      projcs("WGS_1984_UTM_Zone_33N", "wgs 1984 / utm (zone 33n)"),
      projcs("GCS_WGS_1984", "WGS_1984"),
      projcs("D_WGS_1984", "WGS 1984"),
      projcs("Transverse_Mercator", "Gauss_Kruger"),
      projcs(R"(PARAMETER["False_Northing",0.0],)", ""),
      projcs("500000.0", "500000.000000001"),
      {kProjcsWkt, With(kProjcsWkt, kMetadataWkt + R"(,AUTHORITY["EPSG",1],DISPNAME["x"])")},
      {R"(SPHEROID["x",6378137,298.257223563])", R"(SPHEROID["x",6378137,298.257223555])"},
      {R"(PARAMETER["Dataset_a/b/conus",0])", R"(PARAMETER["Dataset_conus",0])"},
      {R"(AUTHORITY["EPSG",1,"8"])", R"(AUTHORITY["epsg",1,"9"])"},
      {"HVCOORDSYS[\"a\"," + kVertcsWkt + "]", "HVCOORDSYS[\"b\"," + kVertcsWkt + "]"},
  };
  // These mark the limits of the rules above. Leaving out a False_Northing of zero keeps systems
  // equal, but leaving out a Latitude_Of_Origin of zero does not. A prime meridian only 1e-9 away
  // from zero already differs, and the last part of a dataset path is compared with its case.
  const std::pair<std::string, std::string> different[] = {
      projcs("Zone_33N", "Zone_34N"),
      projcs("GCS_WGS_1984", "gcs_Other"),
      projcs("D_WGS_1984", "D_Other"),
      projcs("6378137.0", "6378137.5"),
      projcs("\"Greenwich\",0.0", "\"Greenwich\",1e-9"),
      projcs("0.0174532925199433", "0.01745"),
      projcs("Transverse_Mercator", "Cassini"),
      projcs(R"(PARAMETER["False_Easting",500000.0],)", ""),
      projcs(R"(PARAMETER["Latitude_Of_Origin",0.0],)", ""),
      projcs("0.9996", "0.99961"),
      projcs("\"Meter\",1.0", "\"Meter\",1.1"),
      {R"(SPHEROID["x",6378137,298.257223563])", R"(SPHEROID["x",6378137,298.2572234])"},
      {R"(PARAMETER["Dataset_a/conus",0])", R"(PARAMETER["Dataset_CONUS",0])"},
      {R"(AUTHORITY["EPSG",1])", R"(AUTHORITY["EPSG",2])"},
      {R"(DISPNAME["(a) b"])", R"(DISPNAME["a b"])"},
      {kMetadataWkt, Replaced(kMetadataWkt, "-90.0", "-80.0")},
      {kVertcsWkt, Replaced(kVertcsWkt, R"(PARAMETER["Direction",-1.0],)", "")},
      {kVertcsWkt, Replaced(kVertcsWkt, "Harbour_Datum", "Other")},
      {kGeogcsWkt + "," + kVertcsWkt, "HVCOORDSYS[\"\"," + kVertcsWkt + "]"},
      {kGeogcsWkt + "," + kVertcsWkt, kProjcsWkt + "," + kVertcsWkt},
      {kGeogcsWkt, kProjcsWkt},
  };
  const auto expect = [](const auto& pairs, bool outcome) {
    for (const auto& [textA, textB] : pairs) {
      const auto a = Read(textA);
      const auto b = Read(textB);
      // Without this check, a sample that cannot be read could pass as different without testing
      // anything.
      ASSERT_TRUE(a && b) << textB;
      EXPECT_EQ(kx_object_eq(a.get(), b.get()), outcome) << textB;
      // Equality must be symmetric, so the pair is also compared in reverse.
      EXPECT_EQ(kx_object_eq(b.get(), a.get()), outcome) << textB;
    }
  };
  expect(equal, true);
  expect(different, false);
}

TEST(Units, GenericOnesFindTheirDimensionByNameAndFactor) {
  const OwnedObject degree(kx_unit_new("Degree", 0.0174532925199433));
  EXPECT_EQ(degree->kind, KX_TYPE_ANGUNIT);
  // The comparison is exact: a recognised unit must have the constant as its factor, not just
  // something close to it.
  EXPECT_EQ(kx_angunit_factor(degree.get()), kRadiansPerDegree);
  EXPECT_EQ(OwnedObject(kx_unit_new("Foot", kFoot))->kind, KX_TYPE_LINUNIT);
  // The name is known but the factor does not fit it, so the unit stays without a dimension.
  EXPECT_EQ(OwnedObject(kx_unit_new("Meter", 2))->kind, KX_TYPE_UNIT);

  const OwnedObject angle(kx_angunit_new("Radian", 1));
  const OwnedObject length(kx_linunit_new("Radian", 1));
  // The unit comparison looks past the dimension, while the object comparison does not. A
  // conversion between an angle and a length is NaN, even with equal names and factors.
  EXPECT_TRUE(kx_unit_eq(angle.get(), length.get()));
  EXPECT_FALSE(kx_object_eq(angle.get(), length.get()));
  EXPECT_TRUE(std::isnan(kx_angunit_conversion(angle.get(), length.get())));
  EXPECT_EQ(kx_angunit_conversion(degree.get(), angle.get()), kRadiansPerDegree);
}

TEST(Units, ConvertByBuiltInCodes) {
  // A conversion is the first unit's factor divided by the second's.
  EXPECT_EQ(kx_linunit_conversion_by_code(9002, 9003), kFoot / 0.30480060960121924);
  EXPECT_EQ(kx_areaunit_conversion_by_code(109401, 109404), 10000.0);
  EXPECT_EQ(kx_timeunit_factor_by_code(1029), 31556925.445);
  // 9102 is an angular code, so a lookup among linear units gives NaN.
  EXPECT_TRUE(std::isnan(kx_linunit_factor_by_code(9102)));
}

TEST(Units, CutTheirTextsToTheFields) {
  kx_err err;
  const OwnedObject unit(
      kx_linunit_new_errext("Rod", "röd", nullptr, "an abbreviation too long", 5, &err));
  EXPECT_EQ(err.severity, KX_SEVERITY_WARNING);
  EXPECT_STREQ(err.message, "an abbreviation too long");
  char abbreviation[KX_ABBREVIATION_MAX];
  EXPECT_STREQ(kx_linunit_abbreviation(unit.get(), abbreviation), "an abbreviation");

  // Null leaves a text as it is, so the display name stays while the plural is replaced and cut to
  // 79 characters. Reading the names from a clone also checks that they are copied along.
  kx_linunit_set_names(unit.get(), 109455, nullptr, std::u16string(300, u'x').c_str(), nullptr);
  const OwnedObject copy(kx_linunit_clone(unit.get()));
  char16_t display[KX_NAME_MAX];
  char16_t plural[KX_NAME_MAX];
  EXPECT_EQ(kx_linunit_get_names(copy.get(), display, plural, nullptr), 109455);
  EXPECT_EQ(display, std::u16string(u"röd"));
  EXPECT_EQ(plural, std::u16string(79, u'x'));
  EXPECT_EQ(copy->factor, 5);
}

TEST(Lists, EveryRowIsFoundByCodeAndByName) {
  // The list functions are passed in, so one body serves row types that share only a code and a
  // name. Rows are compared by address: both lookups must give the list's own row. The added space
  // and parentheses must not disturb the search by name. Code 43100 has to stay absent from all
  // five lists.
  const auto check = [](int count, auto byIndex, auto byCode, auto byName) {
    for (int i = 0; i < count; ++i) {
      const auto* row = byIndex(i);
      ASSERT_NE(row, nullptr);
      EXPECT_EQ(byCode(row->code), row);
      EXPECT_EQ(byName((std::string(" (") + row->name + ")").c_str()), row);
    }
    EXPECT_EQ(byIndex(count), nullptr);
    EXPECT_EQ(byIndex(-1), nullptr);
    EXPECT_EQ(byCode(43100), nullptr);
    EXPECT_EQ(byName(""), nullptr);
  };
// Pastes the list's name into its four function names.
#define CHECK_LIST(list)                                                                \
  check(kx_##list##_count(), kx_##list##_entry_from_index, kx_##list##_entry_from_code, \
        kx_##list##_entry_from_name)
  CHECK_LIST(parmlist);
  CHECK_LIST(projlist);
  CHECK_LIST(methlist);
  CHECK_LIST(vtmethlist);
#undef CHECK_LIST
  // Called directly because its index function ends in by_index, which the macro cannot form.
  check(kx_htmethlist_count(), kx_htmethlist_entry_by_index, kx_htmethlist_entry_from_code,
        kx_htmethlist_entry_from_name);
}

TEST(Lists, GiveObjectsTheirCodes) {
  const OwnedObject meridian(kx_parameter_new("central meridian", 3));
  EXPECT_EQ(meridian->code, 100010);
  EXPECT_EQ(kx_parameter_slot(meridian.get()), KX_SLOT_CENTRAL_MERIDIAN);
  // A dataset's slot is found from its prefix, whatever follows the separator. "Datasets" has no
  // separator there and finds none.
  EXPECT_EQ(kx_parmlist_slot_from_name("dataset-conus"), 15);
  EXPECT_EQ(kx_parmlist_slot_from_name("Datasets"), -1);

  kx_err err;
  const OwnedObject scale(kx_parmlist_parameter_from_code(KX_PAR_SCALE_FACTOR, &err));
  // A parameter made from a code alone has its default value, here 1.0, and can write its
  // authority.
  EXPECT_EQ(Written(scale.get(), kEverything),
            R"(PARAMETER["Scale_Factor",1.0,AUTHORITY["Qarv",100003,"3.0.1"]])");
  EXPECT_EQ(scale->status, KX_STATUS_CODE);
  EXPECT_EQ(kx_parmlist_parameter_from_code(100008, &err), nullptr);
  EXPECT_EQ(err.code, KX_ERR_CODE_PARAMETER);

  EXPECT_EQ(OwnedObject(kx_projection_new("bonne", nullptr, nullptr, nullptr))->code, 43024);
  EXPECT_EQ(kx_projection_new_err("Nonesuch", nullptr, nullptr, nullptr, &err), nullptr);
  EXPECT_EQ(err.code, KX_ERR_ARG_FUNCTION);
  EXPECT_EQ(kx_projlist_projection_from_code(1, &err), nullptr);
  EXPECT_EQ(err.code, KX_ERR_CODE_PROJECTION);
}

// The library fills one value per slot, so the vector needs its full size before the call.
std::vector<double> Values(const kx_object* projcs) {
  std::vector<double> values(KX_PARAMETER_SLOTS);
  kx_projcs_parameter_values(projcs, values.data());
  return values;
}

TEST(Projcs, ValuesAreInRadiansAndMetres) {
  const auto projcs = Read("PROJCS[\"x\"," + kGeogcsWkt +
                           R"(,PROJECTION["Albers"],PARAMETER["False_Easting",1000],)"
                           R"(PARAMETER["Standard_Parallel_2",90],PARAMETER["X_Scale",-1],)"
                           R"(PARAMETER["Central_Meridian",0],PARAMETER["Option",2],)"
                           R"(UNIT["Foot",0.3048]])");
  // The 1000 feet of false easting become 304.8 metres, and 90 degrees become half of pi. Slots 3
  // and 4 both hold that angle although the text gives only one parallel, and slot 5 holds 1
  // although no scale factor is given. X_Scale and Option are plain numbers and pass unscaled into
  // slots 12 and 15.
  EXPECT_EQ(Values(projcs.get()),
            (std::vector<double>{304.8, 0, 0, kHalfPi, kHalfPi, 1, 0, 0, 0, 0, 0, 0, -1, 0, 0, 2}));
}

TEST(Projcs, ChangeOfUnitsKeepsTheMap) {
  const OwnedObject foot(kx_linunit_new("Foot", kFoot));
  const OwnedObject grad(kx_angunit_new("Grad", kPi / 200));
  // Option must come through a change of unit as it is, whereas Height is a length whose number
  // depends on the unit.
  for (const char* last : {R"(PARAMETER["Height",35800000])", R"(PARAMETER["Option",2])"}) {
    const auto projcs = Read(With(kProjcsWkt, last + std::string(R"(,AUTHORITY["EPSG",1])")));
    const OwnedObject changed(kx_projcs_change_units(projcs.get(), foot.get(), grad.get()));
    EXPECT_STREQ(changed->linunit->name, "Foot");
    EXPECT_STREQ(changed->geogcs->angunit->name, "Grad");
    // The source had an authority, but it described the definition in the old units.
    EXPECT_EQ(kx_projcs_authority(changed.get()), nullptr);
    const std::vector<double> before = Values(projcs.get());
    const std::vector<double> after = Values(changed.get());
    for (int slot = 0; slot < KX_PARAMETER_SLOTS; ++slot) {
      // Both sides are in radians and metres, so they agree whatever units the systems use.
      // Converting there and back may round, hence the comparison within a few units in the last
      // place.
      EXPECT_DOUBLE_EQ(after[slot], before[slot]) << last << " slot " << slot;
    }

    // The linear unit is the system's own, and a foot is no angular unit, so neither argument
    // changes anything. The authority therefore stays, as the full text shows.
    const OwnedObject same(
        kx_projcs_change_units(projcs.get(), kx_projcs_linunit(projcs.get()), foot.get()));
    EXPECT_EQ(Written(same.get(), kEverything), Written(projcs.get(), kEverything));
  }
}

TEST(Systems, SettingAParameterEndsTheirIdentity) {
  const auto projcs = Read(With(kProjcsWkt, R"(AUTHORITY["EPSG",32633])"));
  kx_projcs_set_codes(projcs.get(), 32633, 0, 0, "EPSG", "");
  // Adding 0 turns the enumerator into an int, since the elements of a braced list must share one
  // type.
  for (const int refused : {100040, KX_PAR_HEIGHT + 0, 7}) {
    EXPECT_EQ(kx_projcs_set_parameter_value(projcs.get(), refused, 1), -1);
  }
  // A refused change must not cost the system its identity.
  EXPECT_EQ(projcs->code, 32633);
  EXPECT_EQ(kx_projcs_set_parameter_value(projcs.get(), 100011, 21), 0);
  // Written with its authority requested, the text still shows none: the accepted change removed
  // it along with the old value.
  EXPECT_EQ(Written(projcs.get(), KX_OPT_AUTHORITY_TOP), Replaced(kProjcsWkt, "15.0", "21.0"));

  const auto vertcs = Read(kVertcsWkt);
  EXPECT_EQ(kx_vertcs_set_parameter_value(vertcs.get(), KX_PAR_FALSE_EASTING, 1), -1);
  EXPECT_EQ(kx_vertcs_set_parameter_value(vertcs.get(), 100006, 4), 0);
  EXPECT_EQ(Written(vertcs.get()), Replaced(kVertcsWkt, "2.5", "4.0"));
}

TEST(Vertcs, ChangeOfUnitScalesTheShiftAlone) {
  const auto vertcs = Read(With(kVertcsWkt, R"(AUTHORITY["EPSG",1])"));
  const OwnedObject unit(kx_linunit_new("Half", 0.5));
  const OwnedObject changed(kx_vertcs_change_unit(vertcs.get(), unit.get()));
  // In units of half a metre the shift of 2.5 becomes 2.5 / 0.5 = 5.0. The direction of -1.0 is a
  // sign, not a length, and stays. The authority is requested but gone.
  EXPECT_EQ(Written(changed.get(), KX_OPT_AUTHORITY_TOP),
            Replaced(Replaced(kVertcsWkt, "2.5", "5.0"), kMeterWkt, R"(UNIT["Half",0.5])"));
  EXPECT_EQ(kx_vertcs_hvdatum_type(changed.get()), KX_HVDATUM_VERTICAL);
}

}  // namespace
}  // namespace tabrinx
