// The message catalogues and the formatting of message arguments.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <span>

#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

struct Catalogue {
  const char* language;
  std::span<const kx_message> messages;  // ascending by code
};

// The entries of messages.def must ascend by code, because kx_msg_lookup searches by halving.
constexpr kx_message kEnglish[] = {
#define KX_MESSAGE(code, constant, text) {code, text},
#include "coordsys/runtime/messages.def"
#undef KX_MESSAGE
};

constexpr Catalogue kCatalogues[] = {{"en", kEnglish}};

// Null until a language is set or first needed; afterwards it points into kCatalogues, which lives
// as long as the program.
constinit std::atomic<const Catalogue*> g_catalogue = nullptr;

const Catalogue& CurrentCatalogue() {
  // An unset KXLANG gives null, which compares as an empty name and so ends in the first
  // catalogue.
  if (g_catalogue == nullptr) kx_msg_set_language(std::getenv("KXLANG"));
  return *g_catalogue;
}

}  // namespace

void kx_msg_set_language(const char* name) {
  // Only as many significant characters as the catalogue's own name has are compared, so "EN_us"
  // selects "en".
  const Catalogue* found = std::ranges::find_if(kCatalogues, [&](const Catalogue& catalogue) {
    return kx_name_compare_len2(name, catalogue.language) == 0;
  });
  g_catalogue = found != std::end(kCatalogues) ? found : kCatalogues;
}

void kx_msg_get_language(char* buffer) { kx_str_copy(buffer, CurrentCatalogue().language); }

const kx_message* kx_msg_lookup(int code) {
  const std::span<const kx_message> messages = CurrentCatalogue().messages;
  // The search stops at the first code not below the wanted one: with codes 3 and 7, asking for 5
  // lands on 7, hence the second test.
  const auto found = std::ranges::lower_bound(messages, code, {}, &kx_message::code);
  return found != messages.end() && found->code == code ? &*found : nullptr;
}

char* kx_msg_text(char* buffer, int code) {
  const kx_message* message = kx_msg_lookup(code);
  if (message == nullptr) return kx_int_to_string(code, buffer);
  kx_str_copy_n(buffer, message->text, KX_MESSAGE_MAX);
  return buffer;
}

// The letter decides the type read from the list, so it must match what the caller passed; a
// letter other than d, f, x and s reads nothing and gives an empty text. Afterwards the caller may
// only end the list.
char* kx_msg_format_arg(char* buffer, int /*code*/, int letter, va_list arguments) {
  switch (letter) {
    case 'd':
      return kx_int_to_string(va_arg(arguments, int), buffer);
    case 'f':
      return kx_double_to_string(va_arg(arguments, double), buffer, KX_DIGITS_MAX);
    case 'x':
      kx_snprintf(buffer, KX_MESSAGE_MAX, "%x", va_arg(arguments, unsigned));
      return buffer;
    default:
      kx_str_copy_n(buffer, letter == 's' ? va_arg(arguments, const char*) : "", KX_MESSAGE_MAX);
      return buffer;
  }
}

char* kx_msg_format_value(char* buffer, int code, int letter, ...) {
  va_list arguments;
  va_start(arguments, letter);
  kx_msg_format_arg(buffer, code, letter, arguments);
  va_end(arguments);
  return buffer;
}

}  // namespace tabrinx
