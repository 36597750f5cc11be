/*
 * Turns a note into a file name and back, so that creating, removing and listing files is all it
 * takes to keep notes.
 */
#include "catalog/datasets/change_note.h"

#include "catalog/system_names.h"
#include "platform/number_text.h"
#include "system/files/directory_cursor.h"
#include "system/files/file.h"
#include "system/result_codes.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

std::u16string FileNameOf(const ChangeNote& note) {
  return FormatText(u"%s.%d.pending", GuidToText(note.item), note.tableId);
}

}  // namespace

HRESULT WriteNote(const Path& folder, const ChangeNote& note) {
  File file(folder / FileNameOf(note));
  if (!file.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenAlways)) {
    return ResultFromFileError(file.GetErrorCode());
  }
  // The file has no contents to flush. Its name is an entry of the folder, so the folder has to
  // reach the disk.
  return File::SyncFolder(folder) ? S_OK : E_FAIL;
}

void DeleteNote(const Path& folder, const ChangeNote& note) {
  File::Remove(folder / FileNameOf(note));
}

HRESULT ListNotes(const Path& folder, std::vector<ChangeNote>* notes) {
  DirectoryCursor cursor(folder, kNotePattern);
  if (!cursor.IsListed()) return E_FAIL;
  while (cursor.Next()) {
    const TextView name = cursor.GetFileName();
    const ChangeNote note = {GuidFromText(name.substr(0, kGuidTextLength)).value_or(GUID_NULL),
                             ParseInt32Prefix(name.substr(kGuidTextLength + 1))};
    // Spelling the note again drops names that only resemble one: a table id written 007 is read
    // as 7 and no longer matches.
    if (FileNameOf(note) == name) notes->push_back(note);
  }
  return S_OK;
}

}  // namespace tabrinx
