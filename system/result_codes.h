// The engine's own result codes, beside the general ones of platform/hresult.h. Callers compare
// with these values, so they never change. system/objects/error_manager.cc holds their texts.
#pragma once

#include "platform/hresult.h"

namespace tabrinx {

// Each value has its top bit set, which marks an HRESULT as a failure, so a plain failure test
// catches them all. An upper half of 0x8007 means a Win32 error with its number in the lower half:
// 0x80070002 is Win32 error 2, file not found. An upper half of 0x8004 means that the interface
// returning the code defines it, so another component may use the same number differently.
inline constexpr HRESULT kErrFileNotFound = MakeResult(0x80070002);
inline constexpr HRESULT kErrPathNotFound = MakeResult(0x80070003);
// 0x52 is Win32 error 82, a file or folder that cannot be created. A name already taken has its
// own value, kErrFileExists, and a test for one misses the other.
inline constexpr HRESULT kErrCannotMakeFile = MakeResult(0x80070052);
inline constexpr HRESULT kErrSeekFailed = MakeResult(0x80070019);
inline constexpr HRESULT kErrInvalidHandle = MakeResult(0x80070006);
inline constexpr HRESULT kErrFileExists = MakeResult(0x80070050);
// 0x27 is 39, one of two Win32 codes for a full disk. The other, 112, gives 0x80070070, which does
// not equal this constant.
inline constexpr HRESULT kErrDiskFull = MakeResult(0x80070027);
// Differs from the general E_NOTIMPL, 0x80004001, so a caller that handles both must compare with
// both.
inline constexpr HRESULT kErrNotSupported = MakeResult(0x80040203);
inline constexpr HRESULT kErrNoPermission = MakeResult(0x80040205);
inline constexpr HRESULT kErrInvalidSql = MakeResult(0x80040207);
inline constexpr HRESULT kErrFileIo = MakeResult(0x80040211);
inline constexpr HRESULT kErrSchemaLockConflict = MakeResult(0x80040216);
inline constexpr HRESULT kErrNoSchemaLock = MakeResult(0x80040218);
inline constexpr HRESULT kErrWorkspaceExists = MakeResult(0x8004025A);
inline constexpr HRESULT kErrDatasetNameInvalid = MakeResult(0x80040302);
inline constexpr HRESULT kErrDatasetExists = MakeResult(0x80040303);
inline constexpr HRESULT kErrTableNotFound = MakeResult(0x80040351);
inline constexpr HRESULT kErrTableNameInvalid = MakeResult(0x80040352);
inline constexpr HRESULT kErrTableExists = MakeResult(0x80040353);
inline constexpr HRESULT kErrTableHasNoOidField = MakeResult(0x80040354);
inline constexpr HRESULT kErrFieldNameInvalid = MakeResult(0x80040652);
inline constexpr HRESULT kErrFieldNotFound = MakeResult(0x80040653);
inline constexpr HRESULT kErrFieldExists = MakeResult(0x80040654);
inline constexpr HRESULT kErrFieldTypeInvalid = MakeResult(0x80040655);
// The list is not in numeric order: 0x8004070A stands before 0x80040705. Search the whole file
// before giving a number to a new constant, since callers could not tell two names with one value
// apart.
inline constexpr HRESULT kErrFieldsEmpty = MakeResult(0x8004070A);
inline constexpr HRESULT kErrMultipleOidFields = MakeResult(0x80040705);
inline constexpr HRESULT kErrMultipleGeometryFields = MakeResult(0x80040706);
inline constexpr HRESULT kErrMultipleRasterFields = MakeResult(0x80040708);
inline constexpr HRESULT kErrMultipleGlobalIdFields = MakeResult(0x80040709);
inline constexpr HRESULT kErrIndexNotFound = MakeResult(0x80040753);
inline constexpr HRESULT kErrRowNotFound = MakeResult(0x80040952);
inline constexpr HRESULT kErrRowBadValue = MakeResult(0x80040955);
inline constexpr HRESULT kErrRowOidExists = MakeResult(0x80040956);
inline constexpr HRESULT kErrGridSizeInvalid = MakeResult(0x80041202);
inline constexpr HRESULT kErrSpatialReferenceInvalid = MakeResult(0x80041204);
inline constexpr HRESULT kErrSpatialFilterGeometryInvalid = MakeResult(0x80041252);
// Belongs by number to the field codes above, which stop at 0x80040655; 0x80040659 and 0x8004065B
// follow further down.
inline constexpr HRESULT kErrFieldNotEditable = MakeResult(0x80040658);
inline constexpr HRESULT kErrReleaseInvalid = MakeResult(0x8004021B);
inline constexpr HRESULT kErrNotEditing = MakeResult(0x8004055A);
inline constexpr HRESULT kErrDomainNotFound = MakeResult(0x80043001);
inline constexpr HRESULT kErrFieldNotNullable = MakeResult(0x80040659);
inline constexpr HRESULT kErrValueTypeMismatch = MakeResult(0x8004100D);
inline constexpr HRESULT kErrDomainNameInUse = MakeResult(0x80043004);
inline constexpr HRESULT kErrFieldRequired = MakeResult(0x8004065B);
inline constexpr HRESULT kErrXmlParse = MakeResult(0x80041901);
inline constexpr HRESULT kErrWorkspaceReadOnly = MakeResult(0x80040263);
inline constexpr HRESULT kErrEditOperationRequired = MakeResult(0x80040223);
inline constexpr HRESULT kErrNoSpatialReference = MakeResult(0x80041207);
inline constexpr HRESULT kErrGridSizeRatio = MakeResult(0x8004120F);
inline constexpr HRESULT kErrCompressedParticipant = MakeResult(0x8004056F);
inline constexpr HRESULT kErrCompressedTable = MakeResult(0x80040570);
inline constexpr HRESULT kErrDomainNameInvalid = MakeResult(0x80043016);
inline constexpr HRESULT kErrTableSizeExceeded = MakeResult(0x80040229);
inline constexpr HRESULT kErrCompressionNotInstalled = MakeResult(0x80040573);
inline constexpr HRESULT kErrLockConflict = MakeResult(0x8004022D);
inline constexpr HRESULT kErrItemNotFound = MakeResult(0x80042601);
inline constexpr HRESULT kErrItemVisibility = MakeResult(0x80042606);
inline constexpr HRESULT kErrRelationshipNotFound = MakeResult(0x8004260E);
inline constexpr HRESULT kErrNegativeFid = MakeResult(0x8004022F);

// Without a standard text.
inline constexpr HRESULT kErrValueNotSet = MakeResult(0x80040202);  // no precision, empty envelope
inline constexpr HRESULT kErrGeometryTypeMismatch = MakeResult(0x8004020A);
inline constexpr HRESULT kErrNoDefinition = MakeResult(0x8004020C);
// M and Z have separate codes, one apart, so a caller can tell which precision is absent.
inline constexpr HRESULT kErrNoMPrecision = MakeResult(0x8004020E);
inline constexpr HRESULT kErrNoZPrecision = MakeResult(0x8004020F);
// Win32 error 32 (0x20): another open handle on the file excludes this use of it.
inline constexpr HRESULT kErrSharingViolation = MakeResult(0x80070020);

}  // namespace tabrinx
