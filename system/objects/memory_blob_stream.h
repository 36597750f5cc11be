#pragma once

#include <span>

#include "system/objects/unknown.h"

namespace tabrinx {

struct IBlobStream : IStream {
  TABRINX_INTERFACE(IBlobStream, IStream);
  virtual HRESULT get_Size(uint32_t* size) = 0;
  virtual HRESULT put_Size(uint32_t size) = 0;
  virtual HRESULT SaveToFile(const char16_t* path) = 0;
  virtual HRESULT LoadFromFile(const char16_t* path) = 0;
};

struct IMemoryBlobStream : IBlobStream {
  TABRINX_INTERFACE(IMemoryBlobStream, IBlobStream);
  // Takes `block` as the data without copying. An owned block comes from malloc; a borrowed one
  // must outlive its use here, and Write refuses to touch it.
  virtual HRESULT AttachBuffer(uint8_t* block, uint32_t size, bool owned) = 0;
  virtual HRESULT CopyFromBuffer(const uint8_t* block, uint32_t size) = 0;
  // The block stays the stream's.
  virtual HRESULT GetBuffer(uint8_t** block, uint32_t* size) = 0;
};

struct IMemoryBlobStream2 : IMemoryBlobStream {
  TABRINX_INTERFACE(IMemoryBlobStream2, IMemoryBlobStream);
  virtual HRESULT get_Capacity(uint32_t* capacity) = 0;
  // S_FALSE when there is room already.
  virtual HRESULT Reserve(uint32_t capacity) = 0;
  virtual HRESULT get_GrowBy(uint32_t* step) = 0;
  virtual HRESULT put_GrowBy(uint32_t step) = 0;
};

// The value of a blob field: a stream of less than 4 GiB in one block of memory. Bytes that were
// never written read as zero. Reference-counted; one thread at a time.
class MemoryBlobStream final : public Implements<IMemoryBlobStream2> {
 public:
  TABRINX_CLASS(MemoryBlobStream);
  explicit MemoryBlobStream(IUnknown* outer = nullptr) : Implements(outer) {}

  std::span<const uint8_t> Bytes() const { return {m_block, m_size}; }

  const char16_t* GetErrorSource() const override { return u"\"qarvSystem.Ovunt\""; }

  HRESULT Read(void* destination, uint32_t count, uint32_t* countRead) override;
  HRESULT Write(const void* source, uint32_t count, uint32_t* countWritten) override;
  HRESULT Seek(int64_t move, uint32_t origin, uint64_t* newPosition) override;
  HRESULT SetSize(uint64_t size) override;
  // E_FAIL when fewer than `count` bytes were left; those are copied all the same.
  HRESULT CopyTo(IStream* target, uint64_t count, uint64_t* countRead,
                 uint64_t* countWritten) override;
  HRESULT Commit(uint32_t) override { return S_FALSE; }
  HRESULT Revert() override { return E_NOTIMPL; }
  HRESULT LockRegion(uint64_t, uint64_t, uint32_t) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(uint64_t, uint64_t, uint32_t) override { return E_NOTIMPL; }
  HRESULT Stat(STATSTG* status, uint32_t flag) override;
  HRESULT Clone(IStream**) override { return E_NOTIMPL; }

  HRESULT get_Size(uint32_t* size) override { return StoreResult(size, m_size); }
  HRESULT put_Size(uint32_t size) override { return SetSize(size); }
  HRESULT SaveToFile(const char16_t* path) override;
  HRESULT LoadFromFile(const char16_t* path) override;

  HRESULT AttachBuffer(uint8_t* block, uint32_t size, bool owned) override;
  HRESULT CopyFromBuffer(const uint8_t* block, uint32_t size) override;
  HRESULT GetBuffer(uint8_t** block, uint32_t* size) override;

  HRESULT get_Capacity(uint32_t* capacity) override { return StoreResult(capacity, m_capacity); }
  HRESULT Reserve(uint32_t capacity) override;
  HRESULT get_GrowBy(uint32_t* step) override { return StoreResult(step, m_growBy); }
  HRESULT put_GrowBy(uint32_t step) override;

 private:
  ~MemoryBlobStream() override;

  uint32_t BytesLeft() const { return m_position < m_size ? m_size - m_position : 0; }

  uint8_t* m_block = nullptr;
  uint32_t m_position = 0;  // may lie beyond the data
  uint32_t m_size = 0;
  uint32_t m_capacity = 0;
  bool m_owned = false;
  uint32_t m_growBy = 2048;
};

}  // namespace tabrinx
