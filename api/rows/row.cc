// The accessors of Row. Each type has one Access specialisation; the checks that all of them make
// stand once, in Get and Set.
#include <limits>

#include "api/internal.h"
#include "api/rows/row_binding.h"
#include "api/rows/row_geometry.h"
#include "api/values/conversions.h"
#include "platform/ole_date.h"
#include "system/objects/error_manager.h"
#include "system/objects/memory_blob_stream.h"
#include "system/text/text_format.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

using Binding = std::unique_ptr<RowBinding>;

// For values of type T:
//   kType   the field type that they belong to;
//   Preset  gives a getter's output the value that it has after a failure;
//   Read    copies a value that is not null out; Write stores one, or changes nothing.
template <class T>
struct Access;

template <class T, qarvFieldType Type, T VARIANT::*Member, void (Variant::*Setter)(T)>
struct NumberAccess {
  static constexpr qarvFieldType kType = Type;
  static void Preset(T& out) { out = std::numeric_limits<T>::min(); }
  static HRESULT Read(const Variant& value, T& out) { return StoreResult(&out, value.*Member); }
  static HRESULT Write(T in, Variant& value) {
    (value.*Setter)(in);
    return S_OK;
  }
};

template <>
struct Access<short>
    : NumberAccess<short, qarvFieldTypeSmallInteger, &VARIANT::iVal, &Variant::SetShort> {};
template <>
struct Access<int> : NumberAccess<int, qarvFieldTypeInteger, &VARIANT::lVal, &Variant::SetInteger> {
};
template <>
struct Access<float>
    : NumberAccess<float, qarvFieldTypeSingle, &VARIANT::fltVal, &Variant::SetFloat> {};
template <>
struct Access<double>
    : NumberAccess<double, qarvFieldTypeDouble, &VARIANT::dblVal, &Variant::SetDouble> {};

template <>
struct Access<std::wstring> {
  static constexpr qarvFieldType kType = qarvFieldTypeString;
  static void Preset(std::wstring& out) { out.clear(); }
  static HRESULT Read(const Variant& value, std::wstring& out) {
    AssignWide(value.bstrVal, &out);
    return S_OK;
  }
  static HRESULT Write(const std::wstring& in, Variant& value) {
    const std::wstring_view text = in.c_str();
    EncodeUtf16(text, value.ResizeText(Utf16Length(text)));
    return S_OK;
  }
};

template <>
struct Access<std::tm> {
  static constexpr qarvFieldType kType = qarvFieldTypeDate;
  static void Preset(std::tm&) {}
  static HRESULT Read(const Variant& value, std::tm& out) {
    const std::optional<std::tm> time = ConvertDateToTm(value.date);
    return time ? StoreResult(&out, *time) : E_FAIL;
  }
  static HRESULT Write(const std::tm& in, Variant& value) {
    const std::optional<double> date = ConvertTmToDate(in);
    if (date) value.SetDate(*date);
    return date ? S_OK : E_FAIL;
  }
};

template <>
struct Access<Guid> {
  static constexpr qarvFieldType kType = qarvFieldTypeGUID;
  static void Preset(Guid& out) { out.SetNull(); }
  static HRESULT Read(const Variant& value, Guid& out) {
    const std::optional<GUID> guid = GuidFromText(value.Text());
    if (guid) ApiAccess::SetGuid(out, *guid);
    return guid ? S_OK : E_INVALIDARG;
  }
  static HRESULT Write(const Guid& in, Variant& value) {
    value.SetText(GuidToText(ApiAccess::ToGuid(in)));
    return S_OK;
  }
};

template <>
struct Access<std::string> {
  static constexpr qarvFieldType kType = qarvFieldTypeXML;
  static void Preset(std::string& out) { out.clear(); }
  static HRESULT Read(const Variant& value, std::string& out) {
    if (value.parray == nullptr) return E_FAIL;
    out.assign(reinterpret_cast<const char*>(value.parray->data), value.parray->count);
    return S_OK;
  }
  static HRESULT Write(const std::string& in, Variant& value) {
    value.SetBytes({reinterpret_cast<const uint8_t*>(in.data()), in.size()});
    return S_OK;
  }
};

