// What the files of the public API share. The body of every public member runs in Guarded.
#pragma once

#include <cstdlib>
#include <cstring>
#include <span>

#include "api/tabrinxapi.h"
#include "platform/guarded.h"
#include "schema/field_set.h"

namespace tabrinx {

// What a FieldInfo holds.
struct FieldList {
  InterfacePtr<FieldSet> fields;
};

// The Allocate of ByteArray and ShapeBuffer.
template <class Bytes>
bool GrowBuffer(Bytes& bytes, uint32_t size) {
  if (size <= bytes.allocatedSize) return true;
  void* block = std::realloc(bytes.buffer, size);
  if (block == nullptr) return false;
  bytes.buffer = static_cast<uint8_t*>(block);
  bytes.allocatedSize = size;
  return true;
}

// Makes a ByteArray or ShapeBuffer hold these bytes.
template <class Bytes>
HRESULT FillBuffer(Bytes& bytes, std::span<const uint8_t> contents) {
  const auto size = static_cast<uint32_t>(contents.size());
  if (!GrowBuffer(bytes, size)) return E_OUTOFMEMORY;
  if (size != 0) std::memcpy(bytes.buffer, contents.data(), size);
  return StoreResult(&bytes.usedSize, size);
}

// The body of a getter or setter whose copy needs memory.
template <class T>
int CopyValue(const T& from, T& to) noexcept {
  return Guarded([&] {
    to = from;
    return S_OK;
  });
}

// The one friend of the public classes, each of which holds nothing but a pointer to its state.
struct ApiAccess {
  static auto& Of(TabrinxAPI::Cartovault& cartovault) { return cartovault.m_session; }
  static auto& Of(TabrinxAPI::Table& table) { return table.m_binding; }
  static auto& Of(TabrinxAPI::EnumRows& rows) { return rows.m_cursor; }
  static auto& Of(TabrinxAPI::Row& row) { return row.m_binding; }

  static void SetupFieldInfo(TabrinxAPI::FieldInfo& information, FieldSet* fields) {
    information.m_fields = std::make_unique<FieldList>(FieldList{fields});
  }

  static GUID ToGuid(const TabrinxAPI::Guid& guid) { return LoadGuid(guid.m_bytes); }
  static void SetGuid(TabrinxAPI::Guid& guid, const GUID& value) { StoreGuid(guid.m_bytes, value); }
};

}  // namespace tabrinx
