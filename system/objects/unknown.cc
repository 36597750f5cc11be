#include "system/objects/unknown.h"

#include <new>

namespace tabrinx {
namespace {

// An interface that is made on demand, so that no object pays for it with a table pointer. It
// counts its own references and keeps its owner alive.
template <class I>
class TearOff : public I {
 public:
  explicit TearOff(Unknown* owner) : m_owner(owner) { m_owner->InternalAddRef(); }

  HRESULT QueryInterface(const IID& iid, void** part) override {
    return m_owner->InternalQueryInterface(iid, part);
  }
  uint32_t AddRef() override { return ++m_references; }
  uint32_t Release() override {
    const uint32_t left = --m_references;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~TearOff() { m_owner->InternalRelease(); }

  Unknown* const m_owner;

 private:
  std::atomic<uint32_t> m_references{1};
};

class ErrorInfoImpl final : public TearOff<ISupportErrorInfo> {
 public:
  using TearOff::TearOff;
  HRESULT InterfaceSupportsErrorInfo(const IID&) override { return S_OK; }
};

class ClassIDImpl final : public TearOff<IClassID> {
 public:
  using TearOff::TearOff;
  HRESULT get_CLSID(CLSID* classId) override { return m_owner->GetClassID(classId); }
  // Programmatic names come from a system-wide class registration, which Linux does not have.
  HRESULT get_ProgID(BSTR* name) override { return name ? REGDB_E_CLASSNOTREG : E_POINTER; }
};

template <class Class>
HRESULT MakeTearOff(Unknown* owner, void** part) {
  *part = static_cast<typename Class::Interface*>(new (std::nothrow) Class(owner));
  return *part != nullptr ? S_OK : E_OUTOFMEMORY;
}

}  // namespace

HRESULT Unknown::InternalQueryInterface(const IID& iid, void** part) {
  if (part == nullptr) return E_POINTER;
  if (iid == IUnknown::kIID) {
    *part = GetInnerUnknown();
    InternalAddRef();
    return S_OK;
  }
  if (iid == ISupportErrorInfo::kIID && GetErrorSource() != nullptr) {
    return MakeTearOff<ErrorInfoImpl>(this, part);
  }
  if (iid == IClassID::kIID) return MakeTearOff<ClassIDImpl>(this, part);
  *part = nullptr;
  return E_NOINTERFACE;
}

uint32_t Unknown::InternalRelease() {
  const uint32_t left = m_references.fetch_sub(1, std::memory_order_acq_rel) - 1;
  if (left == 0) {
    // A reference that the object's last moments take and give back must not destroy it again.
    m_references.store(1, std::memory_order_relaxed);
    FinalRelease();
    delete this;
  }
  return left;
}

HRESULT Unknown::GetClassID(CLSID* classId) const { return StoreResult(classId, ClassId()); }

}  // namespace tabrinx
