#pragma once

#include <vector>

#include "system/text/wide_string.h"

namespace tabrinx {

// A list of Strings that throws an Errors value for a bad argument. Items cut off by shrinking
// come back when it grows again, until RemoveAll. A value; one thread at a time.
class StringArray {
 public:
  enum Errors { kNegativeSize = 0, kBadIndex = 1, kRangeTooLong = 2 };

  int GetSize() const { return m_count; }
  void SetSize(int size, int step = -1);
  void RemoveAll();

  String& GetAt(int index) { return m_slots[Checked(index)]; }
  const String& GetAt(int index) const { return m_slots[Checked(index)]; }
  String operator[](int index) const { return GetAt(index); }
  void SetAt(int index, const String& value) { GetAt(index) = value; }
  const String* begin() const { return m_slots.data(); }
  const String* end() const { return m_slots.data() + m_count; }

  // Inserts before an existing item; the index -1 appends.
  void InsertAt(String value, int index = -1);
  void RemoveAt(int index, int count = 1);

 private:
  int Checked(int index) const;

  std::vector<String> m_slots;
  int m_count = 0;
  int m_growBy = 10;
};

}  // namespace tabrinx
