// The XML files of an "xmledit" database, one for each kind and record type:
//
//   <?xml version="1.0" encoding="UTF-8"?>
//   <KX>
//   <VERTCS macro="205601" name="Harbour" hvdatum="5100" linunit="9001">
//   <PARAMETER macro="100006" value="0.0"/>
//   </VERTCS>
//   </KX>
//
// The attributes are the fields of coordsys/database/flat_file/entry_layout.h. Reading looks at the
// names neither of the root nor of the entries. Only entries can be written again, so a file that
// holds anything else is not taken whole.

#include "coordsys/database/flat_file/field_text.h"
#include "coordsys/database/flat_file/store.h"
#include "coordsys/runtime/names.h"
#include "coordsys/text/xml_text.h"

namespace tabrinx {
namespace {

constexpr uint32_t kNoValidate = 4;      // an option bit: duplicates stay
constexpr uint32_t kLineBreaksOnly = 4;  // a layout of the XML writer

constexpr char kParameter[] = "PARAMETER";
constexpr char kParameterCode[] = "macro";
constexpr char kParameterValue[] = "value";

uint32_t kx_db_ff_xml_options(const char* text) {
  static constexpr OptionWord kWords[] = {
      {"macro", KX_FF_MACRO}, {"ml", KX_FF_MULTI_LINE}, {"novalidate", kNoValidate}};
  return ParseOptionWords(text, kWords);
}

void kx_db_ff_xml_path(const FolderListing& folder, const char* language, kx_db_ff_file& file) {
  const uint32_t kind = file.tables.front().kind();
  for (const char* stem : {kx_type_to_abbr(kind), kx_type_to_name(kind)}) {
    char name[KX_NAME_MAX];
    kx_snprintf(name, sizeof name, "%s%s%s%s.xml", stem, FileSuffix(file.type),
                *language ? "_" : "", language);
    if (folder.Find(name, &file.path)) return;
  }
}

// The attributes of one element, which counts those that are asked for.
class Attributes {
 public:
  explicit Attributes(const kx_xd& element) : m_element(element) {}

  const char* Take(const char* name) {
    const char* value = kx_xd_attribute_get(&m_element, name, nullptr);
    m_taken += value != nullptr;
    return value != nullptr ? value : "";
  }

  // Whether the element has text, or an attribute that nobody asked for.
  bool HasRest() const {
    int count = 0;
    for (const kx_xd_attr* at = m_element.first_attribute; at != nullptr; at = at->next) ++count;
    return count > m_taken || *m_element.value != '\0';
  }

