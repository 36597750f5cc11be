#include "coordsys/runtime/reporter.h"

#include "coordsys/runtime/text_util.h"

namespace tabrinx {

Reporter::FunctionName Reporter::Function() const {
  const char* word = kx_type_to_name(m_kind);
  FunctionName name;
  kx_snprintf(name.text, sizeof name.text, "kx_%s_%s", *word ? word : "object", m_member);
  return name;
}

void Reporter::Report(int severity, int code, const char* argument) const {
  kx_err_set_text(m_err, severity, m_category, code, Function().text, argument);
}

std::nullptr_t Reporter::Error(int code, const char* argument) const {
  Report(KX_SEVERITY_ERROR, code, argument);
  return nullptr;
}

std::nullptr_t Reporter::Error(int code, const char* name, const char* detail) const {
  kx_err_printf(m_err, KX_SEVERITY_ERROR, m_category, code, Function().text, "%s: %s", name,
                detail);
  return nullptr;
}

std::nullptr_t Reporter::Error(int code, const char* name, double detail) const {
  kx_err_printf(m_err, KX_SEVERITY_ERROR, m_category, code, Function().text, "%s: %f", name,
                detail);
  return nullptr;
}

std::nullptr_t Reporter::NoMemory(const char* name) const {
  return Reporter(m_err, KX_CATEGORY_MEMORY, m_kind, m_member).Error(KX_ERR_NO_MEMORY, name);
}

}  // namespace tabrinx
