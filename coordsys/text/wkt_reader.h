// Reads definitions from well-known text (coordsys/text/wkt_writer.h has the form). After its name
// and its fixed values a clause may have its inner clauses in any order; unknown ones are skipped.
#pragma once

#include <optional>

#include "coordsys/runtime/reporter.h"
#include "coordsys/text/object_text.h"

namespace tabrinx {

// Reads the first clause of a kind in `text`. Closing brackets may be missing at the end, but a
// text that may have lost digits, parameters or a system with them is refused.
kx_object* ReadWktText(const kx_class_entry& kind, const char* text, const char* auth, kx_err* err);

// Reads the clause at token `start`, which is of one of `kinds`.
kx_object* ReadWktTokens(uint32_t kinds, const kx_tokens& tokens, const char* auth, int start,
                         int* next, kx_err* err);

// One clause while it is read: a cursor behind its name, and the parts found so far. A kind's
// Read() takes its values from it, calls ReadRest(), and returns what its constructor makes.
class WktClause {
 public:
  // `tokens` are those of the clause, at least its keyword and its name.
  WktClause(const kx_class_entry& kind, std::span<const kx_token> tokens, const char* auth,
            kx_err* err);

  // The object with all that belongs to it, or null with the reason reported.
  kx_object* Read();

  const char* name() const { return m_name.name(); }
  const char* nameAsRead() const { return m_tokens[1].text; }
  kx_err* err() const { return m_reporter.err(); }

  // The next token, which the kind's minimum of tokens guarantees, as a number. Nothing, and
  // `missingError` reported, when it lies inside an inner clause.
  std::optional<double> Number(int missingError);
  // The next token if it is a value and not the start of an inner clause; else null.
  const char* OptionalValue();

  // Reads the inner clauses and tests that none is missing. The values between them go to
  // `values`, whose last element gets each that is left over.
  bool ReadRest(std::span<const char*> values = {});
  const ObjectParts& parts() const { return m_parts; }
  // Calls the constructor of a kind that has nothing but a name and parts.
  kx_object* Assemble() const { return m_kind.assemble(name(), m_parts, err()); }

  std::nullptr_t Refuse(int code) const { return m_reporter.Error(code, nameAsRead()); }
  std::nullptr_t Refuse(int code, double value) const {
    return m_reporter.Error(code, nameAsRead(), value);
  }
  std::nullptr_t Refuse(int code, const char* detail) const {
    return m_reporter.Error(code, nameAsRead(), detail);
  }
  void Warn(int code) const { m_reporter.Warning(code, nameAsRead()); }

 private:
  bool ReadPart(const ObjectParts::Place& place, const kx_class_entry& kind,
                std::span<const kx_token> tokens);
  bool ReadParameter(std::span<const kx_token> tokens);
  bool HasRequiredParts() const;

  const kx_class_entry& m_kind;
  std::span<const kx_token> m_tokens;
  size_t m_next = 2;
  const char* m_auth;
  Reporter m_reporter;
  CanonicalName m_name;
  ObjectParts m_parts;
};

}  // namespace tabrinx
