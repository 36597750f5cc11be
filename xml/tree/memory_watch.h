#pragma once

#include <libxml/xmlerror.h>

#include <new>

namespace tabrinx {

// When libxml2 has no memory for a text or a part of a tree, it leaves that out and goes on. It
// tells only the thread's error handler, so what a whole operation has made counts after Check.
//
// While one of these lives, it is that handler, and nothing is printed. One may live inside
// another: each sees to its own operation, and then puts back the handler that was there.
class MemoryWatch {
 public:
  MemoryWatch() { xmlSetStructuredErrorFunc(this, Note); }
  MemoryWatch(const MemoryWatch&) = delete;
  MemoryWatch& operator=(const MemoryWatch&) = delete;
  ~MemoryWatch() { xmlSetStructuredErrorFunc(m_context, m_handler); }

  bool HasLacked() const { return m_hasLacked; }
  // Throws std::bad_alloc if memory has been lacking.
  void Check() const {
    if (m_hasLacked) throw std::bad_alloc();
  }

 private:
  static void Note(void* watch, xmlError* error) {
    if (error->code == XML_ERR_NO_MEMORY) static_cast<MemoryWatch*>(watch)->m_hasLacked = true;
  }

  const xmlStructuredErrorFunc m_handler = xmlStructuredError;
  void* const m_context = xmlStructuredErrorContext;
  bool m_hasLacked = false;
};

// A handler for the failures that libxml2 and libxslt tell of in plain messages alone. Its context
// is a bool, which becomes true.
inline void NoteMessage(void* wasCalled, const char*, ...) {
  *static_cast<bool*>(wasCalled) = true;
}

}  // namespace tabrinx
