/*
 * Describes the entries as data: a table of fields for each kind gives the XML name, the type, the
 * place in kx_dbrec and the error for a refused value. LayoutOf picks the table for a kind and
 * record type, and ParametersOf gives the parameter slots, which no table lists. The rows stand in
 * the order of writing, so moving one changes the files. The reader relies on that order too: a
 * described code comes before its kind word, and a dataset comes last.
 */
#include "coordsys/database/flat_file/entry_layout.h"

#include <algorithm>

namespace tabrinx {
namespace {

using enum FieldType;

// The offset and the size of a member of the value block.
#define AT(member) offsetof(kx_dbrec, values.member), sizeof(kx_dbrec::values.member)

constexpr EntryField kCodeField = {"macro", kOwnCode, AT(code)};
// Belongs to another object, whose kind is known only once the kind word of the same entry has
// been read; hence a type that the reader does not check at once.
constexpr EntryField kDescribedField = {"macro", kDescribedCode, AT(code)};
constexpr EntryField kNameField = {"name", kName, offsetof(kx_dbrec, name), KX_NAME_MAX};

constexpr EntryField kGeogcs[] = {
    kCodeField,
    kNameField,
    {"datum", kPart, AT(geogcs.datum), KX_TYPE_DATUM, KX_ERR_CODE_DATUM},
    {"primem", kPart, AT(geogcs.primem), KX_TYPE_PRIMEM, KX_ERR_CODE_PRIMEM},
    {"angunit", kUnit, AT(geogcs.angunit), KX_TYPE_ANGUNIT, KX_ERR_CODE_ANGUNIT},
};
constexpr EntryField kProjcs[] = {
    kCodeField,
    kNameField,
    {"geogcs", kPart, AT(projcs.geogcs), KX_TYPE_GEOGCS, KX_ERR_CODE_GEOGCS},
    {"projection", kListed, AT(projcs.projection), KX_TYPE_PROJECTION, KX_ERR_CODE_PROJECTION},
    {"linunit", kUnit, AT(projcs.linunit), KX_TYPE_LINUNIT, KX_ERR_CODE_LINUNIT},
};
constexpr EntryField kVertcs[] = {
    kCodeField,
    kNameField,
    {"hvdatum", kPart, AT(vertcs.hvdatum), KX_TYPE_HVDATUM, KX_ERR_CODE_HVDATUM},
    {"linunit", kUnit, AT(vertcs.linunit), KX_TYPE_LINUNIT, KX_ERR_CODE_LINUNIT},
};
constexpr EntryField kGeoxyzcs[] = {
    kCodeField,
    kNameField,
    {"geogcs", kPart, AT(geoxyzcs.geogcs), KX_TYPE_GEOGCS, KX_ERR_CODE_GEOGCS},
    {"linunit", kUnit, AT(geoxyzcs.linunit), KX_TYPE_LINUNIT, KX_ERR_CODE_LINUNIT},
};
// Either part may be 0, but not both. That rule spans two fields, so EntryReader::Finish keeps it.
constexpr EntryField kHvcoordsys[] = {
    kCodeField,
    kNameField,
    {"coordsys", kOptionalPart, AT(hvcoordsys.coordsys), KX_TYPE_COORDSYS, KX_ERR_CODE_COORDSYS},
    {"vertcs", kOptionalPart, AT(hvcoordsys.vertcs), KX_TYPE_VERTCS, KX_ERR_CODE_VERTCS},
};
constexpr EntryField kDatum[] = {
    kCodeField,
    kNameField,
    {"spheroid", kPart, AT(datum.spheroid), KX_TYPE_SPHEROID, KX_ERR_CODE_SPHEROID},
};
constexpr EntryField kVdatum[] = {kCodeField, kNameField};
// The dataset has to stay last: Objects and EntryReader::ReadParameter both find it by
// fields.back().
constexpr EntryField kGeogtran[] = {
    kCodeField,
    kNameField,
    {"geogcs1", kPart, AT(geogtran.geogcs1), KX_TYPE_GEOGCS, KX_ERR_CODE_GEOGCS},
    {"geogcs2", kPart, AT(geogtran.geogcs2), KX_TYPE_GEOGCS, KX_ERR_CODE_GEOGCS},
    {"method", kListed, AT(geogtran.method), KX_TYPE_METHOD, KX_ERR_CODE_METHOD},
    {"dataset", kDataset, AT(geogtran.dataset)},
};
// The "coordsys" part goes into the member `geogcs`. Whether it may be 0 depends on the method,
// which EntryReader::CheckVerticalMethod looks up.
constexpr EntryField kVerttran[] = {
    kCodeField,
    kNameField,
    {"coordsys", kOptionalPart, AT(verttran.geogcs), KX_TYPE_COORDSYS, KX_ERR_CODE_COORDSYS},
    {"vertcs1", kPart, AT(verttran.vertcs1), KX_TYPE_VERTCS, KX_ERR_CODE_VERTCS1},
    {"vertcs2", kPart, AT(verttran.vertcs2), KX_TYPE_VERTCS, KX_ERR_CODE_VERTCS2},
    {"vtmethod", kListed, AT(verttran.vtmethod), KX_TYPE_VTMETHOD, KX_ERR_CODE_VTMETHOD},
    {"dataset", kDataset, AT(verttran.dataset)},
};

// Angular and time units have no related unit, and so lack the last field.
template <uint32_t kRelatedKind>
constexpr EntryField kUnitRelatedTo[] = {
    kCodeField,
    kNameField,
    {"factor", kPositive, AT(unit.factor), KX_TYPE_NONE, KX_ERR_ENTRY_FACTOR},
    {"display", kWideText, AT(unit.display)},
    {"plural", kWideText, AT(unit.plural)},
    {"abbr", kWideText, AT(unit.abbreviation)},
    {"refcode", kOptionalPart, AT(unit.refcode), kRelatedKind, KX_ERR_ENTRY_UNIT_TYPE},
};
constexpr std::span<const EntryField> kLinunit = kUnitRelatedTo<KX_TYPE_AREAUNIT>;
constexpr std::span<const EntryField> kAreaunit = kUnitRelatedTo<KX_TYPE_LINUNIT>;
// Cuts the related unit off the end, which leaves six of the seven rows; so that row has to stay
// last.
constexpr std::span<const EntryField> kLoneUnit = kLinunit.first(kLinunit.size() - 1);
// Code, name and factor. A linear unit in a text file thus has three values or all seven.
constexpr size_t kRequiredUnitFields = 3;

constexpr EntryField kPrimem[] = {
    kCodeField,
    kNameField,
    {"longitude", kLongitude, AT(primem.longitude), KX_TYPE_NONE, KX_ERR_ENTRY_LONGITUDE},
};
constexpr EntryField kSpheroid[] = {
    kCodeField,
    kNameField,
    {"axis", kPositive, AT(spheroid.axis), KX_TYPE_NONE, KX_ERR_ENTRY_AXIS},
    {"flattening", kFlattening, AT(spheroid.flattening), KX_TYPE_NONE, KX_ERR_ENTRY_FLATTENING},
};
// KX_TYPE_ALL lets the kind word be any that the library knows. The rows below it have no error,
// as the reader never refuses their types.
constexpr EntryField kMetadata[] = {
    kDescribedField,
    kNameField,
    {"objtype", kKindWord, AT(metadata.kind), KX_TYPE_ALL, KX_ERR_ENTRY_OBJECT_NAME},
    {"llon", kNumber, AT(metadata.extent.llon)},
    {"slat", kNumber, AT(metadata.extent.slat)},
    {"rlon", kNumber, AT(metadata.extent.rlon)},
    {"nlat", kNumber, AT(metadata.extent.nlat)},
    {"primem", kNumber, AT(metadata.extent.primem)},
    {"factor", kNumber, AT(metadata.extent.factor)},
    {"accuracy", kNumber, AT(metadata.accuracy)},
    {"areacode", kInteger, AT(metadata.area_code)},
};
constexpr EntryField kAreainfo[] = {
    kDescribedField,
    {"cstype", kKindWord, AT(areainfo.kind), KX_TYPE_COORDSYS | KX_TYPE_VERTCS,
     KX_ERR_ENTRY_COORDSYS_TYPE},
    {"areaname", kWideText, AT(areainfo.display)},
    {"category", kWideText, AT(areainfo.folder)},
};

constexpr EntryField kChange[] = {
    {"old_code", kOldCode, AT(change.old_code)},
    {"new_code", kOwnCode, AT(change.new_code)},
};
constexpr EntryField kDeprecation[] = {
    {"code", kOwnCode, AT(status.code)},
    {"status", kStatus, AT(status.status), KX_TYPE_NONE, KX_ERR_ENTRY_STATUS},
};

constexpr EntryField kSynonymField = {"syn_name", kWholeText, AT(synonym.synonym)};
constexpr EntryField kCanonicalField = {"act_name", kWholeText, AT(synonym.canonical)};
constexpr EntryField kContextField = {"authority", kWholeText, AT(synonym.context)};
constexpr EntryField kMistakeField = {"mistake", kFlag, AT(synonym.mistake)};
// The formats differ in the order of the last two. In a text file the authority has to come last,
// because it is the one that may be missing.
constexpr EntryField kTextSynonym[] = {kSynonymField, kCanonicalField, kMistakeField,
                                       kContextField};
constexpr EntryField kXmlSynonym[] = {kSynonymField, kCanonicalField, kContextField, kMistakeField};

#undef AT

// All rows are required except a closing dataset, which a text file holds among the parameters:
// kGeogtran has six rows and requires five, while kGeogcs requires all of its five.
constexpr EntryLayout Objects(uint32_t kind, std::span<const EntryField> fields) {
  return {kind, KX_RECORD_OBJECT, fields, fields.size() - (fields.back().type == kDataset)};
}
constexpr EntryLayout Units(uint32_t kind, std::span<const EntryField> fields) {
  return {kind, KX_RECORD_OBJECT, fields, kRequiredUnitFields};
}

constexpr EntryLayout kObjectLayouts[] = {
    Objects(KX_TYPE_GEOGCS, kGeogcs),         Objects(KX_TYPE_PROJCS, kProjcs),
    Objects(KX_TYPE_VERTCS, kVertcs),         Objects(KX_TYPE_GEOXYZCS, kGeoxyzcs),
    Objects(KX_TYPE_HVCOORDSYS, kHvcoordsys), Objects(KX_TYPE_DATUM, kDatum),
    Objects(KX_TYPE_VDATUM, kVdatum),         Objects(KX_TYPE_GEOGTRAN, kGeogtran),
    Objects(KX_TYPE_VERTTRAN, kVerttran),     Units(KX_TYPE_ANGUNIT, kLoneUnit),
    Units(KX_TYPE_LINUNIT, kLinunit),         Units(KX_TYPE_TIMEUNIT, kLoneUnit),
    Units(KX_TYPE_AREAUNIT, kAreaunit),       Objects(KX_TYPE_PRIMEM, kPrimem),
    Objects(KX_TYPE_SPHEROID, kSpheroid),     Objects(KX_TYPE_METADATA, kMetadata),
    Objects(KX_TYPE_AREAINFO, kAreainfo),
};
// Stops the build when a kind is missing, added or moved on one side only. It also lets LayoutOf
// search the table without a test for a miss.
static_assert(std::ranges::equal(kObjectLayouts, kFlatFileKinds, {}, &EntryLayout::kind));

}  // namespace

// The kind selects the fields only for object records. The other three types have the same rows
// for every kind and carry the kind along for the check of their codes. The result is a copy, but
// its span points into the constant tables above and stays valid.
EntryLayout LayoutOf(uint32_t kind, uint32_t type, Notation notation) {
  switch (type) {
    case KX_RECORD_CHANGE:
      return {kind, type, kChange, std::size(kChange)};
    case KX_RECORD_STATUS:
      return {kind, type, kDeprecation, std::size(kDeprecation)};
    case KX_RECORD_SYNONYM:
      return {kind, type, notation == Notation::kText ? kTextSynonym : kXmlSynonym,
              std::size(kTextSynonym) - 1};
    default:
      return *std::ranges::find(kObjectLayouts, kind, &EntryLayout::kind);
  }
}

std::span<kx_parameter_entry> ParametersOf(const EntryLayout& layout, kx_dbrec& record) {
  // The layout of a change, status or synonym record names an object kind as well, so the type is
  // tested first; otherwise a change of a KX_TYPE_PROJCS code would seem to have parameters.
  if (layout.type != KX_RECORD_OBJECT) return {};
  switch (layout.kind) {
    case KX_TYPE_PROJCS:
      return record.values.projcs.parameters;
    case KX_TYPE_VERTCS:
      return record.values.vertcs.parameters;
    case KX_TYPE_GEOGTRAN:
      return record.values.geogtran.parameters;
    case KX_TYPE_VERTTRAN:
      return record.values.verttran.parameters;
    default:
      return {};
  }
}

std::span<const kx_parameter_entry> ParametersOf(const EntryLayout& layout,
                                                 const kx_dbrec& record) {
  // Nothing is written through the cast. It only lets the overload above find the array, and the
  // result is a span of const again.
  return ParametersOf(layout, const_cast<kx_dbrec&>(record));
}

}  // namespace tabrinx
