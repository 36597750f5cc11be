// The operations on datasets that the tortures try, a workspace to try them on, and what must hold
// of it afterwards. Whatever does not hold is thrown as a std::runtime_error.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tests/catalog/dataset_fixture.h"

namespace tabrinx {

using Action = std::function<HRESULT(ExtendedCatalog&)>;

struct Operation {
  std::string name;
  Action action;
  // The table that the other user has open meanwhile.
  const char16_t* heldTable = u"Roads";
  // Leads from the old state to one more that a failure may leave.
  std::vector<Action> halfWays = {};
};

std::vector<Operation> MakeOperations();

// That of CreateSampleWorkspace, and the feature class Stops, which has rows and indexes.
HRESULT CreateOperationsWorkspace(const Path& folder);

struct State {
  static State Of(ExtendedCatalog& catalog) {
    return {PictureOfTables(catalog), PictureOfItems(catalog)};
  }
  bool operator==(const State&) const = default;

  std::string Text() const {
    std::string text;
    for (const Picture* picture : {&tables, &items}) {
      for (const auto& [name, entry] : *picture) text += "\n    " + name + " = " + entry;
    }
    return text;
  }

  Picture tables;
  Picture items;
};

void Expect(bool holds, const std::string& complaint);

// Begins as every change of a dataset does, and changes nothing.
void FinishEarlierChanges(ExtendedCatalog& catalog);

// Of Stops, under either of its names. Just after a fault an index may be lost, but never wrong.
void ExpectIndexesEqualScans(ExtendedCatalog& catalog, const Picture& tables, bool mustAnswer);

// The workspace has no files but those of its tables.
void ExpectNoLeftovers(ExtendedCatalog& catalog);

// Each of the tables takes one more row, which `reader` sees.
void ExpectTablesTakeRows(ExtendedCatalog& writer, ExtendedCatalog& reader, const Picture& tables);

}  // namespace tabrinx
