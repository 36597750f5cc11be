/*
 * Keeps an index's name, flags and field set, and derives a name from the fields until put_Name is
 * called. The derived name is built anew on each request, so it follows later changes to the field
 * set. Copying and comparing use that effective name, not the stored one.
 */
#include "schema/index.h"

namespace tabrinx {

Index::Index(IUnknown* outer) : SchemaObject(outer) {}
Index::~Index() = default;

String Index::Name() const {
  if (m_hasName || m_fields == nullptr) return m_name;
  String name = u"VYM_";
  for (int32_t i = 0; i < m_fields->Count(); ++i) {
    if (i > 0) name += u'_';
    // An empty position adds no text but keeps its separator: A, empty, C gives VYM_A__C.
    if (const Field* field = m_fields->At(i)) name += field->Name().View();
  }
  return name;
}

HRESULT Index::get_Name(BSTR* name) {
  RETURN_IF_FAILED(StoreResult(name, nullptr));
  return HasAnyName() ? StoreText(name, Name()) : E_FAIL;
}

HRESULT Index::get_IsUnique(VARIANT_BOOL* unique) { return StoreFlag(unique, m_isUnique); }
HRESULT Index::get_IsAscending(VARIANT_BOOL* ascending) {
  return StoreFlag(ascending, m_isAscending);
}
HRESULT Index::get_Fields(IFields** fields) { return m_fields.CopyTo(fields); }

HRESULT Index::put_Name(const char16_t* name) {
  // Set apart from the text, so even an empty name ends the derivation.
  m_hasName = true;
  return Write(m_name, name);
}

HRESULT Index::put_IsUnique(VARIANT_BOOL unique) { return WriteFlag(m_isUnique, unique); }
HRESULT Index::put_IsAscending(VARIANT_BOOL ascending) {
  return WriteFlag(m_isAscending, ascending);
}
HRESULT Index::putref_Fields(IFields* fields) { return Write(m_fields, FieldSet::From(fields)); }

HRESULT Index::CopyFrom(Index& source) {
  if (source.m_fields != nullptr) {
    const InterfacePtr<FieldSet> fields = CloneObject(source.Fields());
    // Checked before the assignment, so a failed clone leaves this index with its old fields.
    if (fields == nullptr) return E_FAIL;
    m_fields = fields;
  }
  if (const String name = source.Name(); !name.IsEmpty()) put_Name(name.c_str());
  m_isUnique = source.m_isUnique;
  return Write(m_isAscending, source.m_isAscending);
}

HRESULT Index::CompareWith(Index& other) {
  // An explicit VYM_A_B therefore matches a derived one, provided that the field sets are equal
  // too.
  return Verdict(HasAnyName() == other.HasAnyName() && EqualsNoCase(Name(), other.Name()) &&
                 ObjectsAreEqual(m_fields, other.m_fields) && m_isUnique == other.m_isUnique &&
                 m_isAscending == other.m_isAscending);
}

}  // namespace tabrinx
