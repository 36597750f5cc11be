// Reading and writing definitions as WKT and XML.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "coordsys/geodesy/angles.h"
#include "coordsys/text/xml_objects.h"
#include "coordsys/text/xml_tree.h"
#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx {
namespace {

using testing::HasSubstr;
using testing::Not;

// A kind of 0 leaves it to the text which object is made, another kind asks for that type. The
// result is owned here and freed with the returned value, and a null err is a valid way to call,
// which ExpectRefusals relies on.
OwnedObject<kx_object> ReadAs(uint32_t kind, const std::string& text, kx_err* err = nullptr) {
  return OwnedObject(kx_object_from_string_by_type_err(kind, text.c_str(), err));
}

// Goes through an object, so the XML shows what the WKT reader kept of the text and not the text
// itself.
std::string Xml(const std::string& wkt, uint32_t options = 0) {
  return Written(Read(wkt).get(), KX_OPT_XML | options);
}

struct Refusal {
  uint32_t kind;
  std::string text;
  int code;
};

// The trace adds the text to failures, since the table rows share the same few lines of checks.
void ExpectRefusals(const std::vector<Refusal>& refusals) {
  for (const auto& [kind, text, code] : refusals) {
    SCOPED_TRACE(text);
    // A fresh record for each row, so that a code left by the row before cannot pass for this one.
    kx_err err;
    EXPECT_FALSE(ReadAs(kind, text, &err));
    EXPECT_EQ(err.code, code);
    EXPECT_EQ(err.severity, KX_SEVERITY_ERROR);
    // Reads the same text again with a null record: the refusal must not depend on having
    // somewhere to report it.
    EXPECT_FALSE(ReadAs(kind, text)) << "without an error record";
  }
}

TEST(RoundTrip, WktComesBackLetterForLetter) {
  for (const auto& [kind, wkt] : SampleDefinitions()) {
    const auto object = Read(wkt);
    ASSERT_TRUE(object) << wkt;
    EXPECT_EQ(object->kind, kind) << wkt;
    // The status tells an object that was read from a string from one made in another way.
    EXPECT_EQ(object->status, KX_STATUS_STRING);
    EXPECT_EQ(Written(object.get(), kEverything), wkt);
  }
  // These are read by their kind and written without options, so this also covers the default
  // output.
  for (const auto& [kind, wkt] : SamplesWithParameters()) {
    EXPECT_EQ(Written(ReadAs(kind, wkt).get()), wkt);
  }
}

// Two forms, three layouts and two ways of asking give twelve readings per sample. Equality alone
// might overlook a clause, so the text with all options on is compared as well.
TEST(RoundTrip, EveryFormAndACopyHoldTheSameDefinition) {
  for (const auto& [kind, wkt] : AllSamples()) {
    const auto object = ReadAs(kind, wkt);
    const std::string whole = Written(object.get(), kEverything);
    // A braced list in a range-based for needs items of one type, hence the conversion of the
    // option to uint32_t.
    for (const uint32_t form : {0u, uint32_t{KX_OPT_XML}}) {
      for (const uint32_t layout : {0u, KX_WKT_INDENT_SPACES, KX_WKT_INDENT_TABS}) {
        const std::string text = Written(object.get(), kEverything | form | layout);
        // Once the text chooses the kind and once the caller demands it; both paths must end in
        // the same object.
        for (const uint32_t wanted : {0u, kind}) {
          const auto back = ReadAs(wanted, text);
          EXPECT_TRUE(kx_object_eq(object.get(), back.get())) << text;
          EXPECT_EQ(Written(back.get(), kEverything), whole) << text;
        }
      }
    }
    // A copy must carry the optional clauses too, which is why it is written with all options.
    EXPECT_EQ(Written(OwnedObject(kx_object_clone(object.get())).get(), kEverything), whole);
  }
}

// Each row is read and written back in the usual form. Keywords may be in small letters, with
// round brackets and blanks, and clauses may come in another order. Near values settle on the
// known ones: an axis of 6378137.011 comes back as 6378137.0 and 298.2575 as 298.257223563. A
// flattening of 1e12 becomes 0.0, and left out metadata values become 999.0 and 0. A last bracket
// may be absent, and text behind the definition is ignored. Asking for a part, such as the
// spheroid of a projected system, digs it out.
TEST(WktReader, AcceptsWhatOtherWritersProduce) {
  const struct {
    uint32_t kind;
    std::string text;
    std::string written;
  } cases[] = {
      {0, R"( geogcs ( "GCS_WGS_1984", AXIS["Lat",NORTH], ANGUNIT["Degree", 0.0174532925199433],
              PRIMEM["Greenwich",0,UNIT["x",1]], DATUM["D_WGS_1984", TOWGS84[0,0,0],
              ELLIPSOID["WGS_1984",6378137.011,298.2575]]) trailing)",
       kGeogcsWkt},
      {0, R"(VERT_DATUM["Sea",2005])", R"(VDATUM["Sea"])"},
      {0, R"(SPHEROID["Ball",1.0,1e12])", R"(SPHEROID["Ball",1.0,0.0])"},
      {0, R"(COMPD_CS["Both",)" + kVertcsWkt + "," + kProjcsWkt + "]",
       R"(HVCOORDSYS["Both",)" + kProjcsWkt + "," + kVertcsWkt + "]"},
      {0, kVertcsWkt + "," + kProjcsWkt, kProjcsWkt + "," + kVertcsWkt},
      {0, R"(METADATA["W",1,2,3,4,0,0.017453292519943])",
       R"(METADATA["W",1.0,2.0,3.0,4.0,0.0,0.0174532925199433,999.0,0])"},
      {0, R"(METADATA["W",1,2,3,4,0,1,AUTHORITY["EPSG",7]])",
       R"(METADATA["W",1.0,2.0,3.0,4.0,0.0,1.0,999.0,0])"},
      {0, kProjcsWkt.substr(0, kProjcsWkt.size() - 1) + "\n", kProjcsWkt},
      {0, kProjcsWkt + ", and so on", kProjcsWkt},
      {0, R"(COMPD_CS["Both",)" + kProjcsWkt + "," + kVertcsWkt.substr(0, kVertcsWkt.size() - 1),
       R"(HVCOORDSYS["Both",)" + kProjcsWkt + "," + kVertcsWkt + "]"},
      {KX_TYPE_SPHEROID, kProjcsWkt, kSpheroidWkt},
      {KX_TYPE_COORDSYS, kProjcsWkt, kProjcsWkt},
      {KX_TYPE_HVCOORDSYS, kVertcsWkt, kVertcsWkt},
      {KX_TYPE_HVDATUM, kVertcsWkt, R"(VDATUM["Harbour_Datum"])"},
      {KX_TYPE_DATUM, Xml(kProjcsWkt), kDatumWkt},
      {KX_TYPE_HVCOORDSYS, Xml(kProjcsWkt), kProjcsWkt},
      {KX_TYPE_GEOGCS, Replaced(Xml(kGeogcsWkt), "<ANGUNIT", "<note/><unit"), kGeogcsWkt},
  };
  for (const auto& [kind, text, written] : cases) {
    // A refused text would give a null object here, so the comparison with the expected text also
    // proves that the reading succeeded.
    EXPECT_EQ(Written(ReadAs(kind, text).get()), written) << text;
  }
}

