// Definitions of every kind as the library writes them, and shorthands for reading and writing.
#pragma once

#include <string>
#include <vector>

#include "coordsys/objects/objects.h"
#include "coordsys/runtime/errors.h"

namespace tabrinx {

// The larger constants contain the smaller ones letter for letter, so a test can exchange a part
// by searching for that part's constant. Editing a piece here changes the definitions built on it.
inline const std::string kSpheroidWkt = R"(SPHEROID["WGS_1984",6378137.0,298.257223563])";
inline const std::string kDatumWkt = R"(DATUM["D_WGS_1984",)" + kSpheroidWkt + "]";
inline const std::string kGreenwichWkt = R"(PRIMEM["Greenwich",0.0])";
inline const std::string kDegreeWkt = R"(UNIT["Degree",0.0174532925199433])";
inline const std::string kMeterWkt = R"(UNIT["Meter",1.0])";
inline const std::string kGeogcsWkt =
    R"(GEOGCS["GCS_WGS_1984",)" + kDatumWkt + "," + kGreenwichWkt + "," + kDegreeWkt + "]";
// Tests cut into this text by pattern: "Northing\",0" becomes "Northing\",7" and leaves ".0"
// behind, giving 7.0. Keep the number format and the single metre unit at the end.
inline const std::string kProjcsWkt =
    R"(PROJCS["WGS_1984_UTM_Zone_33N",)" + kGeogcsWkt +
    R"(,PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],)"
    R"(PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",15.0],)"
    R"(PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],)" +
    kMeterWkt + "]";
inline const std::string kVertcsWkt =
    R"(VERTCS["Harbour",VDATUM["Harbour_Datum"],PARAMETER["Vertical_Shift",2.5],)"
    R"(PARAMETER["Direction",-1.0],)" +
    kMeterWkt + "]";
inline const std::string kMetadataWkt =
    R"(METADATA["World",-180.0,-90.0,180.0,90.0,0.0,0.0174532925199433,0.1,1262])";

// Differs from kGeogcsWkt in its name, datum and spheroid, so exchanging the two ends of a
// transformation is visible.
inline const std::string kOldGeogcsWkt =
    R"(GEOGCS["GCS_Old",DATUM["D_Old",SPHEROID["Old",6378388.0,297.0]],)" + kGreenwichWkt + "," +
    kDegreeWkt + "]";
// The dataset is named by the parameter's name, after "Dataset_"; the number behind it is just
// 0.0.
inline const std::string kGeogtranWkt = R"(GEOGTRAN["Old_To_New",)" + kOldGeogcsWkt + "," +
                                        kGeogcsWkt +
                                        R"(,METHOD["NTv2"],PARAMETER["Dataset_old",0.0]])";
// The leading GEOGCS is optional: the text still reads without it, or with a PROJCS in its place.
// The two VERTCS that follow differ in name, datum and unit.
inline const std::string kVerttranWkt =
    R"(VERTTRAN["Harbour_To_Sea",)" + kGeogcsWkt + "," + kVertcsWkt +
    R"(,VERTCS["Up",VDATUM["Sea"],UNIT["Foot",0.3048]],VTMETHOD["VTGridFile"],)"
    R"(PARAMETER["Interpolation_Type",3.9],PARAMETER["Dataset_sea",0.0]])";
// The count comes before the values and has to match them: six here, and a 5 in its place is
// refused.
inline const std::string kArrayWkt = R"(ARRAY["Coefficients",6,2.0,0.0,10.0,0.0,2.0,-5.5])";
inline const std::string kAdjhcsWkt = R"(ADJHCS["Site",)" + kProjcsWkt +
                                      R"(,HTMETHOD["Affine_Parametric"],)" + kArrayWkt + "," +
                                      kMeterWkt + "]";

// The options under which a writer leaves nothing out.
inline constexpr uint32_t kEverything =
    KX_OPT_AUTHORITY_ALL | KX_OPT_AUTHORITY_VERSION | KX_OPT_DISPNAME_ALL;

// `clause` with `inner` as its last element.
inline std::string With(const std::string& clause, const std::string& inner) {
  // Drops the last character, which must be the closing bracket, and puts it back after `inner`.
  // METHOD["X"] with DISPNAME["Y"] gives METHOD["X",DISPNAME["Y"]]. For a list of clauses, the
  // last one receives `inner`.
  return clause.substr(0, clause.size() - 1) + "," + inner + "]";
}

// `text` with the first `from` replaced. Throws when there is none.
inline std::string Replaced(std::string text, const std::string& from, const std::string& to) {
  // A failed search gives npos, for which replace() throws std::out_of_range, so a pattern that no
  // longer fits stops the test instead of leaving the text as it was. `text` is a copy; the shared
  // constants stay untouched.
  return text.replace(text.find(from), from.size(), to);
}

struct SampleDefinition {
  uint32_t kind;
  std::string wkt;  // as written under kEverything
};

