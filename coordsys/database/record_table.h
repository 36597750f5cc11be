// Database records in memory, for the backends that load them.

#pragma once

#include "coordsys/database/backend.h"
#include "coordsys/runtime/heap_containers.h"

namespace tabrinx {

inline constexpr uint32_t kRecordTypes[] = {KX_RECORD_OBJECT, KX_RECORD_CHANGE, KX_RECORD_STATUS,
                                            KX_RECORD_SYNONYM};

// The kinds whose records are keyed by the kind and the code of another object.
inline constexpr uint32_t kDescribingKinds =
    KX_TYPE_METADATA | KX_TYPE_AREAINFO | KX_TYPE_DESCRIPTION | KX_TYPE_DISPNAME;

// Ends every text of a record from outside the library within its field.
void TerminateTexts(uint32_t kind, uint32_t type, kx_dbrec* record);

// A kx_dbrec without the room for a definition text, which is most of its size.
struct StoredRecord {
  explicit StoredRecord(const kx_dbrec& record);
  // `record` is zeroed.
  void CopyTo(kx_dbrec* record) const;

  char name[KX_NAME_MAX];
  char16_t displayName[KX_NAME_MAX];
  char authorityName[KX_NAME_MAX];
  char authorityVersion[KX_VERSION_MAX];
  HeapString definition;
  uint32_t status;
  decltype(kx_dbrec::values) values;

  // Of a record from a file.
  int line = 0;              // where it began, or its number in an XML file
  HeapString comments;       // the lines above it
  HeapString source;         // its own lines
  bool keepsSource = false;  // they say more than the values do, and are written in their place
};

using StoredRecords = HeapVector<HeapObject<StoredRecord>>;

// The records of one kind and type in the order of their keys; those with equal keys, and all of
// the kind areainfo, in the order in which they came. Records stay in place while two lists of
// pointers are sorted. Any number of threads may read a table that nobody changes. When memory runs
// out, a change throws and leaves the table as it was.
class RecordTable {
 public:
  RecordTable(uint32_t kind, uint32_t type) : m_kind(kind), m_type(type) {}

  uint32_t kind() const { return m_kind; }
  uint32_t type() const { return m_type; }
  int count() const { return static_cast<int>(m_records.size()); }
  const StoredRecords& records() const { return m_records; }

  // The key type under which a record is replaced or removed.
  kx_key_type OwnKeyType() const;

  // Each gives null when there is none.
  const StoredRecord* At(int index) const;
  const StoredRecord* Find(const void* key, kx_key_type keyType) const;
  const StoredRecord* FindWithKeyOf(const kx_dbrec& record) const;

  void Assign(StoredRecords records);
  void Insert(HeapObject<StoredRecord> record);
  // `old` is what FindWithKeyOf() gives for the record.
  void Replace(const StoredRecord* old, HeapObject<StoredRecord> record);
  void Erase(const StoredRecord* record);

 private:
  struct Key {
    uint32_t kind = 0;
    int32_t code = 0;
    const char* name = "";
    const char* context = "";
  };

  Key KeyOf(const StoredRecord& record) const;
  bool Precedes(const Key& a, const Key& b) const;
  bool PrecedesByName(const StoredRecord* a, const StoredRecord* b) const;
  StoredRecords::const_iterator LowerBound(const Key& key) const;
  StoredRecords::iterator PlaceOf(const StoredRecord* record);
  void Sort(StoredRecords& records) const;
  void AddName(const StoredRecord* record);

  const StoredRecord* FindCode(uint32_t describedKind, int32_t code) const;
  const StoredRecord* FindName(const char* name) const;
  const StoredRecord* FindSynonym(const char* name, const char* context) const;
  template <class Predicate>
  const StoredRecord* FindFirst(Predicate matches) const;

  uint32_t m_kind;
  uint32_t m_type;
  StoredRecords m_records;
  HeapVector<const StoredRecord*> m_byName;
};

// The answer of a backend's get or lookup: 0 with the record filled, or -1 for null.
int AnswerWith(const StoredRecord* found, kx_dbrec* record);

}  // namespace tabrinx
