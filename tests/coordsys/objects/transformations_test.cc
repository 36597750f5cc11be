// Transformations, adjusted systems and their methods as objects. Their round trips, hostile texts
// and failed allocations are tested with those of all kinds, through sample_definitions.h.

#include <gtest/gtest.h>

#include "coordsys/database/builders.h"
#include "coordsys/database/factory.h"
#include "coordsys/database/lookups.h"
#include "coordsys/database/object_codes.h"
#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx {
namespace {

// Takes the method over, with its default parameters, between the systems of the samples.
OwnedObject<kx_object> TransformationWith(kx_object* method) {
  kx_parameter* parameters[KX_PARAMETER_SLOTS];
  // Tells the two kinds of method apart; what is not a horizontal method is taken for a vertical
  // one.
  if (kx_method_is_valid(method)) {
    kx_parameter_method_defaults(method, parameters);
    // release() hands both systems to the new object, which owns them along with the method and
    // the parameters.
    return OwnedObject<kx_object>(kx_geogtran_new("T", Read(kOldGeogcsWkt).release(),
                                                  Read(kGeogcsWkt).release(), method, parameters));
  }
  kx_parameter_vtmethod_defaults(method, parameters);
  // A vertical transformation may do without a horizontal system, hence the null.
  return OwnedObject<kx_object>(kx_verttran_new("T", nullptr, Read(kVertcsWkt).release(),
                                                Read(kVertcsWkt).release(), method, parameters));
}

TEST(Transformations, OneOfEachMethodReadsBackEqual) {
  std::vector<OwnedObject<kx_object>> objects;
  // The tables are walked until an index has no row, so a new method is tested without being named
  // here, but the total of 27 below must then be raised.
  for (int i = 0; const auto* row = kx_methlist_entry_from_index(i); ++i) {
    objects.push_back(TransformationWith(kx_factory_method(row->code)));
  }
  for (int i = 0; const auto* row = kx_vtmethlist_entry_from_index(i); ++i) {
    objects.push_back(TransformationWith(kx_factory_vtmethod(row->code)));
  }
  for (int i = 0; const auto* row = kx_htmethlist_entry_by_index(i); ++i) {
    // Kept in a variable because the default array is made from the method in the same call that
    // takes the method over.
    kx_htmethod* method = kx_factory_htmethod(row->code);
    objects.emplace_back(kx_adjhcs_new("A", Read(kGeogcsWkt).release(), method,
                                       kx_array_htmethod_defaults(method),
                                       kx_factory_angunit(9102)));
  }
  ASSERT_EQ(objects.size(), 27u);
  int equalPairs = 0;
  for (const auto& object : objects) {
    for (const uint32_t form : {0u, uint32_t{KX_OPT_XML}}) {
      const std::string text = Written(object.get(), form);
      EXPECT_TRUE(kx_object_eq(object.get(), Read(text).get())) << text;
    }
    // Compares in both orders, so one equal pair of different methods adds two: 27 + 2 = 29.
    for (const auto& other : objects) equalPairs += kx_object_eq(object.get(), other.get());
  }
  EXPECT_EQ(equalPairs, 27 + 2) << "each with itself, and HARN with NADCON";
}

TEST(Transformations, EqualityHasADirection) {
  const auto equal = [](const std::string& a, const std::string& b) {
    // Checked first, because a text that cannot be read would also compare as unequal and hide a
    // mistake in the replacement.
    EXPECT_TRUE(Read(b)) << b;
    return kx_object_eq(Read(a).get(), Read(b).get());
  };
  EXPECT_FALSE(equal(kGeogtranWkt, Replaced(kGeogtranWkt, kOldGeogcsWkt + "," + kGeogcsWkt,
                                            kGeogcsWkt + "," + kOldGeogcsWkt)));
  EXPECT_FALSE(equal(kVerttranWkt, Replaced(kVerttranWkt, kGeogcsWkt + ",", "")));
  EXPECT_FALSE(equal(kVerttranWkt, Replaced(kVerttranWkt, kGeogcsWkt, kProjcsWkt)));
  EXPECT_FALSE(equal(kAdjhcsWkt, Replaced(kAdjhcsWkt, "-5.5", "-5.5001")));
  // Both keywords name the same linear unit here, so the spelling does not affect equality.
  EXPECT_TRUE(equal(kAdjhcsWkt, Replaced(kAdjhcsWkt, "-5.5],UNIT", "-5.5],LINUNIT")));
}

TEST(Transformations, BadTextsAreRefusedWithOrWithoutARecord) {
  // Reads a good definition and writes it as XML, so the XML cases are damaged in one spot and
  // sound elsewhere.
  const auto xml = [](const std::string& wkt) { return Written(Read(wkt).get(), KX_OPT_XML); };
  // Most texts are a valid sample with one change. Among the arrays, 17 values with a matching
  // count exceed what an array holds, and 1e999 overflows a double. Replaced changes the first
  // match, so "GEOGCS" in kGeogtranWkt hits the source system and leaves the target alone.
  const std::pair<std::string, int> cases[] = {
      {With(kGeogtranWkt, kGeogcsWkt), 406},
      {With(kGeogtranWkt, R"(PARAMETER["False_Easting",1])"), 424},
      {With(kGeogtranWkt, R"(PARAMETER["Dataset_other",0])"), 411},
      {Replaced(kGeogtranWkt, "NTv2", "NTv3"), 305},
      {Replaced(kGeogtranWkt, "NTv2", "Molodensky"), 347},
      {With(kVerttranWkt, kProjcsWkt), 404},
      {With(kVerttranWkt, kVertcsWkt), 418},
      {Replaced(kVerttranWkt, kVertcsWkt + ",", ""), 444},
      {With(kAdjhcsWkt, R"(ANGUNIT["Degree",0.017])"), 416},
      {Replaced(kAdjhcsWkt, kArrayWkt + ",", ""), 428},
      {Replaced(kArrayWkt, ",6,", ",5,"), 425},
      {R"(ARRAY["a",17,1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17])", 425},
      {R"(ARRAY["a",1,1e999])", 425},
      {R"(ARRAY["a",0])", 310},
      {R"(ARRAY["a",DISPNAME["b"]])", 448},
      {Replaced(xml(kArrayWkt), "\"6\"", "\"7\""), 425},
      // A system that cannot be read must not give its place to the next, or just vanish.
      {Replaced(kGeogtranWkt, "GEOGCS", R"(GEOGCS["Broken"],GEOGCS)"), 431},
      {Replaced(xml(kGeogtranWkt), "<GEOGCS", R"(<GEOGCS name="Broken"/><GEOGCS)"), 334},
      {Replaced(kVerttranWkt, kGeogcsWkt, R"(GEOGCS["Broken"])"), 431},
      {Replaced(xml(kVerttranWkt), "<GEOGCS", R"(<GEOGCS name="Broken"/><GEOGCS)"), 334},
  };
  for (const auto& [text, code] : cases) {
    kx_err err;
    EXPECT_FALSE(Read(text, &err)) << text;
    EXPECT_EQ(err.code, code) << text;
    // Without a record the reader has nowhere to report to and must still refuse.
    EXPECT_FALSE(Read(text)) << text;
  }
}

TEST(Transformations, TheFirstMissingParameterIsNamed) {
  ParameterArray parameters;
  const OwnedObject method(kx_methlist_method_from_name("molodensky badekas", nullptr));
  ASSERT_EQ(kx_method_parameter_defaults(method.get(), parameters.slots()), 10);
  // The slot is cleared before its parameter is deleted, so the array never holds a freed pointer.
  // Two are removed to show that the error names just one.
  for (const int slot : {6, 7}) kx_parameter_del(std::exchange(parameters.slots()[slot], nullptr));
  kx_err err;
  const auto system = Read(kGeogcsWkt);
  // The call is meant to fail and then takes nothing over, so one system can stand at both ends
  // and the owners here still free their objects.
  EXPECT_FALSE(kx_geogtran_new_errext("Mine", system.get(), system.get(), method.get(),
                                      parameters.slots(), &err));
  EXPECT_STREQ(err.message, "X_Coordinate_of_Rotation_Origin");
  EXPECT_STREQ(err.function, "Mine");
}

TEST(Transformations, AnAdjustedSystemLeavesAuthoritiesToItsParts) {
  // The authority given to the whole is read without complaint but not written; the method shows
  // its own instead.
  const auto system = Read(With(kAdjhcsWkt, R"(AUTHORITY["Mine",1])"));
  EXPECT_EQ(Written(system.get(), KX_OPT_AUTHORITY_TOP),
            Replaced(kAdjhcsWkt, "Parametric\"", R"(Parametric",AUTHORITY["Qarv",119624])"));
}

TEST(Transformations, AMethodKeepsACallersFunctionsOnlyAsAPair) {
  const kx_htmethod_fn there = [](void*, const double*, int n, double*) { return n; };
  const kx_htmethod_fn back = [](void*, const double*, int, double*) { return 0; };
  const OwnedObject planar(kx_htmethod_new("Mine", there, back));
  const OwnedObject planarCopy(kx_htmethod_clone(planar.get()));
  // A name outside the table needs both functions, and a copy keeps them. Under a listed name, a
  // single function is ignored in favour of the table's.
  EXPECT_EQ(kx_htmethod_forward(planarCopy.get()), there);
  EXPECT_EQ(kx_htmethod_inverse(planarCopy.get()), back);
  EXPECT_FALSE(kx_htmethod_new("Mine", there, nullptr));
  const auto* affine = kx_htmethlist_entry_from_name("Affine_Parametric");
  const OwnedObject listed(kx_htmethod_new(affine->name, there, nullptr));
  EXPECT_EQ(kx_htmethod_forward(listed.get()), affine->forward);

  // The row's unload would free what another load has stored.
  const auto* egm96 = kx_vtmethlist_entry_from_name("EGM96");
  const auto load = [](kx_constants*, const char*, int, int, const kx_extent*) { return 1; };
  // The row's two functions are passed in exchanged order, so the result shows whether the
  // caller's or the row's are in use. The code still comes from the name.
  const OwnedObject vertical(
      kx_vtmethod_new_extended("EGM96", egm96->inverse, egm96->forward, load, nullptr, nullptr));
  EXPECT_EQ(kx_vtmethod_code(vertical.get()), egm96->code);
  EXPECT_EQ(kx_vtmethod_forward_function(vertical.get()), egm96->inverse);
  EXPECT_EQ(kx_vtmethod_unload_function(vertical.get()), nullptr);
}

TEST(Transformations, AnArrayTakesOtherValuesButNoOtherCount) {
  const double first[] = {1, 2}, second[] = {3, 4, 5};
  const OwnedObject array(kx_array_new("Old", 2, first));
  // The count is fixed when the array is made: three values are refused for an array of two.
  EXPECT_FALSE(kx_array_set_values(array.get(), 3, second));
  EXPECT_TRUE(kx_array_set_values(array.get(), 2, second));
  EXPECT_TRUE(kx_array_set_name(array.get(), "New"));
  EXPECT_EQ(Written(array.get(), 0), R"(ARRAY["New",2,3.0,4.0])");
}

TEST(Transformations, AFailedLoadStandsUntilTheUnload) {
  // Static because the functions below are passed as plain pointers and so cannot capture locals.
  static int answer, loads, freed;
  const kx_method_fn keep = kx_methlist_entry_from_name("Null")->forward;
  const auto load = [](kx_constants*, const char*, int, const kx_extent*) {
    return ++loads, answer;
  };
  const auto unload = [](kx_constants* constants) { freed += constants != nullptr; };
  auto mine = TransformationWith(kx_method_new_extended("Mine", keep, keep, load, unload, nullptr));
  EXPECT_TRUE(kx_geogtran_is_available(mine.get()));

  // The 7 is no lasting state, so the next attempt calls the function again. KX_LOAD_OUTSIDE does
  // last: the third attempt fails without a call although the answer would now be success, which
  // leaves two calls.
  for (const int failure : {7, int{KX_LOAD_OUTSIDE}, int{KX_LOAD_DONE}}) {
    answer = failure;
    EXPECT_FALSE(kx_geogtran_load(mine.get()));
  }
  EXPECT_EQ(loads, 2);
  EXPECT_EQ(kx_geogtran_load_state(mine.get()), KX_LOAD_OUTSIDE);
  // Clears the failure, so the next load asks again. Of the two loads that follow, the second
  // finds the constants present and makes no call.
  kx_geogtran_unload(mine.get());
  EXPECT_TRUE(kx_geogtran_load(mine.get()) && kx_geogtran_load(mine.get()));
  EXPECT_EQ(loads, 3);
  // A copy starts unloaded, so destroying it must not free the original's constants. The count
  // stays 0 until the original goes.
  EXPECT_FALSE(kx_geogtran_is_loaded(OwnedObject(kx_geogtran_clone(mine.get())).get()));
  EXPECT_EQ(freed, 0);
  mine.reset();
  EXPECT_EQ(freed, 1);

  const auto formula = TransformationWith(kx_factory_method(9603));
  EXPECT_TRUE(kx_geogtran_load(formula.get()));
  EXPECT_EQ(kx_geogtran_load_state(formula.get()), KX_LOAD_NOT_NEEDED);
  // A transformation whose method was made this way cannot be copied.
  EXPECT_FALSE(
      kx_geogtran_clone(TransformationWith(kx_method_new_noerr("Basic", keep, keep)).get()));
}

TEST(Transformations, ARecordsDatasetGetsItsPrefixAndTheSystemsTheirCodes) {
  kx_dbrec record;
  ASSERT_EQ(kx_factory_lookup_code(0, KX_TYPE_GEOGTRAN, 1241, &record), KX_TYPE_GEOGTRAN);
  // The record holds the bare dataset name; the parameter built from it gets the prefix that the
  // reader looks for.
  strcpy(record.values.geogtran.dataset, "conus");
  const OwnedObject built(kx_factory_build_from_record(0, KX_TYPE_GEOGTRAN, "", &record, nullptr));
  const auto read = Read(Written(built.get()));
  EXPECT_EQ(kx_object_count_uncoded(read.get()), 0);
  EXPECT_EQ(kx_geogcs_code(kx_geogtran_geogcs2(read.get())), 4269);
  // The method has no such parameter, so nothing changes and the code stays. The accepted change
  // below resets the code to -1, because the object no longer matches the database's definition.
  EXPECT_EQ(kx_geogtran_set_parameter_value(read.get(), KX_PAR_X_TRANSLATION, 1), -1);
  EXPECT_EQ(read->code, 1241);
  EXPECT_EQ(kx_geogtran_set_parameter_value(read.get(), KX_PAR_DATASET, 1), 0);
  EXPECT_EQ(read->code, -1);

  kx_err err;
  strcpy(record.values.geogtran.dataset, std::string(75, 'x').c_str());
  EXPECT_FALSE(kx_factory_build_from_record(0, KX_TYPE_GEOGTRAN, "", &record, &err));
  EXPECT_EQ(err.code, KX_ERR_ARG_NAME_TOO_LONG) << "cut short, it would name another file";
}

}  // namespace
}  // namespace tabrinx
