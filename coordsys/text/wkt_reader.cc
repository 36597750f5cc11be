/*
 * Builds objects from WKT by recursive descent over a flat table of tokens, in which depth alone
 * marks the nesting. ReadWktText() fills the table, ReadWktTokens() cuts out one clause and finds
 * its kind, and ReadClause() checks its size before a WktClause reads it. The kind's own read
 * function takes the fixed values and calls ReadRest(), which comes back to ReadClause() for each
 * inner clause it knows. An object read from a text with missing brackets is tested once more at
 * the end and may still be refused.
 */
#include "coordsys/text/wkt_reader.h"

#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

using Tokens = std::span<const kx_token>;

constexpr char kFromTokens[] = "from_tokens";

// The first token with all that lies inside it.
Tokens FirstClause(Tokens tokens) {
  // Needs at least one token. For depths 1, 2, 2, 1 the result is the first three tokens; a plain
  // value is a clause of one token.
  size_t end = 1;
  while (end < tokens.size() && tokens[end].depth > tokens[0].depth) ++end;
  return tokens.first(end);
}

bool IsKeywordOf(const kx_class_entry& kind, const char* word) {
  return kx_name_compare(word, kind.keyword) == 0 ||
         (kind.otherKeyword && kx_name_compare(word, kind.otherKeyword) == 0);
}

// The one of `kinds` whose clauses begin with `word`, or null.
const kx_class_entry* KindWithKeyword(uint32_t kinds, const char* word) {
  // If the whole set has a class entry of its own, that entry alone decides and the single bits
  // are not tried.
  if (const kx_class_entry* kind = kx_class_lookup(kinds)) {
    return IsKeywordOf(*kind, word) ? kind : nullptr;
  }
  for (uint32_t rest = kinds; rest != 0; rest &= rest - 1) {
    // Isolates the lowest set bit, which the loop then clears: 12 is tried as 4 and then as 8.
    const kx_class_entry* kind = kx_class_lookup(rest & -rest);
    if (kind && IsKeywordOf(*kind, word)) return kind;
  }
  return nullptr;
}

// The same for a part. The place of a unit of any dimension takes all three keywords.
const kx_class_entry* KindOfPart(uint32_t kinds, const char* word) {
  const kx_class_entry* kind = KindWithKeyword(kinds, word);
  for (const uint32_t member : KindMembers(kinds)) {
    if (!kind && kinds == KX_TYPE_UNIT) kind = KindWithKeyword(member, word);
  }
  return kind;
}

kx_object* ReadClause(const kx_class_entry& kind, Tokens tokens, const char* auth, kx_err* err) {
  kx_err_clear(err);
  const Reporter reporter(err, KX_CATEGORY_WKT, kind.kind, kFromTokens);
  // This must come first: the next test reads tokens[1], and WktClause::Number() takes tokens
  // without looking for the end. A kind's minimum therefore has to be at least 2 and cover its
  // fixed numbers.
  if (std::ssize(tokens) < kind.minimumTokens)
    return reporter.Error(KX_ERR_WKT_INSUFFICIENT_TOKENS);
  if (tokens[1].depth > tokens[0].depth + 1) return reporter.Error(KX_ERR_WKT_NAME_NOT_FOUND);
  return WktClause(kind, tokens, auth, err).Read();
}

// Whether a clause that is sound but lacks its last `openBrackets` closing brackets may have lost
// inner clauses with them that would make it another definition. A missing part gives a loss away;
// what is optional does not: parameters, and the second system of a compound.
bool MayHaveLostMeaning(Tokens clause, int openBrackets) {
  // Missing brackets belong to the last clause of each level, so the search follows only the last
  // inner clause and counts one bracket off per step. With none left, the clause was closed in the
  // text and is complete.
  if (openBrackets == 0 || clause.size() < 2) return false;
  int systems = 0;
  bool hasParameters = false;
  bool parametersEnded = false;  // Writers put them in one run, and the unit before or behind it.
  Tokens inner;
  for (Tokens rest = clause.subspan(1); !rest.empty(); rest = rest.subspan(inner.size())) {
    inner = FirstClause(rest);
    // A single token is a value, even if it reads like a keyword.
    const char* word = inner.size() > 1 ? inner[0].text : "";
    if (KindWithKeyword(KX_TYPE_COORDSYS | KX_TYPE_VERTCS, word)) ++systems;
    // A linear unit behind the parameters shows that their run was complete, one in front of them
    // shows nothing. PARAMETER, UNIT therefore passes, while UNIT, PARAMETER counts as a possible
    // loss.
    if (IsKeywordOf(kLinunitClass, word)) parametersEnded = hasParameters;
    if (IsKeywordOf(kParameterClass, word)) {
      hasParameters = true;
      parametersEnded = false;
    }
  }
  const kx_class_entry* kind = KindWithKeyword(kx_system::kKind, clause[0].text);
  if (kind == &kHvcoordsysClass && systems < 2) return true;
  if (kind && (kind->kind & KX_TYPES_OF_TRANSFORMATIONS)) return true;
  if (kind && kind->takesParameters && !parametersEnded) return true;
  return MayHaveLostMeaning(inner, openBrackets - 1);
}