// Some kinds appear twice for a second form: a spheroid with 0.0 as its last number, and a
// HVCOORDSYS written as two bare systems with no name around them.
inline std::vector<SampleDefinition> SampleDefinitions() {
  const std::string authority = R"(AUTHORITY["EPSG",4326,"9.1"])";
  // Commas, brackets, XML's special characters and letters of two and four UTF-8 bytes, all inside
  // quotes, where a reader must not split and an XML writer must escape.
  const std::string dispname = R"(DISPNAME["Zürich <a,b> & [c] 😀"])";
  const std::string described = dispname + "," + authority;
  // The metadata has an authority of its own, inside its brackets, apart from the one that belongs
  // to the system around it.
  const std::string full = With(kMetadataWkt, authority) + "," + described;
  return {
      {KX_TYPE_AUTHORITY, authority},
      {KX_TYPE_DISPNAME, dispname},
      {KX_TYPE_METADATA, With(kMetadataWkt, authority)},
      {KX_TYPE_ANGUNIT, With(kDegreeWkt, described)},
      {KX_TYPE_LINUNIT, R"(UNIT["Foot_US",0.3048006096012192])"},
      {KX_TYPE_UNIT, R"(UNIT["Cubit",0.4572])"},
      {KX_TYPE_AREAUNIT, R"(AREAUNIT["Hectare",10000.0])"},
      {KX_TYPE_TIMEUNIT, R"(TIMEUNIT["Year",31556925.445])"},
      {KX_TYPE_SPHEROID, With(kSpheroidWkt, described)},
      {KX_TYPE_SPHEROID, R"(SPHEROID["Ball",6371000.0,0.0])"},
      {KX_TYPE_PRIMEM, R"(PRIMEM["Paris",2.337229166666667])"},
      {KX_TYPE_DATUM, With(kDatumWkt, described)},
      {KX_TYPE_VDATUM, With(R"(VDATUM["Harbour_Datum"])", described)},
      {KX_TYPE_PARAMETER, R"(PARAMETER["Dataset_grids/conus",0.0])"},
      {KX_TYPE_PROJECTION, With(R"(PROJECTION["Albers"])", described)},
      {KX_TYPE_METHOD, With(R"(METHOD["Molodensky"])", described)},
      {KX_TYPE_VTMETHOD, With(R"(VTMETHOD["EGM96"])", described)},
      {KX_TYPE_HTMETHOD, With(R"(HTMETHOD["Affine_Parametric"])", described)},
      {KX_TYPE_ARRAY, With(kArrayWkt, dispname)},
      {KX_TYPE_GEOGCS, With(kGeogcsWkt, full)},
      {KX_TYPE_GEOXYZCS, R"(GEOXYZCS["Centre",)" + kGeogcsWkt + "," + kMeterWkt + "," + full + "]"},
      {KX_TYPE_VERTCS, R"(VERTCS["Ellipsoidal",)" + kDatumWkt + "," + kMeterWkt + "," + full + "]"},
      {KX_TYPE_HVCOORDSYS, R"(HVCOORDSYS["Both",)" + kGeogcsWkt + "," +
                               R"(VERTCS["Up",VDATUM["Sea"],UNIT["Foot",0.3048]],)" + full + "]"},
      {KX_TYPE_HVCOORDSYS, kGeogcsWkt + R"(,VERTCS["Up",VDATUM["Sea"],UNIT["Foot",0.3048]])"},
  };
}

// These hold parameters, which have an authority without being given one.
inline std::vector<SampleDefinition> SamplesWithParameters() {
  return {{KX_TYPE_PROJCS, With(kProjcsWkt, kMetadataWkt)},
          {KX_TYPE_VERTCS, kVertcsWkt},
          {KX_TYPE_GEOGTRAN, With(kGeogtranWkt, kMetadataWkt)},
          {KX_TYPE_VERTTRAN, With(kVerttranWkt, kMetadataWkt)},
          {KX_TYPE_ADJHCS, kAdjhcsWkt},
          {KX_TYPE_HVCOORDSYS, kProjcsWkt + "," + kVertcsWkt},
          {KX_TYPE_HVCOORDSYS, R"(HVCOORDSYS["Both",)" + kProjcsWkt + "," + kVertcsWkt + "]"}};
}

inline std::vector<SampleDefinition> AllSamples() {
  std::vector<SampleDefinition> all = SampleDefinitions();
  for (const SampleDefinition& sample : SamplesWithParameters()) all.push_back(sample);
  return all;
}

template <class T = kx_object>
OwnedObject<T> Read(const std::string& text, kx_err* err = nullptr) {
  // The returned object owns what was read and is empty when the text is refused. `T` picks the
  // family whose reader is called; `err` may be null.
  return OwnedObject<T>(Family<T>::FromStringErr(text.c_str(), err));
}

// The text, or the writer's result in brackets when there is none.
inline std::string Written(const kx_object* object, uint32_t options = 0,
                           const char* auth = nullptr) {
  // The fill shows a missing terminator: c_str() is read up to the first zero byte, so without one
  // the x's would end up in the result. A failure gives a text such as "(-1)", which no definition
  // equals.
  std::string text(4 * KX_BUFFER_MAX, 'x');
  const int result =
      kx_object_to_string_ext(object, auth, options, static_cast<int>(text.size()), text.data());
  return result == 0 ? text.c_str() : "(" + std::to_string(result) + ")";
}

}  // namespace tabrinx