TEST(WktReader, SaysWhyItRefuses) {
  const std::string authority = R"(AUTHORITY["EPSG",1])";
  // Rows often sit just outside a limit: a longitude of 180.000001, or a flattening of 0.5, where
  // 0.0 is accepted. A value that overflows, such as 1e999, is refused like one that is no number.
  // Longitude_Of_Origin counts as a duplicate because it means the same as the Central_Meridian
  // already there, while Direction is a known parameter that does not belong in a projected
  // system.
  ExpectRefusals({
      {0, " \t", KX_ERR_WKT_NULL_STRING},
      {0, "LOCAL_CS[\"x\"]", KX_ERR_WKT_UNKNOWN_KEYWORD},
      {0, "GEOGTRAN[\"x\"," + kGeogcsWkt + "]", KX_ERR_WKT_MISSING_GEOGCS2},
      {KX_TYPE_AREAINFO, kMeterWkt, KX_ERR_WKT_OBJECT_TYPE},
      {KX_TYPE_AREAUNIT, kMeterWkt, KX_ERR_WKT_KEYWORD_NOT_FOUND},
      {0, "PRIMEMS[\"x\",1]", KX_ERR_WKT_KEYWORD_NOT_FOUND},
      {KX_TYPE_ANGUNIT, "ANGUNIT[\"x,1]", KX_ERR_WKT_UNBALANCED_QUOTES},
      {0, "UNIT[\"x\"]", KX_ERR_WKT_INSUFFICIENT_TOKENS},
      {0, "UNIT[\"x\",abc]", KX_ERR_WKT_FACTOR},
      {0, "UNIT[\"x\",1e999]", KX_ERR_WKT_FACTOR},
      {0, "UNIT[" + authority + "]", KX_ERR_WKT_MISSING_FACTOR},
      {0, "PARAMETER[\"x\",-1e999]", KX_ERR_WKT_MISSING_PARAMETER_VALUE},
      {0, "SPHEROID[\"x\",0,0]", KX_ERR_WKT_AXIS},
      {0, "SPHEROID[\"x\",1,0.5]", KX_ERR_WKT_FLATTENING},
      {0, "PRIMEM[\"x\",180.000001]", KX_ERR_WKT_LONGITUDE},
      {0, "DATUM[\"x\"]", KX_ERR_WKT_MISSING_SPHEROID},
      {0, "UNIT[\"Foot\",0.30", KX_ERR_WKT_MISSING_BRACKETS},
      {0, "VDATUM[\"\",1]", KX_ERR_ARG_VDATUM_NAME},
      {0, "AUTHORITY[\"EPSG\",0]", KX_ERR_ARG_AUTHORITY_CODE},
      {0, "METADATA[\"x\",1,2,3,4,5]", KX_ERR_WKT_INSUFFICIENT_TOKENS},
      {0, "METADATA[\"x\",1,2,3,4," + authority + "]", KX_ERR_WKT_OBJECT_LEVEL},
      {0, "METADATA[\"x\",1e999,2,3,4,0,1]", KX_ERR_ARG_MISSING_EXTENT},
      {0, "METADATA[\"x\",1,2,3,4,0,1,1e999]", KX_ERR_ARG_ACCURACY},
      {0, "GEOGCS[\"x\"]", KX_ERR_WKT_MISSING_DATUM},
      {0, With(kGeogcsWkt, kDatumWkt), KX_ERR_WKT_DUPLICATE_DATUM},
      {0, With(kGeogcsWkt, authority + "," + authority), KX_ERR_WKT_DUPLICATE_AUTHORITY},
      {0, With(kGeogcsWkt, "METADATA[\"x\"]"), KX_ERR_WKT_INSUFFICIENT_TOKENS},
      {0, Replaced(kProjcsWkt, "Transverse_Mercator", "Nonesuch"), KX_ERR_ARG_PROJECTION_NAME},
      {0, Replaced(kProjcsWkt, "," + kMeterWkt, ""), KX_ERR_WKT_MISSING_LINUNIT},
      {0, With(kProjcsWkt, "PARAMETER[\"Nonesuch\",1]"), KX_ERR_WKT_PARAMETER_NAME},
      {0, With(kProjcsWkt, "PARAMETER[\"Direction\",1]"), KX_ERR_WKT_PARAMETER_NOT_VALID},
      {0, With(kProjcsWkt, "PARAMETER[\"Longitude_Of_Origin\",1]"), KX_ERR_WKT_DUPLICATE_PARAMETER},
      {0, With(kVertcsWkt, kDatumWkt), KX_ERR_WKT_DUPLICATE_HVDATUM},
      {0, "HVCOORDSYS[\"x\"," + kProjcsWkt + "," + kGeogcsWkt + "]", KX_ERR_WKT_DUPLICATE_COORDSYS},
      {0, "HVCOORDSYS[\"x\"]", KX_ERR_WKT_MISSING_COORDSYS_AND_VERTCS},
      {KX_TYPE_HVCOORDSYS, kDatumWkt, KX_ERR_WKT_MISSING_COORDSYS_AND_VERTCS},
  });
}