template <>
struct Access<ByteArray> {
  static constexpr qarvFieldType kType = qarvFieldTypeBlob;
  static void Preset(ByteArray& out) { out.usedSize = 0; }
  static HRESULT Read(const Variant& value, ByteArray& out) {
    const InterfacePtr<MemoryBlobStream> stream = value.punkVal;
    if (stream == nullptr) return E_NOINTERFACE;
    return FillBuffer(out, stream->Bytes());
  }
  static HRESULT Write(const ByteArray& in, Variant& value) {
    if (in.usedSize > in.allocatedSize) return E_INVALIDARG;
    // A new stream: the one that is held may also be the field's default value.
    const auto stream = MakeObject<MemoryBlobStream>();
    RETURN_IF_FAILED(stream->CopyFromBuffer(in.buffer, in.usedSize));
    value = stream.Get();
    return S_OK;
  }
};

HRESULT ReportMissingColumn(int position) {
  return ReportError(kErrFieldNotFound, FormatText(u"position %d", position));
}

HRESULT FindRecord(const RowBuffer* row, int position, qarvFieldType type, ValueRecord** record) {
  if (row == nullptr) return E_UNEXPECTED;
  *record = row->Record(position);
  if (*record == nullptr) return ReportMissingColumn(position);
  const Field& column = *row->fields->At(position);
  return column.Type() == type ? S_OK : ReportError(kErrValueTypeMismatch, column.Name());
}

// Calls `byPosition` with the position of the field. An unbound Row has no fields.
template <class ByPosition>
int ByName(const Binding& binding, const std::wstring& name, ByPosition byPosition) {
  return Guarded([&] {
    const RowBuffer* row = BufferOf(binding);
    if (row == nullptr) return ReportError(kErrFieldNotFound, u"The Row has no values");
    const int position = row->FindColumn(name);
    return position >= 0 ? byPosition(position) : ReportError(kErrFieldNotFound, FromWide(name));
  });
}

template <class T>
int Get(const Binding& binding, int position, T& out) {
  const RowBuffer* row = BufferOf(binding);
  if (row == nullptr) return E_UNEXPECTED;
  const HRESULT result = Guarded([&] {
    ValueRecord* record = nullptr;
    RETURN_IF_FAILED(FindRecord(row, position, Access<T>::kType, &record));
    if (record->value.IsNull()) return E_FAIL;
    if (record->value.vt != FieldTypeToVarType(Access<T>::kType)) {
      return Access<T>::kType == qarvFieldTypeBlob ? E_NOINTERFACE : kErrValueTypeMismatch;
    }
    return Access<T>::Read(record->value, out);
  });
  if (FAILED(result)) Access<T>::Preset(out);
  return result;
}

template <class T>
int Get(const Binding& binding, const std::wstring& name, T& out) {
  const int result =
      ByName(binding, name, [&](int position) { return Get(binding, position, out); });
  if (FAILED(result)) Access<T>::Preset(out);
  return result;
}

template <class T>
int Set(const Binding& binding, int position, const T& in) {
  return Guarded([&] {
    const RowBuffer* row = BufferOf(binding);
    ValueRecord* record = nullptr;
    RETURN_IF_FAILED(FindRecord(row, position, Access<T>::kType, &record));
    RETURN_IF_FAILED(Access<T>::Write(in, record->value));
    row->MarkChanged(position);
    return S_OK;
  });
}

template <class T>
int Set(const Binding& binding, const std::wstring& name, const T& in) {
  // Alone among the setters by name, that of a date tells an unbound row from an unknown field.
  if (std::is_same_v<T, std::tm> && BufferOf(binding) == nullptr) return E_UNEXPECTED;
  return ByName(binding, name, [&](int position) { return Set(binding, position, in); });
}

// Reads the row's object id or global id.
template <class T>
int GetIdentifier(const Binding& binding, qarvFieldType type, T& out) {
  const RowBuffer* row = BufferOf(binding);
  if (row == nullptr) return E_UNEXPECTED;
  out = T();
  const ValueRecord* record = row->Record(row->fields->FindType(type));
  if (record == nullptr) {
    return ReportError(kErrFieldNotFound, type == qarvFieldTypeOID ? u"object id" : u"global id");
  }
  if (record->value.vt != FieldTypeToVarType(type)) return kErrValueTypeMismatch;
  return Access<T>::Read(record->value, out);
}

