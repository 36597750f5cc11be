// The configuration keywords of configuration_keywords.h as reference-counted objects. Their
// setters change the object alone, never KVT_DBTune, and their getters hand out new copies of the
// texts. They belong to the thread that is using the catalogue.
#pragma once

#include <string>

#include "catalog/tables/configuration_keywords.h"
#include "platform/unicode.h"
#include "system/objects/list_enumerator.h"

namespace tabrinx {

struct IConfigurationParameter : IUnknown {
  TABRINX_INTERFACE(IConfigurationParameter, IUnknown);
  virtual HRESULT GetName(BSTR* name) = 0;
  virtual HRESULT GetConfigurationString(BSTR* value) = 0;
};

struct IConfigurationParameter2 : IConfigurationParameter {
  TABRINX_INTERFACE(IConfigurationParameter2, IConfigurationParameter);
  virtual HRESULT SetName(TextView name) = 0;
  virtual HRESULT SetConfigurationString(TextView value) = 0;
};

struct IEnumConfigurationParameter : IUnknown {
  TABRINX_INTERFACE(IEnumConfigurationParameter, IUnknown);
  // S_FALSE and a null pointer after the last.
  virtual HRESULT Next(IConfigurationParameter** parameter) = 0;
  virtual HRESULT Reset() = 0;
};

struct IConfigurationKeyword : IUnknown {
  TABRINX_INTERFACE(IConfigurationKeyword, IUnknown);
  virtual HRESULT GetType(KeywordType* type) = 0;
  virtual HRESULT GetName(BSTR* name) = 0;
  virtual HRESULT GetDescription(BSTR* description) = 0;
  // Reads the table at the first call. E_UNEXPECTED without a catalogue.
  virtual HRESULT GetComment(BSTR* comment) = 0;
  // Always the same enumerator, so Reset it before a walk. Reads the table at the first call.
  // E_UNEXPECTED without a catalogue.
  virtual HRESULT GetParameters(IEnumConfigurationParameter** parameters) = 0;
};

struct IConfigurationKeyword2 : IConfigurationKeyword {
  TABRINX_INTERFACE(IConfigurationKeyword2, IConfigurationKeyword);
  virtual HRESULT SetType(KeywordType type) = 0;
  virtual HRESULT SetName(TextView name) = 0;
  virtual HRESULT SetDescription(TextView description) = 0;
  virtual HRESULT SetComment(TextView comment) = 0;
};

struct IEnumConfigurationKeyword : IUnknown {
  TABRINX_INTERFACE(IEnumConfigurationKeyword, IUnknown);
  // S_FALSE and a null pointer after the last.
  virtual HRESULT Next(IConfigurationKeyword** keyword) = 0;
  virtual HRESULT Reset() = 0;
};

// Has the four classes below offer error information.
template <class Base>
class WithErrorSource : public Base {
 public:
  const char16_t* GetErrorSource() const override { return u"ERROR_PROGID"; }
  const char16_t* GetHelpFile() const override { return u"ERROR_HELPFILE"; }
};

// One storage parameter of a keyword.
class ConfigurationParameter final : public WithErrorSource<Implements<IConfigurationParameter2>> {
 public:
  TABRINX_CLASS_WITH_ID(ConfigurationParameter,
                        GuidConstant(u"{FBF57162-A05D-11D4-A64C-0008C711C8C1}"));
  explicit ConfigurationParameter(StoredParameter parameter = {})
      : m_parameter(std::move(parameter)) {}

  HRESULT GetName(BSTR* name) override;
  HRESULT GetConfigurationString(BSTR* value) override;
  HRESULT SetName(TextView name) override;
  HRESULT SetConfigurationString(TextView value) override;

 private:
  StoredParameter m_parameter;
};

class ConfigurationParameterEnum final
    : public WithErrorSource<ListEnumerator<IEnumConfigurationParameter, IConfigurationParameter>> {
 public:
  const char16_t* GetClassName() const override { return u"ConfigurationParameterEnum"; }
};

// One keyword. The catalogue, if it has one, must outlive it.
class ConfigurationKeyword final : public WithErrorSource<Implements<IConfigurationKeyword2>> {
 public:
  TABRINX_CLASS_WITH_ID(ConfigurationKeyword,
                        GuidConstant(u"{FBF57161-A05D-11D4-A64C-0008C711C8C1}"));
  explicit ConfigurationKeyword(TableCatalog* catalog = nullptr) : m_catalog(catalog) {}

  HRESULT GetType(KeywordType* type) override;
  HRESULT GetName(BSTR* name) override;
  HRESULT GetDescription(BSTR* description) override;
  HRESULT GetComment(BSTR* comment) override;
  HRESULT GetParameters(IEnumConfigurationParameter** parameters) override;
  HRESULT SetType(KeywordType type) override;
  HRESULT SetName(TextView name) override;
  HRESULT SetDescription(TextView description) override;
  HRESULT SetComment(TextView comment) override;

 private:
  HRESULT LoadComment();
  HRESULT LoadParameters();
  HRESULT ReadStored(StoredKeyword* stored) const;

  TableCatalog* const m_catalog;
  KeywordType m_type = KeywordType::kGeneral;
  std::u16string m_name;
  std::u16string m_description;
  std::u16string m_comment;
  bool m_isCommentLoaded = false;
  InterfacePtr<ConfigurationParameterEnum> m_parameters;  // null until they are read
};

class ConfigurationKeywordEnum final
    : public WithErrorSource<ListEnumerator<IEnumConfigurationKeyword, IConfigurationKeyword>> {
 public:
  const char16_t* GetClassName() const override { return u"ConfigurationKeywordEnum"; }
};

// Appends an object for each keyword that the other LoadKeywords lists.
HRESULT LoadKeywords(ConfigurationKeywordEnum* keywords, TableCatalog* catalog);

}  // namespace tabrinx