TEST(WktReader, NamesTheFunctionAndTheCulprit) {
  kx_err err;
  // Only the record matters, so the returned object is dropped. The code is set deep inside the
  // nested unit reader and has to reach the caller with that function's name, not the name of the
  // outermost one.
  Read(Replaced(kProjcsWkt, "0.0174532925199433", "-2"), &err);
  EXPECT_STREQ(err.function, "kx_angunit_from_tokens");
  EXPECT_STREQ(err.message, "Unit factor in WKT string is <= 0: Degree: -2.000000");
  EXPECT_EQ(err.category, KX_CATEGORY_WKT);
  // The culprit is cut out of the text: the junk before the keyword and everything from the
  // closing bracket on are left out of the message.
  Read("?? LOCAL_CS[\"x\"],more", &err);
  EXPECT_STREQ(err.function, "kx_object_from_wkt_errext");
  EXPECT_STREQ(err.message, "LOCAL_CS[\"x\"");
}

TEST(WktReader, ReadsOneClauseOfATokenTable) {
  kx_tokens tokens;
  // The keyword is given in small letters although the text has capitals. The checks below count
  // on the table, so a failure must end the test here.
  ASSERT_EQ(kx_wkt_tokenize(&tokens, kGeogcsWkt.c_str(), "geogcs"), 0);
  kx_err err;
  int next = 0;
  // Token 2 is the DATUM keyword, after GEOGCS and its name. The reader for units refuses it but
  // still moves next past the clause: DATUM, its name, SPHEROID, its name and two numbers are
  // tokens 2 to 7, so next becomes 8, where PRIMEM stands.
  EXPECT_EQ(kx_angunit_from_tokens(&tokens, nullptr, 2, &next, &err), nullptr);
  // For a wrong keyword the message lists the ones that would have been accepted.
  EXPECT_STREQ(err.message, "angunit/unit");
  ASSERT_EQ(next, 8) << "behind the datum, although that was refused";
  // The same variable may serve as start and as output, since the start is passed by value before
  // the reader writes to it.
  EXPECT_EQ(Written(OwnedObject(kx_primem_from_tokens(&tokens, nullptr, next, &next, &err)).get()),
            kGreenwichWkt);
  // The count is one past the last token and so no valid start. A null pointer for the next
  // position is allowed here.
  EXPECT_EQ(kx_primem_from_tokens(&tokens, nullptr, tokens.count, nullptr, &err), nullptr);
  EXPECT_EQ(err.code, KX_ERR_WKT_TOKEN_START);
}

// A search for a keyword followed by a bracket would find one inside these quoted names and take
// the object for another kind. The names mix letter case and both kinds of brackets for that
// reason.
TEST(WktReader, KeywordsInsideNamesDoNotChooseTheKind) {
  EXPECT_TRUE(Read<kx_coordsys>(Replaced(kGeogcsWkt, "GCS_WGS_1984", "my projcs (old)")));
  EXPECT_TRUE(Read<kx_hvdatum>(Replaced(kDatumWkt, "D_WGS_1984", "NOAA VDatum (2010)")));
  const std::string named = Replaced(kGeogcsWkt, "GCS_WGS_1984", "no vertcs[] or COMPD_CS[]");
  EXPECT_EQ(kx_object_type(Read(named).get()), KX_TYPE_GEOGCS);
  // The compound reader looks for vertical parts as well, so it gets the name that mentions them
  // and must give the plain system back unchanged.
  EXPECT_EQ(Written(Read<kx_hvcoordsys>(named).get()), named);
}