int RefuseRaster(const Binding& binding, const std::wstring& name, bool reading) {
  const RowBuffer* row = BufferOf(binding);
  if (row == nullptr) return E_UNEXPECTED;
  return ByName(binding, name, [&](int position) {
    ValueRecord* record = nullptr;
    RETURN_IF_FAILED(FindRecord(row, position, qarvFieldTypeRaster, &record));
    return reading && record->value.IsNull() ? E_FAIL : E_NOTIMPL;
  });
}

}  // namespace

Row::Row() = default;
Row::~Row() = default;

#define TABRINX_ACCESSORS_BY(Key, Name, Type, In)                                       \
  int Row::Get##Name(Key key, Type& value) const { return Get(m_binding, key, value); } \
  int Row::Set##Name(Key key, In value) { return Set(m_binding, key, value); }

#define TABRINX_ACCESSORS(Name, Type, In)   \
  TABRINX_ACCESSORS_BY(int, Name, Type, In) \
  TABRINX_ACCESSORS_BY(const std::wstring&, Name, Type, In)

TABRINX_ACCESSORS(Short, short, short)
TABRINX_ACCESSORS(Integer, int, int)
TABRINX_ACCESSORS(Float, float, float)
TABRINX_ACCESSORS(Double, double, double)
TABRINX_ACCESSORS(String, std::wstring, const std::wstring&)
TABRINX_ACCESSORS(Date, std::tm, const std::tm&)
TABRINX_ACCESSORS(GUID, Guid, const Guid&)
TABRINX_ACCESSORS(XML, std::string, const std::string&)
TABRINX_ACCESSORS(Binary, ByteArray, const ByteArray&)

int Row::IsNull(int position, bool& isNull) const {
  const RowBuffer* row = BufferOf(m_binding);
  if (row == nullptr || position < 0 || position >= row->fields->Count()) return E_UNEXPECTED;
  const ValueRecord* record = row->Record(position);
  return record != nullptr ? StoreResult(&isNull, record->value.IsNull()) : kErrFieldNotFound;
}

int Row::IsNull(const std::wstring& field, bool& isNull) const {
  return ByName(m_binding, field, [&](int position) { return IsNull(position, isNull); });
}

int Row::SetNull(int position) {
  const RowBuffer* row = BufferOf(m_binding);
  if (row == nullptr) return E_UNEXPECTED;
  ValueRecord* record = row->Record(position);
  if (record == nullptr) return ReportMissingColumn(position);
  const Field& column = *row->fields->At(position);
  if (!column.IsNullable()) return ReportError(kErrFieldNotNullable, column.Name());
  return Guarded([&] {
    // This step comes first because it alone can fail.
    if (column.Type() == qarvFieldTypeGeometry) StoreMeasures(*row, {});
    record->value.SetNull();
    row->MarkChanged(position);
    return S_OK;
  });
}

int Row::SetNull(const std::wstring& field) {
  return ByName(m_binding, field, [&](int position) { return SetNull(position); });
}

int Row::GetOID(int& objectId) const {
  return GetIdentifier(m_binding, qarvFieldTypeOID, objectId);
}

int Row::GetGlobalID(Guid& globalId) const {
  return GetIdentifier(m_binding, qarvFieldTypeGlobalID, globalId);
}

int Row::GetRaster(const std::wstring& field, Raster&) const {
  return RefuseRaster(m_binding, field, true);
}

int Row::SetRaster(const std::wstring& field, const Raster&) {
  return RefuseRaster(m_binding, field, false);
}

int Row::GetFieldInformation(FieldInfo& information) const {
  return Guarded([&] {
    const RowBuffer* row = BufferOf(m_binding);
    if (row == nullptr) return E_UNEXPECTED;
    ApiAccess::SetupFieldInfo(information, row->fields);
    return S_OK;
  });
}

int Row::GetFields(std::vector<FieldDef>& fields) const {
  return Guarded([&] {
    const RowBuffer* row = BufferOf(m_binding);
    return row != nullptr ? ConvertFieldsToFieldDefs(*row->fields, &fields) : E_UNEXPECTED;
  });
}

}  // namespace TabrinxAPI
