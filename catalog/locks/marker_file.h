#pragma once

#include <cstdint>

#include "platform/hresult.h"
#include "system/files/file.h"
#include "system/files/held_folder.h"
#include "system/files/paths.h"

namespace tabrinx {

inline constexpr int32_t kCurrentCatalogVersion = 5;

// Reads the catalogue version of the workspace in `folder`, and refuses one that cannot be opened.
// kErrFileNotFound also for a workspace that is not complete: one that is being created or deleted,
// or was when its process died.
HRESULT ReadCatalogVersion(const Path& folder, int32_t* version);

// Returns once nobody is creating or deleting the workspace; kErrSchemaLockConflict when that takes
// many seconds.
HRESULT WaitForMarker(const Path& folder);

// The sole right to create or to delete the workspace of a folder, from a successful Claim to the
// end of the object or of its process. One thread at a time.
//
// Creating and deleting begin with MarkIncomplete, which declares that the workspace's files hold
// nobody's data. So after a kill the next claimant may remove them, and never mistakes a damaged
// workspace for that.
//
// All of it happens in the folder that was there when the claim was made, even if somebody who may
// write in the folder around it puts a link to other files in its place.
class MarkerClaim {
 public:
  explicit MarkerClaim(const Path& folder) : m_name(folder) {}

  // Makes the folder and the marker where they are missing, and clears away an incomplete
  // workspace. kErrFileExists for a complete one, and kErrTableExists for tables without a marker.
  HRESULT ClaimForCreation();
  // Takes the marker that is there, whatever it says.
  HRESULT Claim();
  const File& GetMarker() const { return m_file; }

  bool IsIncomplete();
  HRESULT MarkIncomplete();
  HRESULT MarkComplete(int32_t version = kCurrentCatalogVersion);

  // Of an incomplete workspace. Files that are not a workspace's stay.
  void DeleteWorkspaceFiles();
  // Ends the claim. With `andFolder` the folder goes as well, if that has left it empty. Tells
  // whether all has gone that should. The marker of an incomplete workspace stays while there are
  // files that could not be deleted, so that the next claimant can remove them.
  bool DeleteMarker(bool andFolder);

 private:
  // S_FALSE: try again.
  HRESULT TryToClaim(FileDisposition disposition);

  const Path m_name;
  HeldFolder m_held;
  Path m_folder;  // by the path of m_held
  File m_file;
};

}  // namespace tabrinx