// A compound reader accepts a vertical system on its own. If it took a horizontal part that fails
// to read for one that is absent, the caller would get half of the definition and no error. The
// cases cover the bare pair, the wrapped pair and XML.
TEST(CompoundReader, DoesNotPassWithoutItsBrokenHorizontalPart) {
  // A negative axis spoils the spheroid, three levels below the projected system, so the error has
  // to travel all the way up.
  const std::string broken = Replaced(kProjcsWkt, "6378137.0", "-1");
  ExpectRefusals({
      {KX_TYPE_HVCOORDSYS, broken + "," + kVertcsWkt, KX_ERR_WKT_AXIS},
      {KX_TYPE_HVCOORDSYS, "HVCOORDSYS[\"x\"," + broken + "," + kVertcsWkt + "]", KX_ERR_WKT_AXIS},
      {KX_TYPE_HVCOORDSYS, Replaced(Xml(kProjcsWkt + "," + kVertcsWkt), "Transverse", "No"),
       KX_ERR_ARG_PROJECTION},
  });
}

TEST(CompoundReader, StillForgivesABareVerticalPartAndMetadata) {
  // VERTCS with a name but no datum or unit is dropped, and the horizontal system is returned
  // alone.
  EXPECT_EQ(Written(Read<kx_hvcoordsys>(kProjcsWkt + ",VERTCS[\"x\"]").get()), kProjcsWkt);
  const std::string bare = kProjcsWkt + "," + kVertcsWkt;
  // The same empty metadata clause makes a lone GEOGCS fail, but in a compound it is only left
  // out.
  EXPECT_EQ(Written(Read(With(bare, "METADATA[\"x\"]")).get()), bare);
}

TEST(XmlWriter, KeepsUnitTextsThatAreNotAscii) {
  // The longest strings that leave room for the terminator. This character takes three bytes in
  // UTF-8, so the text in XML is three times as long as its count of characters, and a buffer
  // sized by characters would cut it.
  const std::u16string display(KX_NAME_MAX - 1, u'尺');
  const std::u16string abbreviation(KX_ABBREVIATION_MAX - 1, u'尺');
  const OwnedObject unit(UnitFamily<kx_linunit>::NewErrExtW("Shaku", display.c_str(), u"",
                                                            abbreviation.c_str(), 0.3, nullptr));
  const auto copy = Read<kx_linunit>(Written(unit.get(), KX_OPT_XML | KX_OPT_UNIT_STRINGS));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->display, display);
  EXPECT_EQ(copy->abbreviation, abbreviation);
}

// Bytes that form no valid UTF-8 are taken one at a time as Latin-1, so 0xfc becomes ü. The three
// bytes ed a0 bd would encode a surrogate, which UTF-8 forbids, and so become three characters.
// The valid é between them stays one letter, and the lone c3 before the quote becomes Ã.
TEST(XmlWriter, TakesBytesThatAreNoUtf8ForLatin1) {
  const auto datum = Read("VDATUM[\"K\xfcste \xb0 \xed\xa0\xbd é \xc3\"]");
  const auto copy = Read(Written(datum.get(), KX_OPT_XML));
  ASSERT_TRUE(copy);
  EXPECT_STREQ(copy->name, "Küste ° í\u00a0½ é Ã");
}

// Some definitions are changed on reading, but only if they match closely and are the whole text.
// Inside a larger definition they stay as written, since the outer object is then what was asked
// for.
TEST(Corrections, ApplyToAWholeTextAndNotToItsParts) {
  const std::string datum =
      R"(DATUM["D_Hong_Kong_1963",SPHEROID["International_1924",6378388.0,297.0]])";
  EXPECT_STREQ(Read<kx_hvdatum>(datum)->name, "D_Hong_Kong_1963_67");
  // With another flattening the name is left alone, so the name by itself does not trigger the
  // change.
  EXPECT_STREQ(Read<kx_datum>(Replaced(datum, "297.0", "298.0"))->name, "D_Hong_Kong_1963");
  EXPECT_STREQ(Read<kx_geogcs>(Replaced(kGeogcsWkt, kDatumWkt, datum))->datum->name,
               "D_Hong_Kong_1963");

  const std::string carthage =
      Replaced(Replaced(kGeogcsWkt, "GCS_WGS_1984", "GCS_Carthage"), "D_WGS_1984", "D_Carthage");
  EXPECT_STREQ(Read(carthage)->name, "GCS_Carthage");
  // Here the unit decides: the same system in degrees keeps its name, in grads it gets a suffix.
  EXPECT_STREQ(Read(Replaced(carthage, kDegreeWkt, R"(UNIT["Grad",0.01570796326794897])"))->name,
               "GCS_Carthage_Grad");

  const std::string grid =
      R"(PROJCS["British_National_Grid",GEOGCS["GCS_OSGB_1936",DATUM["D_OSGB_1936",)"
      R"(SPHEROID["Airy_1830",6377563.396,299.3249646]],PRIMEM["Greenwich",0.0],)"
      R"(UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],)"
      R"(PARAMETER["False_Easting",400000.0],PARAMETER["False_Northing",-100000.0],)"
      R"(PARAMETER["Central_Meridian",-2.0],PARAMETER["Scale_Factor",0.9996012717],)"
      R"(PARAMETER["Latitude_Of_Origin",49.0],UNIT["Meter",1.0]])";
  // The scale factor differs only in its last digits, 0.999601272 for 0.9996012717, and reading
  // brings back the longer value.
  const std::string rounded = Replaced(grid, "0.9996012717", "0.999601272");
  EXPECT_EQ(Written(Read<kx_hvcoordsys>(rounded).get()), grid);
  // Another latitude makes it a different grid, and a wrapper makes it a part. Both must keep the
  // rounded factor.
  for (const std::string& other :
       {Replaced(rounded, "49.0", "50.0"), "HVCOORDSYS[\"x\"," + rounded + "]"}) {
    EXPECT_EQ(Written(Read(other).get()), other);
  }
}

