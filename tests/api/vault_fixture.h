#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "api/tabrinxapi.h"
#include "tests/support/api_path.h"
#include "tests/support/scratch_folder.h"

namespace TabrinxAPI {

using Lines = std::vector<std::wstring>;

int Execute(Cartovault& vault, const std::wstring& sql);

// Reads the cursor to its end: a line for each row, with "|" between the values. Knows numbers and
// texts.
Lines ReadAll(EnumRows& rows);
Lines Select(Cartovault& vault, const std::wstring& sql);

// A new Cartovault, open in m_vault.
class VaultTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(CreateCartovault(m_path, m_vault), kOk); }

  void Run(const std::wstring& sql) { ASSERT_EQ(Execute(m_vault, sql), kOk) << sql; }
  Lines Select(const std::wstring& sql) { return TabrinxAPI::Select(m_vault, sql); }
  void Reopen() { ASSERT_EQ(OpenCartovault(m_path, m_vault), kOk); }
  std::wstring PathOf(const std::string& name) const {
    return tabrinx::ApiPath(m_folder.Narrow(name));
  }

  const tabrinx::ScratchFolder m_folder;
  const std::filesystem::path m_vaultFolder = m_folder.Narrow("test.kvt");
  const std::wstring m_path = tabrinx::ApiPath(m_vaultFolder);
  Cartovault m_vault;
};

}  // namespace TabrinxAPI
