#pragma once

#include "coordsys/database/flat_file/entry_layout.h"

namespace tabrinx {

// Makes a record of the texts of one entry and checks them. A format hands it the fields in their
// order, then the parameters, and calls Finish(); the texts must live until then. Every problem is
// reported and the reading goes on, so that the log names all that is wrong with an entry.
class EntryReader {
 public:
  // `location` stands in reports for the name of a function. Without one nothing is reported.
  EntryReader(const EntryLayout& layout, Notation notation, const char* location, kx_err* err)
      : m_layout(layout), m_notation(notation), m_location(location), m_err(err) {}

  const EntryLayout& layout() const { return m_layout; }
  bool TakesParameters() const { return !ParametersOf(m_layout, m_record).empty(); }

  void Read(const EntryField& field, const char* text);
  void ReadParameter(const char* codeText, const char* valueText);
  // Checks what concerns several fields. True when the entry is taken.
  bool Finish();

  // The message is the argument, or the catalogue's text when there is none.
  void Refuse(int error, const char* argument = nullptr, int severity = KX_SEVERITY_ERROR);
  void RefuseNumber(int error, int argument);
  // The entry says something that the record cannot hold, and that writing it anew would lose.
  void NoteLoss() { m_losesText = true; }

  const kx_dbrec& record() const { return m_record; }
  int firstError() const { return m_firstError; }
  bool losesText() const { return m_losesText; }

 private:
  int ReadCode(const char* text, uint32_t* kinds);
  double ReadNumber(const char* text);
  int32_t ReadInteger(const EntryField& field, const char* text);
  int32_t ReadCodeField(const EntryField& field, const char* text);
  uint32_t ReadKindWord(const EntryField& field, const char* text);
  double ReadNumberField(const EntryField& field, const char* text);
  void ReadText(const EntryField& field, const char* text);
  void CheckVerticalMethod();

  const EntryLayout m_layout;
  const Notation m_notation;
  const char* const m_location;
  kx_err* const m_err;

  kx_dbrec m_record = {};
  int m_firstError = KX_ERR_NONE;
  bool m_losesText = false;
  bool m_hasDataset = false;

  // What later checks need of earlier fields.
  const char* m_describedCodeText = "";
  const char* m_methodText = "";
  uint32_t m_describedCodeKinds = KX_TYPE_NONE;
  uint32_t m_optionalPartKinds = KX_TYPE_NONE;
};

}  // namespace tabrinx