// Whether more than closing brackets may be missing at the end of a text that has been tokenized.
bool IsCutOff(const char* text, const kx_tokens& tokens) {
  if (tokens.code != KX_ERR_WKT_MISSING_BRACKETS) return false;
  // Anything behind the last closing bracket is an unfinished value: in a text that ends with
  // 0.0174 the next digits may be gone.
  const bool endsInsideAValue = *kx_wkt_tail(text) != '\0';
  // For this code the tokenizer's message is nothing but the number of open brackets, which is why
  // it can be read back as a number.
  return endsInsideAValue ||
         MayHaveLostMeaning(Tokens(tokens.tokens, tokens.count), kx_atoi(tokens.message));
}

const char* ExpectedKeywords(uint32_t kinds) {
  if (kinds == KX_TYPE_ANGUNIT) return "angunit/unit";
  if (kinds == KX_TYPE_LINUNIT) return "linunit/unit";
  return kx_type_to_name(kinds);
}

}  // namespace

kx_object* ReadWktText(const kx_class_entry& kind, const char* text, const char* auth,
                       kx_err* err) {
  kx_tokens tokens;
  int result = kx_wkt_tokenize(&tokens, text, kind.keyword);
  // The second keyword is tried only if the first does not occur; any other problem stands as
  // reported.
  if (kind.otherKeyword && tokens.code == KX_ERR_WKT_KEYWORD_NOT_FOUND) {
    result = kx_wkt_tokenize(&tokens, text, kind.otherKeyword);
  }
  const Reporter reporter(err, KX_CATEGORY_WKT, kind.kind, "from_wkt_errext");
  if (tokens.severity != KX_SEVERITY_NONE) {
    reporter.Report(tokens.severity, tokens.code, tokens.message);
  }
  // The result decides here and not the severity: missing brackets and an empty text are both
  // warnings, but only the first leaves tokens to read.
  if (result != 0) return nullptr;
  OwnedObject object(ReadWktTokens(kind.kind, tokens, auth, 0, nullptr, err));
  if (object && IsCutOff(text, tokens)) return reporter.Error(tokens.code, tokens.message);
  return object.release();
}

kx_object* ReadWktTokens(uint32_t kinds, const kx_tokens& tokens, const char* auth, int start,
                         int* next, kx_err* err) {
  kx_err_clear(err);
  const Reporter reporter(err, KX_CATEGORY_WKT, kinds, kFromTokens);
  if (start < 0 || start >= tokens.count) {
    char number[KX_NUMBER_MAX];
    return reporter.Error(KX_ERR_WKT_TOKEN_START, kx_int_to_string(start, number));
  }
  const Tokens clause = FirstClause(Tokens(tokens.tokens, tokens.count).subspan(start));
  // Set before the clause is read, so a caller can go on behind a clause that fails. A `start` out
  // of range leaves it untouched.
  if (next) *next = start + static_cast<int>(clause.size());

  if (const kx_class_entry* kind = KindWithKeyword(kinds, clause[0].text)) {
    return ReadClause(*kind, clause, auth, err);
  }
  const kx_class_entry* expected = kx_class_lookup(kinds);
  if (expected && std::ssize(clause) < expected->minimumTokens) {
    return reporter.Error(KX_ERR_WKT_INSUFFICIENT_TOKENS);
  }
  return reporter.Error(KX_ERR_WKT_KEYWORD_NOT_FOUND, ExpectedKeywords(kinds));
}