// The object carries the canonical name and also remembers the spelling it was read with. By
// default that spelling is written back; the option asks for the canonical one.
TEST(Synonyms, AreUnderstoodAndWrittenBackInBothForms) {
  const std::string wkt = R"(UNIT["Degrees",0.0174532925199433])";
  const auto unit = Read<kx_angunit>(wkt);
  EXPECT_STREQ(unit->name, "Degree");
  EXPECT_EQ(Written(unit.get()), wkt);
  EXPECT_EQ(Written(unit.get(), KX_OPT_CANONICAL_NAMES), kDegreeWkt);
  // The 15 digits in the text are not the exact double for a degree. Under the canonical name the
  // factor is replaced by the exact one, under a synonym the value from the text is kept.
  EXPECT_NE(unit->factor, kRadiansPerDegree) << "only the canonical name snaps";
  EXPECT_EQ(Read<kx_angunit>(kDegreeWkt)->factor, kRadiansPerDegree);
  // UNIT does not say whether it is angular or linear, so here the name, itself a synonym, settles
  // the kind.
  EXPECT_EQ(Read(R"(UNIT["Meters",1.0])")->kind, KX_TYPE_LINUNIT);

  // The parameter is exchanged along with the projection, because a parameter the projection does
  // not take would be refused.
  const auto projcs = Read(Replaced(Replaced(kProjcsWkt, "Scale_Factor", "Standard_Parallel_1"),
                                    "Transverse_Mercator", "Albers_Conic_Equal_Area"));
  const std::string xml = Written(projcs.get(), KX_OPT_XML);
  EXPECT_THAT(xml, HasSubstr("Albers_Conic_Equal_Area"));
  EXPECT_TRUE(kx_object_eq(projcs.get(), Read(xml).get()));
}

TEST(Synonyms, AreAlsoTheLooseSpellingsOfParameters) {
  const std::string loose = Replaced(kProjcsWkt, "Central_Meridian", "central meridian");
  for (const std::string& text :
       {loose, Replaced(Xml(kProjcsWkt), "Central_Meridian", "central meridian")}) {
    const auto projcs = Read<kx_projcs>(text);
    // The slot is found by meaning and not by spelling, so the loose name must land in the same
    // place as the canonical one.
    const kx_parameter* meridian = kx_projcs_parameters(projcs.get())[KX_SLOT_CENTRAL_MERIDIAN];
    EXPECT_STREQ(meridian->name, "Central_Meridian");
    EXPECT_EQ(Written(projcs.get()), loose);
    EXPECT_EQ(Written(projcs.get(), KX_OPT_CANONICAL_NAMES), kProjcsWkt);
  }
  // A name without a canonical partner must come through the canonical option unchanged.
  const std::string dataset = R"(PARAMETER["dataset_old",0.0])";
  EXPECT_EQ(Written(Read(dataset).get(), KX_OPT_CANONICAL_NAMES), dataset);
}

// Names can be written as an authority spells them. The reader has to be told the same authority
// to lead "WGS 84" back to the canonical name.
TEST(Synonyms, FollowTheNamingAuthority) {
  const auto geogcs = Read(kGeogcsWkt);
  for (const uint32_t form : {0u, uint32_t{KX_OPT_XML}}) {
    const std::string text = Written(geogcs.get(), form, "EPSG");
    EXPECT_THAT(text, HasSubstr("\"WGS 84\""));
    const OwnedObject back(kx_geogcs_from_string_auth(text.c_str(), "EPSG"));
    EXPECT_EQ(Written(back.get(), KX_OPT_CANONICAL_NAMES), kGeogcsWkt);
  }
}

TEST(Writer, OptionsReachTheTopOrEveryObject) {
  const std::string clauses = R"(DISPNAME["D"],AUTHORITY["EPSG",1])";
  const std::string plain = With(kGeogcsWkt, kMetadataWkt);
  const std::string top = With(plain, clauses);
  // Both the outer system and the spheroid deep inside carry the clauses, which lets the options
  // for the top and for all objects give different texts.
  const std::string all = Replaced(top, kSpheroidWkt, With(kSpheroidWkt, clauses));
  const auto geogcs = Read(all);
  constexpr uint32_t kTop = KX_OPT_AUTHORITY_TOP | KX_OPT_DISPNAME_TOP;
  constexpr uint32_t kAll = KX_OPT_AUTHORITY_ALL | KX_OPT_DISPNAME_ALL;
  // Setting the top and all options together writes neither clause, the same as setting none of
  // them.
  const std::pair<uint32_t, std::string> cases[] = {
      {0, plain}, {kTop, top}, {kAll, all}, {kTop | kAll, plain}, {KX_OPT_NO_METADATA, kGeogcsWkt}};
  for (const auto& [options, text] : cases) {
    EXPECT_EQ(Written(geogcs.get(), options), text);
    // The options restrict the XML, and the second writing shows all that survived in it. Equal
    // texts mean that XML leaves out exactly what WKT does.
    EXPECT_EQ(Written(Read(Written(geogcs.get(), options | KX_OPT_XML)).get(), kAll), text);
  }
}

