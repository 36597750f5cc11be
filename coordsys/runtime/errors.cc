/*
 * Builds error records and delivers them to the host's callback, to the log and to the caller's
 * record, in that order. The formatting variants only prepare a message; they all end in
 * kx_err_set_text, which fills a local record, passes it to kx_log_write and then decides whether
 * the caller's record takes it over. The callback settings and the log have separate mutexes, and
 * neither is held while the host's function runs.
 */
#include "coordsys/runtime/errors.h"

#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/os_layer.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

// Selects reports by their bits; the severities are no threshold.
struct Filter {
  int severities = 0;
  int categories = 0;

  // Both masks must share a bit with the record. Severities of 6 pass warnings (2) and errors (4)
  // but not infos (1); a record of category 0 passes no filter, not even one of all bits.
  bool Passes(const kx_err& record) const {
    return (record.severity & severities) != 0 && (record.category & categories) != 0;
  }
};

struct Callback {
  kx_err_callback function = nullptr;
  void* userData = nullptr;
  Filter filter;
};

constinit std::mutex g_callbackMutex;
constinit Callback g_callback;

Callback CurrentCallback() {
  const std::lock_guard lock(g_callbackMutex);
  return g_callback;
}

const char* SeverityWord(int severity) {
  switch (severity) {
    case KX_SEVERITY_INFO:
      return "info";
    case KX_SEVERITY_WARNING:
      return "warning";
    case KX_SEVERITY_ERROR:
      return "error";
    default:
      return "?";
  }
}

// An unset or empty variable selects everything, as -1 has all bits set, while "0" silences the
// log.
int MaskFromEnvironment(const char* variable) {
  constexpr int kEverything = -1;
  const char* value = std::getenv(variable);
  return kx_str_is_empty(value) ? kEverything : kx_atoi(value);
}

// The log that the environment asks for at the time of the first report.
class Log {
 public:
  Log() : m_filter{MaskFromEnvironment("KXLOGLEVEL"), MaskFromEnvironment("KXLOGCATEGORY")} {
    // secure_getenv gives null in a setuid program, so there the environment cannot name a file to
    // write. A null or overlong destination leaves m_destination empty, which means no log.
    const char* destination = secure_getenv("KXLOGFILE");
    if (destination != nullptr && std::strlen(destination) < PATH_MAX) {
      kx_str_copy(m_destination, destination);
    }
  }

  void Write(const kx_err& record) {
    // Keeps the lines of different threads apart and guards m_destination, which is emptied when
    // the file cannot be opened. One such failure ends logging for the rest of the process.
    const std::lock_guard lock(m_mutex);
    if (*m_destination == '\0' || !m_filter.Passes(record)) return;
    char text[KX_MESSAGE_MAX];
    char line[KX_BUFFER_MAX];
    kx_snprintf(line, sizeof line, "%s: [%s] %s: %s\n", record.function,
                SeverityWord(record.severity), kx_msg_text(text, record.code), record.message);
    // Only the first character counts, so a file path that begins with '!' or '-' is never opened
    // as a file.
    if (*m_destination == kToDebugger) {
      kx_debug_printf("%s", line);
    } else if (*m_destination == kToStandardError) {
      std::fputs(line, stderr);
    } else if (FILE* file = kx_fopen_utf8(m_destination, "a")) {
      // Closing after each record flushes the line, so it does not wait in a buffer that a crash
      // would lose.
      std::fputs(line, file);
      std::fclose(file);
    } else {
      *m_destination = '\0';
    }
  }

 private:
  static constexpr char kToDebugger = '!';
  static constexpr char kToStandardError = '-';

  std::mutex m_mutex;
  Filter m_filter;
  char m_destination[PATH_MAX] = "";
};

}  // namespace

void kx_err_clear(kx_err* err) {
  if (err == nullptr) return;
  err->severity = KX_SEVERITY_NONE;
  err->category = 0;
  err->code = KX_ERR_NONE;
  err->function[0] = '\0';
  err->message[0] = '\0';
}

void kx_err_set_text(kx_err* err, int severity, int category, int code, const char* function,
                     const char* message) {
  kx_err record{severity, category, code, "", ""};
  kx_str_copy_n(record.function, function, KX_MESSAGE_MAX);
  if (kx_str_copy_n(record.message, message, KX_MESSAGE_MAX) == 0) {
    kx_msg_text(record.message, code);
  }
  kx_log_write(&record);
  // Strictly greater: an error (4) replaces a warning (2), but a second error does not replace the
  // first. The old severity is read here, so a new record must go through kx_err_clear before its
  // first use.
  if (err != nullptr && severity > err->severity) *err = record;
}

void kx_err_set(kx_err* err, int severity, int category, int code, const char* function) {
  kx_err_set_text(err, severity, category, code, function, nullptr);
}

// `letter` is an int because va_start must not follow a parameter that promotion would change,
// such as a char.
void kx_err_set_arg(kx_err* err, int severity, int category, int code, const char* function,
                    int letter, ...) {
  char message[KX_MESSAGE_MAX];
  va_list arguments;
  va_start(arguments, letter);
  kx_msg_format_arg(message, code, letter, arguments);
  va_end(arguments);
  kx_err_set_text(err, severity, category, code, function, message);
}

void kx_err_vprintf(kx_err* err, int severity, int category, int code, const char* function,
                    const char* format, va_list arguments) {
  char text[KX_MESSAGE_MAX];
  char message[KX_MESSAGE_MAX];
  const int length = kx_snprintf(message, sizeof message, "%s: ", kx_msg_text(text, code));
  // Continues on the terminator of the prefix: after 20 characters, 236 of the 256 are left for
  // the arguments.
  kx_vsnprintf(message + length, sizeof message - length, format, arguments);
  kx_err_set_text(err, severity, category, code, function, message);
}

void kx_err_printf(kx_err* err, int severity, int category, int code, const char* function,
                   const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  kx_err_vprintf(err, severity, category, code, function, format, arguments);
  va_end(arguments);
}

void kx_err_set_callback(void* userData, int severityMask, int categoryMask,
                         kx_err_callback callback) {
  constexpr int kUnchanged = -1;
  const std::lock_guard lock(g_callbackMutex);
  g_callback.function = callback;
  g_callback.userData = callback != nullptr ? userData : nullptr;
  // The masks start at 0, so a first registration that passes -1 for either of them receives no
  // reports.
  if (severityMask != kUnchanged) g_callback.filter.severities = callback ? severityMask : 0;
  if (categoryMask != kUnchanged) g_callback.filter.categories = callback ? categoryMask : 0;
}

void kx_err_get_callback(void** userData, int* severityMask, int* categoryMask,
                         kx_err_callback* callback) {
  // The values come from one copy, so a concurrent kx_err_set_callback cannot mix old and new
  // ones.
  const Callback current = CurrentCallback();
  if (userData != nullptr) *userData = current.userData;
  if (severityMask != nullptr) *severityMask = current.filter.severities;
  if (categoryMask != nullptr) *categoryMask = current.filter.categories;
  if (callback != nullptr) *callback = current.function;
}

void kx_log_write(const kx_err* record) {
  if (record == nullptr) return;
  // The copy lets the host's function call kx_err_set_callback without a deadlock. In return, a
  // thread that already holds its copy may still call the old function with the old userData
  // shortly after a change.
  const Callback callback = CurrentCallback();
  if (callback.function != nullptr && callback.filter.Passes(*record)) {
    callback.function(callback.userData, record);
  }
  static Log log;
  log.Write(*record);
}

}  // namespace tabrinx
