// What LockManager::GetSchemaLockInfo answers with: who held schema locks on a table just then.
#pragma once

#include <cstdint>
#include <string>

#include "platform/unicode.h"
#include "system/objects/list_enumerator.h"

namespace tabrinx {

enum class SchemaLockType : int32_t { kShared = 1, kExclusive = 2 };

// The texts are handed out as new copies.
struct ISchemaLockInfo : IUnknown {
  TABRINX_INTERFACE(ISchemaLockInfo, IUnknown);
  virtual HRESULT GetLockType(SchemaLockType* type) = 0;
  // "computer.thread.process"; empty for an exclusive lock.
  virtual HRESULT GetHolder(BSTR* holder) = 0;
  virtual HRESULT GetTableName(BSTR* name) = 0;
};

struct IEnumSchemaLockInfo : IUnknown {
  TABRINX_INTERFACE(IEnumSchemaLockInfo, IUnknown);
  // S_FALSE and a null pointer after the last.
  virtual HRESULT Next(ISchemaLockInfo** info) = 0;
  virtual HRESULT Reset() = 0;
};

// Fills an enumerator. A null pointer adds nothing.
struct IEnumSchemaLockInfoImpl : IUnknown {
  TABRINX_INTERFACE(IEnumSchemaLockInfoImpl, IUnknown);
  virtual HRESULT Add(SchemaLockType type, TextView holder, TextView tableName) = 0;
  virtual HRESULT AddInfo(ISchemaLockInfo* info) = 0;
  // Walks `other` from its start.
  virtual HRESULT AddAll(IEnumSchemaLockInfo* other) = 0;
};

// One schema lock. It never changes, so any thread may read it.
class SchemaLockInfo final : public Implements<ISchemaLockInfo> {
 public:
  SchemaLockInfo(SchemaLockType type, TextView holder, TextView tableName)
      : m_type(type), m_holder(holder), m_tableName(tableName) {}

  const char16_t* GetClassName() const override { return u"SchemaLockInfo"; }

  HRESULT GetLockType(SchemaLockType* type) override;
  HRESULT GetHolder(BSTR* holder) override;
  HRESULT GetTableName(BSTR* name) override;

 private:
  const SchemaLockType m_type;
  const std::u16string m_holder;
  const std::u16string m_tableName;
};

class SchemaLockInfoEnum final
    : public ListEnumerator<IEnumSchemaLockInfo, ISchemaLockInfo, IEnumSchemaLockInfoImpl> {
 public:
  const char16_t* GetClassName() const override { return u"SchemaLockInfoEnum"; }

  HRESULT Add(SchemaLockType type, TextView holder, TextView tableName) override;
  HRESULT AddInfo(ISchemaLockInfo* info) override;
  HRESULT AddAll(IEnumSchemaLockInfo* other) override;
};

}  // namespace tabrinx