// m_name is initialized through nameAsRead(), which reads m_tokens, so m_tokens must stay declared
// before m_name.
WktClause::WktClause(const kx_class_entry& kind, Tokens tokens, const char* auth, kx_err* err)
    : m_kind(kind),
      m_tokens(tokens),
      m_auth(auth),
      m_reporter(err, KX_CATEGORY_WKT, kind.kind, kFromTokens),
      m_name(kind.kind, nameAsRead(), auth) {}

kx_object* WktClause::Read() {
  kx_object* object = m_parts.HandOver(m_kind.read(*this), m_name.spelling());
  if (object) object->status = KX_STATUS_STRING;
  return object;
}

std::optional<double> WktClause::Number(int missingError) {
  const kx_token& token = m_tokens[m_next++];
  if (token.depth == m_tokens[1].depth) return kx_string_to_double(token.text);
  Refuse(missingError);
  return std::nullopt;
}

const char* WktClause::OptionalValue() {
  if (m_next == m_tokens.size() || m_tokens[m_next].depth != m_tokens[1].depth) return nullptr;
  // The cursor moves only past a value. An inner clause stays in place for ReadRest().
  return FirstClause(m_tokens.subspan(m_next)).size() == 1 ? m_tokens[m_next++].text : nullptr;
}

bool WktClause::ReadRest(std::span<const char*> values) {
  while (m_next < m_tokens.size()) {
    const Tokens inner = FirstClause(m_tokens.subspan(m_next));
    const char* word = inner[0].text;
    // The cursor passes the whole clause before it is examined, so an unknown one is skipped with
    // all its contents.
    m_next += inner.size();

    if (m_kind.takesParameters && IsKeywordOf(kParameterClass, word)) {
      if (!ReadParameter(inner)) return false;
      continue;
    }
    const kx_class_entry* kind = nullptr;
    // Find() returns as soon as the predicate accepts, so `kind` belongs to the place that it
    // returns.
    const ObjectParts::Place place = m_parts.Find(m_kind, [&](uint32_t kinds) {
      kind = KindOfPart(kinds, word);
      return kind != nullptr;
    });
    if (place.object) {
      if (!ReadPart(place, *kind, inner)) return false;
    } else if (inner.size() == 1 && !values.empty()) {
      // With room for two, the values a, b, c leave a and c: the last element is overwritten by
      // each later value.
      values.front() = word;
      if (values.size() > 1) values = values.subspan(1);
    }
  }
  return HasRequiredParts();
}

bool WktClause::ReadPart(const ObjectParts::Place& place, const kx_class_entry& kind,
                         Tokens tokens) {
  // Find() prefers a free twin, so an occupied place means that there is one part too many.
  if (*place.object) {
    Refuse(place.rule->duplicateError);
    return false;
  }
  // Stored texts rely on these kinds passing over broken metadata when nobody asks for errors.
  const bool forgiven =
      kind.kind == KX_TYPE_METADATA && !err() &&
      (m_kind.kind & (KX_TYPE_VERTCS | KX_TYPE_HVCOORDSYS | KX_TYPES_OF_TRANSFORMATIONS));
  // Takes the error of forgiven metadata, so that running out of memory can be told from a broken
  // clause. The former still fails the whole clause; the latter just leaves the place empty.
  kx_err own;
  place.object->reset(ReadClause(kind, tokens, m_auth, forgiven ? &own : err()));
  return *place.object || (forgiven && own.code != KX_ERR_NO_MEMORY);
}

bool WktClause::ReadParameter(Tokens tokens) {
  OwnedObject parameter(ObjectAs<kx_parameter>(ReadClause(kParameterClass, tokens, m_auth, err())));
  if (!parameter) return false;
  // On success the parameter array is the owner and `parameter` is empty. On failure it is still
  // held here, so its name can go into the message.
  const int error = m_parts.AddParameter(m_kind.kind, parameter);
  if (error != 0) m_reporter.Error(error, nameAsRead(), parameter->name);
  return error == 0;
}

bool WktClause::HasRequiredParts() const {
  bool complete = true;
  for (size_t i = 0; i < m_kind.partRules.size(); ++i) {
    // Rules and parts share their index, and 0 marks an optional part. The loop goes on after a
    // gap, so each missing part is reported.
    const int error = m_kind.partRules[i].missingError;
    if (error == 0 || m_parts.parts[i]) continue;
    Refuse(error);
    complete = false;
  }
  return complete;
}

}  // namespace tabrinx
