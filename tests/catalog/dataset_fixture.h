// What the tests of dataset operations share: definitions, a small workspace, and a way to see all
// that a workspace says about its datasets at one look.
#pragma once

#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "catalog/tables/system_tables.h"
#include "system/files/directory_cursor.h"
#include "system/result_codes.h"
#include "tests/catalog/number_table.h"
#include "xml/contexts/subtype_context.h"

namespace tabrinx {

// --- Definitions ---------------------------------------------------------------------------------

inline std::string Element(const std::string& name, const std::string& content,
                           const std::string& attributes = {}) {
  // Attributes are pasted straight after the name, so they must begin with a space. Nothing is
  // escaped: the content may be markup, and a text with < or & in it would break the document.
  return "<" + name + attributes + ">" + content + "</" + name + ">";
}

// Only the root carries the prefix and the namespace declarations. Nested content can use xsi:,
// xs: and qarv: because it ends up inside such a root; it cannot be parsed alone. Without a type
// there is no xsi:type attribute.
inline std::string Document(const std::string& root, const std::string& content,
                            const std::string& type = {}) {
  return Element("qarv:" + root, content,
                 (type.empty() ? "" : " xsi:type='qarv:" + type + "'") +
                     " xmlns:qarv='http://schemas.tabrinx.example/10.3'"
                     " xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'"
                     " xmlns:xs='http://www.w3.org/2001/XMLSchema'");
}

// The content comes without an enclosing element, so that it serves both as a document of its own
// in DomainXml and as the Domain element inside a field. The range runs from 0 to the maximum.
inline std::string DomainContent(const std::string& name, int maximum) {
  return Element("DomainName", name) + Element("FieldType", "qarvFieldTypeInteger") +
         Element("MergePolicy", "qarvMPTDefaultValue") +
         Element("SplitPolicy", "qarvSPTDuplicate") +
         Element("MaxValue", std::to_string(maximum), " xsi:type='xs:int'") +
         Element("MinValue", "0", " xsi:type='xs:int'");
}

inline std::string DomainXml(const std::string& name, int maximum = 9) {
  return Document("Domain", DomainContent(name, maximum), "RangeDomain");
}

// An empty text leaves its element out of the XML. The order of the members matters, since callers
// write {"Kind", "A"} for a field Kind of domain A. The type is the ending of a qarvFieldType
// name, such as "OID".
struct FieldSketch {
  std::string name;
  std::string domain = {};
  std::string alias = {};
  std::string defaultValue = {};
  std::string type = "Integer";
};

inline std::string FieldContent(const FieldSketch& field) {
  // The two kinds of identifier are the only fields that are not nullable. Length, precision and
  // scale are the same for all types.
  const bool isKey = field.type == "OID" || field.type == "GlobalID";
  std::string content = Element("Name", field.name) +
                        Element("Type", "qarvFieldType" + field.type) +
                        Element("IsNullable", isKey ? "false" : "true") + Element("Length", "4") +
                        Element("Precision", "0") + Element("Scale", "0");
  if (!field.alias.empty()) content += Element("AliasName", field.alias);
  if (!field.defaultValue.empty()) {
    // The default is written as a text whatever the type of the field. PictureOfTables shows it
    // only where the opened table holds it as a VT_I4.
    content += Element("DefaultValue", field.defaultValue, " xsi:type='xs:string'");
  }
  if (!field.domain.empty()) {
    // The nested domain has the maximum 9, which is also the default of DomainXml. A domain
    // created with another maximum differs from the copy written here.
    content += Element("Domain", DomainContent(field.domain, 9), " xsi:type='qarv:RangeDomain'");
  }
  return content;
}

inline std::string FieldXml(const FieldSketch& field) {
  return Document("Field", FieldContent(field));
}

// The fields follow the object id.
inline std::string TableXml(const std::string& name, const std::vector<FieldSketch>& fields) {
  std::string array = Element("Field", FieldContent({.name = "OID", .type = "OID"}));
  for (const FieldSketch& field : fields) array += Element("Field", FieldContent(field));
  // The path in the definition has nothing to do with the container that MakeTable passes. If
  // creation kept it instead of the real one, PictureOfItems would show the item at odds or in the
  // wrong place.
  return Document("DataElement",
                  Element("CatalogPath", "\\elsewhere") + Element("Name", name) +
                      Element("DatasetType", "qarvDTTable") + Element("HasOID", "true") +
                      Element("OIDFieldName", "OID") +
                      Element("Fields", Element("FieldArray", array)) +
                      Element("Indexes", "<IndexArray/>") +
                      Element("CLSID", "{7A566981-C114-11D2-8A28-006097AFF44E}"),
                  "DETable");
}

inline std::string FeatureDatasetXml(const std::string& name) {
  return Document("DataElement",
                  Element("CatalogPath", "\\elsewhere") + Element("Name", name) +
                      Element("DatasetType", "qarvDTFeatureDataset") + "<Extent xsi:nil='true'/>" +
                      Element("SpatialReference", Element("HighPrecision", "true"),
                              " xsi:type='qarv:UnknownCoordinateSystem'"),
                  "DEFeatureDataset");
}

// It gives the field N a domain.
inline std::string SubtypeXml(const std::string& name, int code, const std::string& domain) {
  const std::string info = Element("FieldName", "N") + Element("DomainName", domain);
  return Document("Subtype", Element("SubtypeName", name) +
                                 Element("SubtypeCode", std::to_string(code)) +
                                 Element("FieldInfos", Element("SubtypeFieldInfo", info)));
}

// The indexed field is written out in full but from its name alone, so it appears as a nullable
// Integer without alias, default or domain, whatever the table says of it.
inline std::string IndexXml(const std::string& name, const std::string& field) {
  const std::string fields = Element("FieldArray", Element("Field", FieldContent({field})));
  return Document("Index", Element("Name", name) + Element("IsUnique", "false") +
                               Element("IsAscending", "true") + Element("Fields", fields));
}

// --- A workspace ---------------------------------------------------------------------------------

// Runs `use` on the named table.
template <class Use>
HRESULT WithTable(ExtendedCatalog& catalog, TextView name, Use use) {
  DatafilePtr table;
  // When the table cannot be opened, `use` does not run and its caller gets the failure. Otherwise
  // the result of `use` is passed on.
  RETURN_IF_FAILED(OpenDatafile(&catalog, name, OpenMode::kReadWrite, &table));
  return use(table.get());
}

inline HRESULT MakeTable(ExtendedCatalog& catalog, TextView container, std::string_view xml) {
  Datafile* table = nullptr;
  RETURN_IF_FAILED(catalog.CreateTableFromDefinition(container, xml, &table));
  // Creation hands back an open table. It is given back at once, because the callers need it only
  // to exist; WithTable opens it again by name when rows are wanted.
  catalog.ReleaseDatafile(table);
  return S_OK;
}

// The domains A, B and C; the table Towns in the root folder; Roads and Rails in the feature
// dataset Net. Each table has the fields OID and N, and the rows 1 and 2; Roads also has Kind, of
// domain A.
inline HRESULT CreateSampleWorkspace(ExtendedCatalog& catalog) {
  RETURN_IF_FAILED(catalog.Create());
  // Domains and feature dataset come before the tables, since Roads refers to the domain A and
  // lies in Net.
  for (const char* name : {"A", "B", "C"}) RETURN_IF_FAILED(catalog.CreateDomain(DomainXml(name)));
  RETURN_IF_FAILED(catalog.CreateFeatureDatasetFromDefinition(FeatureDatasetXml("Net")));
  // An empty container stands for the root folder. Net is given once in lower case and once with a
  // backslash at the end, so the sample depends on both spellings finding it.
  RETURN_IF_FAILED(MakeTable(catalog, u"", TableXml("Towns", {{"N"}})));
  RETURN_IF_FAILED(MakeTable(catalog, u"\\net", TableXml("Roads", {{"N"}, {"Kind", "A"}})));
  RETURN_IF_FAILED(MakeTable(catalog, u"\\Net\\", TableXml("Rails", {{"N"}})));
  for (const char16_t* name : {u"Towns", u"Roads", u"Rails"}) {
    RETURN_IF_FAILED(WithTable(catalog, name, [](Datafile* table) {
      RETURN_IF_FAILED(InsertNumber(table, 1));
      return InsertNumber(table, 2);
    }));
  }
  return S_OK;
}

inline std::vector<std::string> FilesLike(const Path& folder, TextView pattern) {
  std::vector<std::string> names;
  // Next must succeed before each look at the file name. The names keep the order of the cursor,
  // as nothing sorts them here.
  for (DirectoryCursor cursor(folder, pattern); cursor.Next();) {
    names.push_back(ToUtf8(cursor.GetFileName()));
  }
  return names;
}

// --- Looking at it -------------------------------------------------------------------------------

// By the names of the tables and items.
using Picture = std::map<std::string, std::string>;

// The pictures return a map and have no room for an HRESULT, so a failure leaves them as an
// exception with the low 16 bits of the code: E_FAIL, 0x80004005, gives "failure 16389". S_FALSE
// passes.
inline void Require(HRESULT result) {
  if (FAILED(result)) throw std::runtime_error("failure " + std::to_string(result & 0xFFFF));
}

// The tables of the users as their files have them: "OID N Kind'alias=default: 1 2", with the
// values of the second field.
inline Picture PictureOfTables(ExtendedCatalog& catalog) {
  std::vector<ListedTable> tables;
  Require(catalog.ListTables(&tables));
  Picture picture;
  for (const ListedTable& listed : tables) {
    if (IsBuiltinTable(listed.name)) continue;
    TableUse table(&catalog, listed.name, OpenMode::kReadOnly);
    const HRESULT opened = table.Begin();
    if (opened == kErrTableNotFound) continue;  // Its row is yet to be swept away.
    Require(opened);
    // The entry is made before its fields and rows are read, so a table without rows still shows
    // up, as "OID N:".
    std::string& text = picture[ToUtf8(listed.name)];
    for (const Field* field : *table->GetSchema().fields) {
      text += (text.empty() ? "" : " ") + ToUtf8(field->Name());
      // The alias appears only where it differs from the name, and the default only as a 32-bit
      // integer. A field Kind with the alias K and the default 3 becomes "Kind'K=3".
      if (field->AliasName() != field->Name()) text += "'" + ToUtf8(field->AliasName());
      if (field->DefaultValue().vt == VT_I4)
        text += "=" + std::to_string(field->DefaultValue().lVal);
    }
    text += ":";
    std::vector<int32_t> numbers;
    Require(ReadNumbers(catalog, listed.name, &numbers));
    for (const int32_t number : numbers) text += " " + std::to_string(number);
  }
  return picture;
}

// A dataset is "\Net\Roads (OID N Kind) default 1 in Net uses A": its path, the fields and the
// default subtype of its definition, and its relationships. A domain is "up to 9". Where two
// copies of one fact differ, the picture says so.
inline Picture PictureOfItems(ExtendedCatalog& catalog) {
  std::vector<CatalogItem> items;
  Require(catalog.GetItems().ListItems(&items));
  // The root folder has an empty name, so it gets a readable one here. An id that belongs to no
  // listed item becomes "?", which makes a dangling relationship visible.
  const auto nameOf = [&](const GUID& uuid) -> std::string {
    const auto found = std::ranges::find(items, uuid, &CatalogItem::uuid);
    if (found == items.end()) return "?";
    return found->type == kItemTypeFolder ? "root" : ToUtf8(found->name);
  };

  Picture picture;
  std::vector<CatalogRelationship> relationships;
  for (const CatalogItem& item : items) {
    // This runs before folders and workspaces are skipped, since the root folder is an origin too.
    // The remarks and the count at the end rely on the calls gathering the relationships of all
    // items in one vector.
    Require(catalog.GetRelationships().FindRelationshipsFrom(item, &relationships));
    if (item.type == kItemTypeFolder || item.type == kItemTypeWorkspace) continue;
    const std::string definition = DefinitionOf(item);
    std::string& text = picture[ToUtf8(item.name)];
    // An item without a path is taken for a domain. The maximum is the text between the closing
    // tag and the last '>' before it: "<MaxValue xsi:type='xs:int'>9</MaxValue>" gives "9".
    if (item.path.empty()) {
      const size_t end = definition.find("</MaxValue>");
      const size_t start = definition.rfind('>', end) + 1;
      text += "up to " + definition.substr(start, end - start);
      continue;
    }
    const XMLImplementation::SubtypeContext stored(definition);
    text += ToUtf8(item.path);
    // Name and path are stored twice, in the columns of the item and in its definition. The
    // physical name has to be the name in upper case, and the DSID the object id. An operation
    // that changes only one of the copies shows up here.
    if (stored.GetName() != item.name || stored.GetCatalogPath() != item.path ||
        item.physicalName != ToUpper(item.name) ||
        definition.find(Element("DSID", std::to_string(item.objectId))) == std::string::npos) {
      text += " AT ODDS WITH ITS DEFINITION";
    }
    std::string fields;
    for (const std::u16string& field : stored.GetFieldNames()) fields += " " + ToUtf8(field);
    if (!fields.empty()) text += " (" + fields.substr(1) + ")";
    // A negative code means that there is no default subtype.
    const int32_t code = stored.GetDefaultSubtypeCode();
    if (code >= 0) text += " default " + std::to_string(code);
  }

  std::vector<std::pair<std::string, std::string>> remarks;
  for (const CatalogRelationship& row : relationships) {
    const std::string origin = nameOf(row.originId);
    // The folder relationship belongs to the root folder and to no other origin, so both sides
    // must be true or both false. A table that lies in Net but is related as if in a folder reads
    // "WRONGLY in Net".
    const bool fits = (row.type == kRelationDatasetInFolder) == (origin == "root");
    if (row.type == kRelationDomainInDataset) {
      remarks.emplace_back(origin, " uses " + nameOf(row.destId));
    } else {
      remarks.emplace_back(nameOf(row.destId), (fits ? " in " : " WRONGLY in ") + origin);
    }
  }
  // Sorting by name and then by remark makes the picture independent of the order of the rows. For
  // one dataset " in Net" comes before " uses A".
  std::ranges::sort(remarks);
  // A name without an item gets an entry of its own here, so a relationship to a vanished
  // destination appears under "?".
  for (const auto& [name, remark] : remarks) picture[name] += remark;

  TableUse table(&catalog, u"KVT_ItemRelationships", OpenMode::kReadOnly);
  Require(table.Begin());
  // The vector holds only relationships that start at a listed item. More rows in the table than
  // that means that some row starts at an item that is gone.
  if (table->GetRowCount() != std::ssize(relationships)) picture["?"] += " IS AN ORIGIN";
  return picture;
}

}  // namespace tabrinx
