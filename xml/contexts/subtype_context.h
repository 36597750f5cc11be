#pragma once

#include <cstdint>
#include <string_view>

#include "xml/contexts/stored_contexts.h"

namespace tabrinx::XMLImplementation {

// Reads and edits the subtypes in a table's stored definition. Unlike the other contexts it takes
// any number of edits, so that enabling subtypes is stored once:
//
//   SubtypeContext context(stored);
//   context.SetSubtypeField(fieldName);
//   context.SetDefaultSubtypeCode(context.CreateSubtype(subtype));
//   ... check context.GetDomainNames(), then store context.GetStoredXml().
//
// `subtype` is a caller's Subtype document; one that breaks the schema throws E_FAIL. Subtype names
// are compared with case. Neither names nor codes are checked for repeats.
class SubtypeContext : public StoredDefinitionContext {
 public:
  static constexpr int32_t kNoDefaultCode = -1;

  using StoredDefinitionContext::StoredDefinitionContext;

  // Also makes the list of subtypes. One that is there already keeps its subtypes.
  void SetSubtypeField(TextView fieldName);
  using StoredDefinitionContext::DropAllSubtypes;

  // Appends the subtype and returns its code. Throws E_FAIL while there is no list of subtypes.
  int32_t CreateSubtype(std::string_view subtype);
  // Replaces every subtype of that document's name. Throws E_FAIL when there is none.
  void AlterSubtype(std::string_view subtype);
  // Removes the last subtype of that name, if there is any.
  void DeleteSubtype(TextView name);

  int32_t GetDefaultSubtypeCode() const;
  // Whether a subtype has that code is not asked.
  void SetDefaultSubtypeCode(int32_t code);
};

}  // namespace tabrinx::XMLImplementation
