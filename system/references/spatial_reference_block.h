#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "coordsys/objects/systems/coordsys.h"

namespace tabrinx {

// The definition behind geographic and projected spatial references, shared by the clones of an
// object and by all that one factory makes of the same system. It is reference-counted and starts
// with one reference. Its library object never changes, so any thread may use it.
class SpatialReferenceBlock {
 public:
  static constexpr int32_t kCodeNotKnownYet = -1;

  // Takes `coordSys` over.
  explicit SpatialReferenceBlock(kx_coordsys* coordSys = nullptr, int32_t code = kCodeNotKnownYet)
      : m_coordSys(coordSys), m_registeredCode(code) {}
  // A deep copy.
  SpatialReferenceBlock(const SpatialReferenceBlock& source)
      : m_coordSys(source.m_coordSys), m_registeredCode(source.RegisteredCode()) {}

  int32_t AddRef() { return m_refCount.fetch_add(1, std::memory_order_relaxed) + 1; }
  // True when that was the last reference. After false the block may be gone all the same.
  bool Release(bool deleteOnLast = true);
  int32_t GetRefCount() const { return m_refCount.load(std::memory_order_acquire); }

  const kx_coordsys* CoordSys() const { return m_coordSys.get(); }

  // The code by which the block was asked for, which may be a superseded one.
  int32_t RegisteredCode() const { return m_registeredCode; }
  void SetRegisteredCode(int32_t code) { m_registeredCode = code; }
  // The code that the library has for the definition, or 0. Looked up once.
  int32_t ComputeFactoryCode() const;

 private:
  const OwnedObject<kx_coordsys> m_coordSys;
  std::atomic<int32_t> m_registeredCode;
  mutable std::atomic<int32_t> m_factoryCode = kCodeNotKnownYet;
  std::atomic<int32_t> m_refCount = 1;
};

struct ReleaseBlockReference {
  void operator()(SpatialReferenceBlock* block) const { block->Release(); }
};

// One reference to a block.
using BlockReference = std::unique_ptr<SpatialReferenceBlock, ReleaseBlockReference>;

inline BlockReference ShareBlock(SpatialReferenceBlock* block) {
  block->AddRef();
  return BlockReference(block);
}

// A geographic system never equals a projected one.
inline bool CoordinateSystemsEqual(const kx_coordsys* a, const kx_coordsys* b) {
  return kx_coordsys_eq(a, b);
}

}  // namespace tabrinx
