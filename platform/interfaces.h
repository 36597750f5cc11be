// The general interfaces of reference-counted objects. system/objects/unknown.h implements the
// first.
#pragma once

#include <cstdint>

#include "platform/guid.h"
#include "platform/hresult.h"

// Opens the body of every interface; gives it its identifier and names what it extends:
//
//   struct IField2 : IField {
//     TABRINX_INTERFACE(IField2, IField);
//     virtual HRESULT get_RasterDef(IRasterDef** definition) = 0;
//   };
#define TABRINX_INTERFACE(Name, Extends) \
  using Interface = Name;                \
  using BaseInterface = Extends;         \
  static constexpr ::tabrinx::IID kIID = ::tabrinx::GuidFromName(#Name)

namespace tabrinx {

struct IUnknown {
  using Interface = IUnknown;
  static constexpr IID kIID = GuidConstant(u"{00000000-0000-0000-C000-000000000046}");

  // Stores the object's part for `iid` with a reference added, or null with E_NOINTERFACE.
  virtual HRESULT QueryInterface(const IID& iid, void** part) = 0;
  // Returns the new count. Any thread may call it.
  virtual uint32_t AddRef() = 0;
  // Returns the new count. Any thread may call it.
  virtual uint32_t Release() = 0;

 protected:
  ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
  using Interface = IClassFactory;
  using BaseInterface = IUnknown;
  static constexpr IID kIID = GuidConstant(u"{00000001-0000-0000-C000-000000000046}");

  virtual HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** part) = 0;
  virtual HRESULT LockServer(bool lock) = 0;
};

struct ISupportErrorInfo : IUnknown {
  TABRINX_INTERFACE(ISupportErrorInfo, IUnknown);
  virtual HRESULT InterfaceSupportsErrorInfo(const IID& iid) = 0;
};

struct ISequentialStream : IUnknown {
  TABRINX_INTERFACE(ISequentialStream, IUnknown);
  // The counts that come back are optional.
  virtual HRESULT Read(void* destination, uint32_t count, uint32_t* countRead) = 0;
  virtual HRESULT Write(const void* source, uint32_t count, uint32_t* countWritten) = 0;
};

enum : uint32_t { STREAM_SEEK_SET = 0, STREAM_SEEK_CUR = 1, STREAM_SEEK_END = 2 };
enum : uint32_t { STATFLAG_DEFAULT = 0, STATFLAG_NONAME = 1 };
enum : uint32_t { STGTY_STREAM = 2 };

struct STATSTG {
  std::optional<std::u16string> name;
  uint32_t type = 0;
  uint64_t size = 0;
};

struct IStream : ISequentialStream {
  TABRINX_INTERFACE(IStream, ISequentialStream);
  virtual HRESULT Seek(int64_t move, uint32_t origin, uint64_t* newPosition) = 0;
  virtual HRESULT SetSize(uint64_t size) = 0;
  virtual HRESULT CopyTo(IStream* target, uint64_t count, uint64_t* countRead,
                         uint64_t* countWritten) = 0;
  virtual HRESULT Commit(uint32_t flags) = 0;
  virtual HRESULT Revert() = 0;
  virtual HRESULT LockRegion(uint64_t offset, uint64_t count, uint32_t type) = 0;
  virtual HRESULT UnlockRegion(uint64_t offset, uint64_t count, uint32_t type) = 0;
  virtual HRESULT Stat(STATSTG* status, uint32_t flag) = 0;
  virtual HRESULT Clone(IStream** copy) = 0;
};

struct IPersist : IUnknown {
  using Interface = IPersist;
  using BaseInterface = IUnknown;
  static constexpr IID kIID = GuidConstant(u"{0000010C-0000-0000-C000-000000000046}");

  virtual HRESULT GetClassID(CLSID* classId) = 0;
};

struct IPersistStream : IPersist {
  TABRINX_INTERFACE(IPersistStream, IPersist);
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, bool clearDirty) = 0;
  virtual HRESULT GetSizeMax(uint64_t* size) = 0;
};

}  // namespace tabrinx