// A bare compound is two definitions joined by a comma with no wrapper, so options for the top
// apply to both parts.
TEST(Writer, EachPartOfABareCompoundIsOutermost) {
  const std::string authority = R"(AUTHORITY["EPSG",1])";
  const std::string bare = With(kGeogcsWkt, authority) + "," + With(kVertcsWkt, authority);
  const auto compound = Read(bare);
  EXPECT_EQ(Written(compound.get(), KX_OPT_AUTHORITY_TOP), bare);
  // The line break between the two parts must not leave a line that holds only a tab.
  EXPECT_THAT(Written(compound.get(), KX_OPT_INDENT_TABS), Not(HasSubstr("\n\t\n")));

  // With a code of its own the compound can no longer be written bare. It gets a wrapper with an
  // empty name, and its parts, now inside, lose their authority clauses under the option for the
  // top.
  kx_hvcoordsys_set_codes(compound.get(), 7, 0, 0, "EPSG", "");
  EXPECT_EQ(Written(compound.get(), KX_OPT_AUTHORITY_TOP),
            "HVCOORDSYS[\"\"," + kGeogcsWkt + "," + kVertcsWkt + ",AUTHORITY[\"EPSG\",7]]");
}

// The return value is 0 when the text fits and otherwise its length without the terminator, so a
// caller can allocate that length plus one and call again.
TEST(Writer, GivesTheWholeTextOrItsLength) {
  const auto projcs = Read(kProjcsWkt);
  for (const uint32_t options : {0u, KX_WKT_INDENT_SPACES, uint32_t{KX_OPT_XML}}) {
    const std::string text = Written(projcs.get(), options);
    const int length = static_cast<int>(text.size());
    // The last size holds all characters but not the terminator and must count as too small. A
    // text that does not fit leaves an empty string, not a cut one.
    for (const int size : {1, length / 2, length}) {
      std::vector<char> buffer(size, 'x');
      EXPECT_EQ(kx_projcs_to_string_opts_len(projcs.get(), options, size, buffer.data()), length);
      EXPECT_STREQ(buffer.data(), "");
    }
    std::vector<char> buffer(length + 1, 'x');
    // A size of 0 only asks for the length and must not touch the buffer, not even for a
    // terminator.
    EXPECT_EQ(kx_projcs_to_string_opts_len(projcs.get(), options, 0, buffer.data()), length);
    EXPECT_EQ(buffer[0], 'x');
    EXPECT_EQ(kx_projcs_to_string_opts_len(projcs.get(), options, length + 1, buffer.data()), 0);
    // Comparing with a std::string compares the characters up to the terminator, not the pointers.
    EXPECT_EQ(buffer.data(), text);
  }
}

TEST(Writer, KeepsAUnitWithLongDisplayStrings) {
  const auto geogcs = Read<kx_geogcs>(kGeogcsWkt);
  // Each euro sign takes three bytes in UTF-8, so the two strings of 79 characters come to 474
  // bytes in one clause.
  const std::u16string wide(79, u'€');
  const OwnedObject unit(kx_angunit_new_ext_w("Degree", wide.c_str(), wide.c_str(), u"°", 0.5));
  const OwnedObject changed(kx_geogcs_change_unit(geogcs.get(), unit.get()));
  const auto back = Read<kx_geogcs>(Written(changed.get(), KX_OPT_UNIT_STRINGS));
  ASSERT_TRUE(back);
  EXPECT_EQ(back->angunit->plural, wide);
  EXPECT_EQ(back->angunit->abbreviation, std::u16string(u"°"));
}

// The name holds quotes that would close the string early and let an AUTHORITY clause follow. The
// writer turns them into apostrophes, so the whole name is read back as one string.
TEST(Writer, AQuoteInANameCannotAddClauses) {
  const OwnedObject datum(kx_vdatum_new(R"(x",AUTHORITY["EPSG",1],"y)"));
  const auto back = Read(Written(datum.get()));
  ASSERT_TRUE(back);
  EXPECT_STREQ(back->name, "x',AUTHORITY['EPSG',1],'y");
}

TEST(Writer, ACutNameIsStillWellFormedXml) {
  kx_err err;
  // 78 letters and the two bytes of é make 80 bytes, so the cut can fall inside the last letter.
  // Half a letter would make the XML invalid. The name is reported as too long, yet the shortened
  // datum is expected to be usable.
  const OwnedObject datum(kx_vdatum_new_errext((std::string(78, 'a') + "é").c_str(), &err));
  EXPECT_EQ(err.code, KX_ERR_ARG_NAME_TOO_LONG);
  EXPECT_TRUE(kx_vdatum_eq(datum.get(), Read(Written(datum.get(), KX_OPT_XML)).get()));
}

