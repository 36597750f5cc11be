// Makes a TestTable a table of a workspace: its files, its document and its row in the catalogue.
#pragma once

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/datafile_ptr.h"
#include "catalog/tables/system_catalog_writer.h"
#include "storage/rows/table_files.h"
#include "tests/support/compressed_table_writer.h"
#include "tests/support/file_bytes.h"

namespace tabrinx::cdf {

// A blob as the current format stores it.
inline std::vector<uint8_t> StoredBlob(std::string_view bytes, bool deflated) {
  // The 32-bit prefix is the unpacked length of a deflated blob, or 0 for bytes stored as they
  // are: "abc" without deflating becomes four zero bytes and the three letters.
  std::vector<uint8_t> stored;
  ByteWriter out(&stored);
  out.Write<uint32_t>(deflated ? bytes.size() : 0);
  if (!deflated) {
    out.WriteBytes(bytes.data(), bytes.size());
    return stored;
  }
  // Room is made for the worst case. compress then sets `size` to the length it used, and the
  // resize cuts off the rest but counts the prefix in.
  uLongf size = compressBound(bytes.size());
  compress(out.Extend(size), &size, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
  stored.resize(sizeof(uint32_t) + size);
  return stored;
}

// Writes the bits of the double rather than decimal digits, so nothing is lost to rounding: -4096
// becomes 0xc0b0000000000000. That takes 18 characters and the closing zero, which fit into
// `digits`.
inline std::string DoubleElement(const std::string& name, double value) {
  char digits[20];
  std::snprintf(digits, sizeof digits, "0x%016" PRIx64, std::bit_cast<uint64_t>(value));
  return '<' + name + '>' + digits + "</" + name + '>';
}

// Every domain reaches from -4096 to 4096, and every tolerance is 1/64. `fileName` is the
// document's own.
inline std::string MakeTableDocument(const TestTable& table, const std::string& fileName) {
  std::string text = "<metadata><db_schema><table name=\"t\">";
  text += IsFormat9x0(table.info) ? "<path>" + fileName + ".tqc</path>" : "<indices/>";
  for (const std::string dimension : {"x", "y", "z", "m"}) {
    text += DoubleElement("domain_min" + dimension, -4096);
    text += DoubleElement("domain_max" + dimension, 4096);
  }
  for (const char* name : {"tolerance_xy", "tolerance_z", "tolerance_m"}) {
    text += DoubleElement(name, 1.0 / 64);
  }
  text += DoubleElement("resolution_m", table.info.mResolution);
  text += "<sp_ind_grid_count>1</sp_ind_grid_count>" + DoubleElement("sp_ind_grid_size_0", 100);
  return text + "</table></db_schema></metadata>";
}

inline void SaveText(const std::string& path, std::string_view text) {
  SaveFile(path, {text.begin(), text.end()});
}

// The paths that were written, with the table file's contents and chunk positions, so that a test
// can find a chunk on disk and change it.
struct InstalledTable {
  std::string document;
  std::string tableFile;
  TestTableFile contents;
};

// All names grow from the document's: for a document "a" the older format gives "a.tqc", "a.tqi"
// if it has shapes, and "a.tqc.prj" if there is a spatial reference text. The current one gives
// "a.cdf".
inline InstalledTable WriteCompressedFiles(const Path& path, const TestTable& table) {
  const bool isOlder = IsFormat9x0(table.info);
  InstalledTable installed{ToUtf8(path.Text()), {}, WriteTableFile(table)};
  installed.tableFile = installed.document + (isOlder ? ".tqc" : ".cdf");
  SaveText(installed.document, MakeTableDocument(table, ToUtf8(path.GetFileName())));
  SaveFile(installed.tableFile, installed.contents.bytes);
  if (!installed.contents.companion.empty()) {
    SaveFile(installed.document + ".tqi", installed.contents.companion);
  }
  if (isOlder && table.info.spatialReferenceText) {
    SaveText(installed.tableFile + ".prj", ToUtf8(*table.info.spatialReferenceText));
  }
  return installed;
}

// A table of that name, which nobody may have open, is replaced and keeps its item.
inline InstalledTable InstallCompressedTable(Catalog& catalog, TextView name,
                                             const TestTable& table) {
  const auto require = [](HRESULT result) {
    if (FAILED(result)) throw std::runtime_error("cannot list a compressed table");
  };
  std::vector<ListedTable> tables;
  require(catalog.ListTables(&tables));
  const auto listed = std::ranges::find(tables, name, &ListedTable::name);

  DatafilePtr list;
  require(OpenDatafile(&catalog, kSystemCatalogTable, OpenMode::kReadOnly, &list));
  SystemCatalogWriter writer(&catalog, list.get());
  require(writer.Begin());
  // A listed table keeps its id and thus its path; a new name gets the next free id.
  const int32_t id = listed != tables.end() ? listed->entry.id : writer.GetNextTableId();
  const Path path = catalog.TableFilePath(id, /*isDelta=*/false);
  // Must come before writing, because the old table may have had the other format, whose files
  // have other endings. It also has to succeed for a new id.
  require(DeleteTableFiles(path));
  InstalledTable installed = WriteCompressedFiles(path, table);
  // Comes after the files, so that a new table is not listed before they are written.
  require(listed != tables.end() ? writer.SetFormat(id, DatafileFormat::kCompressed)
                                 : writer.Insert(id, name, DatafileFormat::kCompressed));
  return installed;
}

}  // namespace tabrinx::cdf
