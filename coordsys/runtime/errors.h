// Error records of the coordinate-system library, their message catalogue and the log.
//
// Every report goes to the host's callback and to the log (KXLOGFILE, KXLOGLEVEL, KXLOGCATEGORY),
// whether or not the caller passed a record. All functions may be called from any thread.

#pragma once

#include <cstdarg>

#include "coordsys/runtime/kinds.h"

namespace tabrinx {

inline constexpr int KX_SEVERITY_NONE = 0;
inline constexpr int KX_SEVERITY_INFO = 1;
inline constexpr int KX_SEVERITY_WARNING = 2;
inline constexpr int KX_SEVERITY_ERROR = 4;

inline constexpr int KX_CATEGORY_MEMORY = 0x01;
inline constexpr int KX_CATEGORY_ENTRY = 0x02;  // entries of a definition file
inline constexpr int KX_CATEGORY_FACTORY = 0x04;
inline constexpr int KX_CATEGORY_ARGUMENT = 0x08;
inline constexpr int KX_CATEGORY_WKT = 0x10;  // WKT and XML text
inline constexpr int KX_CATEGORY_DATABASE = 0x20;

enum kx_message_code : int {
#define KX_MESSAGE(code, constant, text) constant = code,
#include "coordsys/runtime/messages.def"
#undef KX_MESSAGE
};

// Owned by the caller, usually on the stack. Once cleared it keeps the first of the most severe
// reports made into it.
struct kx_err {
  int severity;
  int category;
  int code;
  char function[KX_MESSAGE_MAX];
  char message[KX_MESSAGE_MAX];
};

// Every function below accepts a null record.
void kx_err_clear(kx_err* err);
// A null or empty message stands for the catalogue text of the code.
void kx_err_set_text(kx_err* err, int severity, int category, int code, const char* function,
                     const char* message);
void kx_err_set(kx_err* err, int severity, int category, int code, const char* function);
// The message is the one argument alone, formatted by its letter: 'd' int, 'x' unsigned,
// 'f' double, 's' text.
void kx_err_set_arg(kx_err* err, int severity, int category, int code, const char* function,
                    int letter, ...);
// The message is the catalogue text, ": " and the formatted arguments.
void kx_err_printf(kx_err* err, int severity, int category, int code, const char* function,
                   const char* format, ...) __attribute__((format(printf, 6, 7)));
void kx_err_vprintf(kx_err* err, int severity, int category, int code, const char* function,
                    const char* format, va_list arguments);

struct kx_message {
  int code;
  const char* text;
};

// Selects the catalogue that the name begins with; an unknown name selects "en". Until it is
// called the environment variable KXLANG decides.
void kx_msg_set_language(const char* name);
void kx_msg_get_language(char* buffer);
const kx_message* kx_msg_lookup(int code);
// The buffers of these three hold KX_MESSAGE_MAX characters; each returns its buffer.
char* kx_msg_text(char* buffer, int code);
char* kx_msg_format_arg(char* buffer, int code, int letter, va_list arguments);
char* kx_msg_format_value(char* buffer, int code, int letter, ...);

using kx_err_callback = void (*)(void* userData, const kx_err* err);

// A null callback switches reporting off; a mask of -1 keeps the mask in force.
void kx_err_set_callback(void* userData, int severityMask, int categoryMask,
                         kx_err_callback callback);
void kx_err_get_callback(void** userData, int* severityMask, int* categoryMask,
                         kx_err_callback* callback);
void kx_log_write(const kx_err* record);

}  // namespace tabrinx