TEST(Xml, HasItsFixedForm) {
  // With indentation each level adds one blank and the text ends in a line break; without it the
  // element stays on one line. The authority version was not in the WKT and is filled in on
  // writing.
  EXPECT_EQ(Xml(With(kVertcsWkt, R"(DISPNAME["Hé"],AUTHORITY["EPSG",7])"),
                KX_OPT_AUTHORITY_TOP | KX_OPT_DISPNAME_TOP | KX_OPT_INDENT_SPACES),
            "<VERTCS name=\"Harbour\">\n"
            " <VDATUM name=\"Harbour_Datum\"/>\n"
            " <LINUNIT name=\"Meter\" factor=\"1.0\"/>\n"
            " <PARAMETER name=\"Vertical_Shift\" value=\"2.5\"/>\n"
            " <PARAMETER name=\"Direction\" value=\"-1.0\"/>\n"
            " <DISPNAME uname=\"Hé\"/>\n"
            " <AUTHORITY authname=\"EPSG\" authcode=\"7\" authver=\"8.4.0\"/>\n"
            "</VERTCS>\n");
  EXPECT_EQ(Xml(kSpheroidWkt),
            R"(<SPHEROID name="WGS_1984" axis="6378137.0" flattening="298.257223563"/>)");
  // The empty string gets no attribute, and the third string is left out as well.
  EXPECT_EQ(Xml(R"(UNIT["Rod",5.0,"rod","","x","rd"])", KX_OPT_UNIT_STRINGS),
            R"(<UNIT name="Rod" display="rod" abbr="rd" factor="5.0"/>)");
  // Element and attribute names are matched without regard to case, and single quotes are
  // accepted. Attributes that were not given come back with their defaults.
  EXPECT_EQ(Written(Read("<metadata LLON='1' slat='2' rlon='3' nlat='4'/>").get(), KX_OPT_XML),
            R"(<METADATA name="" llon="1.0" slat="2.0" rlon="3.0" nlat="4.0" primem="0.0" )"
            R"(factor="0.0174532925199433" accuracy="999.0" areacode="0"/>)");
}

TEST(Xml, SaysWhyItRefuses) {
  const std::string projcs = Xml(kProjcsWkt);
  // Ranges are checked as in WKT, but some codes differ: a longitude of 181 is reported as a bad
  // argument here. A document is also refused for its size alone, as the 64 KiB comment before a
  // sound element shows.
  ExpectRefusals({
      {0, "<a><b></a>", KX_ERR_XML_INVALID_STRING},
      {0, "<!--" + std::string(64 * 1024, ' ') + "-->" + projcs, KX_ERR_XML_INVALID_STRING},
      {0, "<nonesuch/>", KX_ERR_XML_TYPE},
      {KX_TYPE_VERTCS, projcs, KX_ERR_XML_TYPE},
      {KX_TYPE_HVCOORDSYS, Xml(kDatumWkt), KX_ERR_XML_TYPE},
      {0, "<unit/>", KX_ERR_WKT_MISSING_FACTOR},
      {0, "<spheroid axis='1'/>", KX_ERR_WKT_MISSING_FLATTENING},
      {0, "<parameter value='1e999'/>", KX_ERR_WKT_MISSING_PARAMETER_VALUE},
      {0, "<primem longitude='181'/>", KX_ERR_ARG_LONGITUDE},
      {0, "<authority authname='EPSG'/>", KX_ERR_WKT_MISSING_AUTHORITY_CODE},
      {0, "<metadata llon='1'/>", KX_ERR_WKT_MISSING_EXTENT},
      {0, "<dispname/>", KX_ERR_ARG_DISPNAME},
      {0, "<datum><spheroid/></datum>", KX_ERR_ARG_SPHEROID},
      // The sound children behind the duplicate must not wipe the error out.
      {0, Replaced(projcs, "<PRIMEM", Xml(kDatumWkt) + "<PRIMEM"), KX_ERR_ARG_GEOGCS},
      {0, Replaced(projcs, "<PROJECTION", Xml(kGeogcsWkt) + "<PROJECTION"),
       KX_ERR_WKT_DUPLICATE_GEOGCS},
      {0, Replaced(projcs, "Scale_Factor", "False_Easting"), KX_ERR_WKT_DUPLICATE_PARAMETER},
      {0, Replaced(projcs, "value=", "worth="), KX_ERR_WKT_MISSING_PARAMETER_VALUE},
      // It would act as the false easting, whose slot it shares.
      {0, Replaced(projcs, "False_Easting", "X_Axis_Translation"), KX_ERR_XML_PARAMETER},
  });
}

TEST(Xml, ConvertersKeepToTheirKind) {
  // The type that was asked for wins over the name: Meter read as an angular unit stays angular,
  // although it is linear when the text decides.
  EXPECT_EQ(Read<kx_angunit>("<UNIT name='Meter' factor='1'/>")->kind, KX_TYPE_ANGUNIT);
  const auto geogcs = Read(kGeogcsWkt);
  // A system of the wrong kind gives null and not an element of another type.
  EXPECT_EQ(kx_pxml_projcs_to_xd(geogcs.get()), nullptr);
  const XmlTree element(kx_pxml_coordsys_to_xd(geogcs.get()));
  kx_err err;
  // The element stays with its owner and can be converted again, as the next call does.
  const OwnedObject back(kx_pxml_xd_to_coordsys(element.get(), nullptr, &err));
  EXPECT_TRUE(kx_object_eq(geogcs.get(), back.get()));
  EXPECT_EQ(kx_pxml_xd_to_hvdatum(element.get(), nullptr, &err), nullptr);
  EXPECT_EQ(err.code, KX_ERR_WKT_OBJECT_TYPE);
}

// Whatever the text, there is a reason or an object that can be written and read again.
bool ReadsOrSaysWhy(uint32_t kind, const std::string& text) {
  kx_err err;
  const auto object = ReadAs(kind, text, &err);
  if (object) {
    const std::string written = Written(object.get(), kEverything | KX_OPT_XML);
    EXPECT_EQ(written.front(), '<') << text;
    // The kinds are bits, and a wanted kind may cover several, so one in common is enough. A kind
    // of 0 would fail here, so callers must pass a real one.
    EXPECT_TRUE(kx_object_type(object.get()) & kind) << text;
  } else {
    EXPECT_NE(err.code, 0) << text;
  }
  // Runs the same text without a record, since reporting through a null pointer is where broken
  // input could crash.
  ReadAs(kind, text);
  return static_cast<bool>(object);
}

