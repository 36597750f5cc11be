// A fixture for tests that open databases of their own in front of the built-in one.

#pragma once

#include <gmock/gmock.h>

#include <string>

#include "coordsys/database/query.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {

inline kx_dbrec NamedRecord(const char* name) {
  kx_dbrec record = {};
  kx_str_copy(record.name, name);
  return record;
}

inline kx_dbrec GeogcsRecord(int code, const char* name) {
  kx_dbrec record = NamedRecord(name);
  record.values.geogcs = {code, 6326, 8901, 9102};
  return record;
}

class UserDatabase : public testing::Test {
 protected:
  void SetUp() override {
    unsetenv("KXDATABASE");
    kx_objedit_home_set("");
    kx_database_set_language("");
    kx_database_init(nullptr, /*cleanUpAtExit=*/false);
  }
  void TearDown() override { kx_database_term(); }

  // Closes the database opened before. The id, or -1.
  int OpenSpec(const std::string& text, uint32_t flags = 0) {
    Close();
    kx_database descriptor;
    EXPECT_EQ(kx_database_parse_spec(&descriptor, text.c_str(), 0, flags), 0);
    return m_id = kx_database_open(&descriptor, &m_err);
  }
  void Close() { kx_database_close(std::exchange(m_id, -1)); }

  // The code of the error, or 0.
  int ErrorOf(int result) const { return result >= 0 ? 0 : m_err.code; }
  int Add(uint32_t kind, const kx_dbrec& record, uint32_t type = KX_RECORD_OBJECT) {
    return ErrorOf(kx_database_addrec(m_id, kind, type, &record, &m_err));
  }
  int Count(uint32_t kind, uint32_t type = KX_RECORD_OBJECT) const {
    return kx_database_count_records(m_id, nullptr, kind, type);
  }

  // These fill m_record.
  bool Finds(uint32_t kind, const void* key, kx_key_type keyType,
             uint32_t type = KX_RECORD_OBJECT) {
    return kx_database_query(m_id, nullptr, kind, type, key, keyType, &m_record) == 0;
  }
  std::string NameOf(uint32_t kind, int code) {
    return Finds(kind, &code, KX_KEY_CODE) ? m_record.name : "(none)";
  }

  int m_id = -1;
  kx_err m_err;
  kx_dbrec m_record;
};

}  // namespace tabrinx