 private:
  const kx_xd& m_element;
  int m_taken = 0;
};

void ReadParameter(const kx_xd& element, EntryReader& reader) {
  if (kx_name_compare(element.name, kParameter) != 0) {
    return reader.Refuse(KX_ERR_XML_PARAMETER, element.name);
  }
  Attributes attributes(element);
  const char* code = attributes.Take(kParameterCode);
  const char* value = attributes.Take(kParameterValue);
  if (*value == '\0') reader.Refuse(KX_ERR_ENTRY_MISSING_VALUE, code);
  reader.ReadParameter(code, value);
  if (attributes.HasRest() || element.first_child != nullptr) reader.NoteLoss();
}

bool ReadEntry(const kx_xd& entry, EntryReader& reader) {
  Attributes attributes(entry);
  for (const EntryField& field : reader.layout().fields) {
    reader.Read(field, attributes.Take(field.attribute));
  }
  if (attributes.HasRest()) reader.NoteLoss();
  for (const kx_xd* child = entry.first_child; child != nullptr; child = child->next) {
    if (reader.TakesParameters()) {
      ReadParameter(*child, reader);
    } else {
      reader.NoteLoss();
    }
  }
  return reader.Finish();
}

XmlTree NewElement(const char* name) {
  XmlTree element(kx_xd_element_new_opts(name, KX_XD_UPPER_CASE));
  if (element == nullptr) throw std::bad_alloc();
  return element;
}

void AddAttribute(kx_xd& element, const char* name, const FieldText& value) {
  if (kx_xd_attribute_add(&element, name, value.c_str()) != 0) throw std::bad_alloc();
}

const char* ElementName(const EntryLayout& layout) {
  if (layout.type == KX_RECORD_CHANGE) return "CODECHANGE";
  if (layout.type == KX_RECORD_STATUS) return "DEPRECATED";
  return layout.type == KX_RECORD_SYNONYM ? "SYNONYM" : kx_type_to_name(layout.kind);
}

XmlTree WriteEntry(const EntryLayout& layout, const kx_dbrec& record, uint32_t options) {
  XmlTree entry = NewElement(ElementName(layout));
  for (const EntryField& field : layout.fields) {
    if (field.type == FieldType::kOptionalPart && *field.In<int32_t>(record) == 0) continue;
    if (field.type == FieldType::kDataset && *field.In<char>(record) == '\0') continue;
    AddAttribute(*entry, field.attribute, FieldText(layout, field, record, options));
  }
  for (const kx_parameter_entry& parameter : ParametersOf(layout, record)) {
    if (parameter.code == 0) continue;
    XmlTree child = NewElement(kParameter);
    AddAttribute(*child, kParameterCode, FieldText::OfParameterCode(parameter.code, options));
    AddAttribute(*child, kParameterValue, FieldText::OfNumber(parameter.value, options));
    kx_xd_add_child(entry.get(), child.release());
  }
  return entry;
}

// What has been read of one file so far.
struct Loading {
  const kx_db_ff_file& file;
  EntryLayout layout;
  kx_err* err;
  StoredRecords records = {};
  int entries = 0;
  bool whole = true;
  bool outOfMemory = false;
};

int kx_db_ff_xml_take_record(void* data, kx_xd* entry) {
  Loading& loading = *static_cast<Loading*>(data);
  const EntryLocation location(loading.file, ++loading.entries);
  EntryReader reader(loading.layout, Notation::kXml, location.c_str(), loading.err);
  const bool taken = ReadEntry(*entry, reader);
  if (!taken || reader.losesText()) loading.whole = false;
  if (!taken) return 0;
  // No exception may pass through the parser.
  try {
    loading.records.push_back(MakeHeapObject<StoredRecord>(reader.record()));
    loading.records.back()->line = loading.entries;
  } catch (const std::bad_alloc&) {
    loading.outOfMemory = true;
  }
  return 0;
}

bool kx_db_ff_xml_load(FILE* stream, uint32_t options, kx_db_ff_file& file, kx_err* err) {
  RecordTable& table = file.tables.front();
  Loading loading = {file, LayoutOf(table.kind(), table.type(), Notation::kXml), err};
  char message[KX_MESSAGE_MAX];
  bool passedOver;
  const XmlTree root(
      kx_xd_read_document(stream, kx_db_ff_xml_take_record, &loading, message, &passedOver));
  if (loading.outOfMemory) throw std::bad_alloc();

  if (root == nullptr) {
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_XML_INVALID_STRING,
                    file.name(), message);
  }
  if (!(options & kNoValidate)) {
    const StoredRecords duplicates = RemoveDuplicates(file, table, ';', loading.records, err);
    if (!duplicates.empty()) loading.whole = false;
  }
  table.Assign(std::move(loading.records));
  return root != nullptr && loading.whole && !passedOver && !Attributes(*root).HasRest();
}

int AppendBytes(void* sink, const char* bytes, int count, char* /*message*/) {
  static_cast<HeapString*>(sink)->append(bytes, count);
  return 0;
}

HeapString Print(const kx_db_ff_file& file, uint32_t options) {
  const RecordTable& table = file.tables.front();
  HeapString out;
  if (table.count() == 0) return out;
  const EntryLayout layout = LayoutOf(table.kind(), table.type(), Notation::kXml);
  const kx_pxml_write_context context = {&out, nullptr, 1, kLineBreaksOnly};
  kx_pxml_write_declaration(&context, AppendBytes);
  out += "<KX>\n";
  for (const auto& stored : table.records()) {
    kx_dbrec record = {};
    stored->CopyTo(&record);
    const XmlTree entry = WriteEntry(layout, record, WriterOptions(*stored, options));
    kx_pxml_write_element(&context, AppendBytes, entry.get());
  }
  return out += "</KX>\n";
}

bool ReadBack(const kx_dbrec& record, uint32_t options, EntryReader& reader) {
  return ReadEntry(*WriteEntry(reader.layout(), record, options), reader);
}

}  // namespace

const kx_db_ff_format kx_db_ff_xml_format = {
    Notation::kXml, kx_db_ff_xml_options, kx_db_ff_xml_path, kx_db_ff_xml_load, Print, ReadBack};

}  // namespace tabrinx