// Ends one character before the whole text. Without its last character the outermost element is
// not closed, so no prefix is well formed.
TEST(HostileText, NoPrefixOfXmlIsRead) {
  for (const auto& [kind, wkt] : AllSamples()) {
    const std::string xml = Xml(wkt, kEverything);
    for (size_t length = 0; length < xml.size(); ++length) {
      EXPECT_FALSE(ReadsOrSaysWhy(kind, xml.substr(0, length))) << xml.substr(0, length);
    }
  }
}

TEST(HostileText, NoPrefixOfWktPassesForAnotherDefinition) {
  // Moves the linear unit ahead of the given keyword. With the unit already read, a text cut among
  // the parameters has all its required clauses and could pass for a system with fewer parameters.
  const auto unitFirst = [](const std::string& wkt, const std::string& before) {
    return Replaced(Replaced(wkt, "," + kMeterWkt, ""), before, kMeterWkt + "," + before);
  };
  std::vector<SampleDefinition> samples = AllSamples();
  samples.push_back({KX_TYPE_PROJCS, unitFirst(kProjcsWkt, "PROJECTION")});
  samples.push_back({KX_TYPE_HVCOORDSYS, kVertcsWkt + "," + kGeogcsWkt});
  samples.push_back({KX_TYPE_HVCOORDSYS,
                     "COMPD_CS[\"x\"," + kGeogcsWkt + "," + unitFirst(kVertcsWkt, "PARA") + "]"});
  for (const auto& [kind, wkt] : samples) {
    const auto whole = ReadAs(kind, wkt);
    ASSERT_TRUE(whole) << wkt;
    for (size_t length = 0; length < wkt.size(); ++length) {
      const std::string prefix = wkt.substr(0, length);
      // Nothing tells the first system of a bare compound from one that stands alone.
      const auto isAlone = [&](const std::string& lone) {
        return prefix == lone || prefix + "]" == lone;
      };
      if (isAlone(kGeogcsWkt) || isAlone(kProjcsWkt) || isAlone(kVertcsWkt)) continue;
      ReadsOrSaysWhy(kind, prefix);
      for (const uint32_t wanted : {0u, kind}) {
        const auto part = ReadAs(wanted, prefix);
        if (!part) continue;
        // A prefix may be accepted only if nothing but closing brackets was lost, so it must equal
        // the whole.
        EXPECT_TRUE(kx_object_eq(whole.get(), part.get())) << prefix;
        // A cut number is still a number: 0.30 could be the start of 0.3048. Only a closed clause
        // shows that its values are complete.
        EXPECT_EQ(prefix.back(), ']');
      }
    }
  }
}

TEST(HostileText, RandomDamage) {
  // Delimiters of both forms, characters that occur in numbers, and two bytes that are not valid
  // UTF-8 on their own.
  constexpr std::string_view kPoison = "[]()\",\\<>/&'=-e0 \xff\xc3";
  // The fixed seed repeats the same damage on the next run, so a failure can be found again.
  std::mt19937 random(1);
  int refused = 0;
  int read = 0;
  for (const auto& [kind, wkt] : AllSamples()) {
    for (const std::string& sound : {wkt, Xml(wkt, kEverything)}) {
      for (int round = 0; round < 300; ++round) {
        std::string text = sound;
        // One to three wounds. The loop ends when the text has become empty, as the remainder by
        // its size below would then divide by zero.
        for (int wounds = 1 + random() % 3; wounds > 0 && !text.empty(); --wounds) {
          const size_t at = random() % text.size();
          switch (random() % 3) {
            case 0:
              text[at] = kPoison[random() % kPoison.size()];
              break;
            case 1:
              text.erase(at, random() % 20);
              break;
            default:
              // Inserts up to 119 characters of the sound text, which doubles clauses and nests
              // them in odd places while their syntax stays plausible.
              text.insert(at, sound.substr(random() % sound.size(), random() % 120));
          }
        }
        ++(ReadsOrSaysWhy(kind, text) ? read : refused);
      }
    }
  }
  // Both counts guard the test itself: if nearly all texts were refused early, the code behind the
  // tokenizer would hardly be reached.
  EXPECT_GT(read, 1000) << "the damage must not always stop at the tokenizer";
  EXPECT_GT(refused, 1000);
}

TEST(HostileText, DeepNesting) {
  const auto repeated = [](const std::string& piece, int count) {
    std::string text;
    while (count-- > 0) text += piece;
    return text;
  };
  // Each depth meets another limit. 120 levels are parsed and lack a datum, 400 levels are only
  // 2800 characters but too many tokens, and 100000 levels are too long as a text. The XML is
  // balanced, so it is its size or depth that has it refused, and no case may exhaust the stack.
  ExpectRefusals({
      {0, repeated("GEOGCS[", 120), KX_ERR_WKT_MISSING_DATUM},
      {0, repeated("GEOGCS[", 400), KX_ERR_WKT_TOO_MANY_TOKENS},
      {0, repeated("GEOGCS[", 100000), KX_ERR_WKT_TOO_LONG},
      {0, repeated("<GEOGCS>", 100000) + repeated("</GEOGCS>", 100000), KX_ERR_XML_INVALID_STRING},
  });
}

}  // namespace
}  // namespace tabrinx
