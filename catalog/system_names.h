// The names of a workspace's own files, tables and fields. They are stored, so they never change.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/unicode.h"

namespace tabrinx {

inline constexpr char16_t kMarkerFileName[] = u"kvt";
inline constexpr char16_t kTimestampsFileName[] = u"timestamps";
// Of the note of a change of a dataset; see catalog/datasets/change_note.h.
inline constexpr char16_t kNotePattern[] = u"{*}.*.pending";
// Of the notes of what may be torn after a power cut; see storage/records/unsynced_note.h.
inline constexpr char16_t kUnsyncedNotePattern[] = u"*.unsynced";

// Locks on this name stand for the workspace as a whole.
inline constexpr char16_t kWorkspaceLockName[] = u"_kvt";

inline constexpr char16_t kSystemTablePrefix[] = u"KVT_";
// Before a table's name it names the table's delta companion.
inline constexpr std::u16string_view kDeltaTablePrefix = u"DELTA_";

inline bool IsDeltaTableName(std::u16string_view name) {
  return StartsWithNoCase(name, kDeltaTablePrefix);
}

inline constexpr char16_t kSystemCatalogTable[] = u"KVT_SystemCatalog";
inline constexpr char16_t kDBTuneTable[] = u"KVT_DBTune";
inline constexpr char16_t kSpatialRefsTable[] = u"KVT_SpatialRefs";
inline constexpr char16_t kItemsTable[] = u"KVT_Items";
inline constexpr char16_t kItemTypesTable[] = u"KVT_ItemTypes";
inline constexpr char16_t kItemRelationshipsTable[] = u"KVT_ItemRelationships";
inline constexpr char16_t kItemRelationshipTypesTable[] = u"KVT_ItemRelationshipTypes";
inline constexpr char16_t kReplicaLogTable[] = u"KVT_ReplicaLog";
inline constexpr char16_t kReleaseTable[] = u"KVT_Release";

// Its rows are all that ties tables to their files, so only the Catalog may change them.
inline bool IsListOfTables(std::u16string_view name) {
  return EqualsNoCase(name, kSystemCatalogTable);
}

// The length of the field Path of KVT_Items.
inline constexpr int32_t kMaxItemPathLength = 260;

// The fields of these tables; catalog/tables/system_tables.cc says which table has which.
inline constexpr char16_t kIDField[] = u"ID";
inline constexpr char16_t kNameField[] = u"Name";
inline constexpr char16_t kFileFormatField[] = u"FileFormat";
inline constexpr char16_t kKeywordField[] = u"Keyword";
inline constexpr char16_t kParameterNameField[] = u"ParameterName";
inline constexpr char16_t kConfigStringField[] = u"ConfigString";
inline constexpr char16_t kSRTEXTField[] = u"SRTEXT";
inline constexpr char16_t kFalseXField[] = u"FalseX";
inline constexpr char16_t kFalseYField[] = u"FalseY";
inline constexpr char16_t kXYUnitsField[] = u"XYUnits";
inline constexpr char16_t kFalseZField[] = u"FalseZ";
inline constexpr char16_t kZUnitsField[] = u"ZUnits";
inline constexpr char16_t kFalseMField[] = u"FalseM";
inline constexpr char16_t kMUnitsField[] = u"MUnits";
inline constexpr char16_t kXYToleranceField[] = u"XYTolerance";
inline constexpr char16_t kZToleranceField[] = u"ZTolerance";
inline constexpr char16_t kMToleranceField[] = u"MTolerance";
inline constexpr char16_t kObjectIDField[] = u"ObjectID";
inline constexpr char16_t kUUIDField[] = u"UUID";
inline constexpr char16_t kTypeField[] = u"Type";
inline constexpr char16_t kPhysicalNameField[] = u"PhysicalName";
inline constexpr char16_t kPathField[] = u"Path";
inline constexpr char16_t kDatasetSubtype1Field[] = u"DatasetSubtype1";
inline constexpr char16_t kDatasetSubtype2Field[] = u"DatasetSubtype2";
inline constexpr char16_t kDatasetInfo1Field[] = u"DatasetInfo1";
inline constexpr char16_t kDatasetInfo2Field[] = u"DatasetInfo2";
inline constexpr char16_t kURLField[] = u"URL";
inline constexpr char16_t kDefinitionField[] = u"Definition";
inline constexpr char16_t kDocumentationField[] = u"Documentation";
inline constexpr char16_t kItemInfoField[] = u"ItemInfo";
inline constexpr char16_t kPropertiesField[] = u"Properties";
inline constexpr char16_t kDefaultsField[] = u"Defaults";
inline constexpr char16_t kShapeField[] = u"Shape";
inline constexpr char16_t kParentTypeIDField[] = u"ParentTypeID";
inline constexpr char16_t kOriginIDField[] = u"OriginID";
inline constexpr char16_t kDestIDField[] = u"DestID";
inline constexpr char16_t kAttributesField[] = u"Attributes";
inline constexpr char16_t kOrigItemTypeIDField[] = u"OrigItemTypeID";
inline constexpr char16_t kDestItemTypeIDField[] = u"DestItemTypeID";
inline constexpr char16_t kForwardLabelField[] = u"ForwardLabel";
inline constexpr char16_t kBackwardLabelField[] = u"BackwardLabel";
inline constexpr char16_t kIsContainmentField[] = u"IsContainment";

}  // namespace tabrinx
