#pragma once

#include <thread>
#include <vector>

#include "system/objects/unknown.h"
#include "system/references/spatial_reference.h"
#include "system/references/spatial_reference_block.h"

namespace tabrinx {

// The cache of a factory's definitions. A block that comes back carries a new reference, and the
// caller keeps the one that it passed in.
struct ISpatialReferenceSingletonManager : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceSingletonManager, IUnknown);
  // Replaces `*block` by a copy that no cache holds.
  virtual HRESULT CopyBlock(SpatialReferenceBlock** block) = 0;
  // Replaces `*block` by the cached one of the same code or definition, caching it if none is.
  virtual HRESULT RegisterBlock(SpatialReferenceBlock** block) = 0;
  // Null for a code that the library does not know.
  virtual HRESULT GetBlockForCode(int32_t code, SpatialReferenceBlock** block) = 0;
  // Gives up a reference. On the factory's own thread, a block that then has no other holder also
  // leaves the cache.
  virtual HRESULT ReleaseBlock(SpatialReferenceBlock* block) = 0;
};

// The factory of spatial references and units. What it makes of one coordinate system shares one
// block; its products outlive it and may go to other threads. Reference-counted; one thread at a
// time.
class SpatialReferenceEnvironment final
    : public Implements<ISpatialReferenceFactory, ISpatialReferenceSingletonManager> {
 public:
  TABRINX_CLASS_WITH_ID(SpatialReferenceEnvironment,
                        GuidConstant(u"{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"));

  explicit SpatialReferenceEnvironment(IUnknown* outer = nullptr) : Implements(outer) {}

  // As CreateSpatialReference, but a vertical system alone is made too.
  HRESULT CreateFromWkt(TextView text, ISpatialReferenceInfo** system,
                        XYGrid grid = XYGrid::kDefault);
  HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference, XYGrid grid);

  HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference,
                                 int32_t* /*reserved*/ = nullptr) override {
    return CreateSpatialReference(text, reference, XYGrid::kDefault);
  }
  HRESULT CreateUnit(int32_t code, IUnit** unit) override;
  HRESULT CreateProjectedCoordinateSystem(int32_t code,
                                          IProjectedCoordinateSystem** system) override;
  HRESULT CreateGeographicCoordinateSystem(int32_t code,
                                           IGeographicCoordinateSystem** system) override;

  HRESULT CopyBlock(SpatialReferenceBlock** block) override;
  HRESULT RegisterBlock(SpatialReferenceBlock** block) override;
  HRESULT GetBlockForCode(int32_t code, SpatialReferenceBlock** block) override;
  HRESULT ReleaseBlock(SpatialReferenceBlock* block) override;

 private:
  // The Find members lend a cached block, or give null. It is valid until the cache next changes.
  SpatialReferenceBlock* FindBlock(int32_t code) const;
  SpatialReferenceBlock* FindBlock(const kx_coordsys* coordSys) const;
  SpatialReferenceBlock* FindOrAddBlockForCode(int32_t code);
  SpatialReferenceBlock* FindOrAddBlockForCoordinateSystem(OwnedObject<kx_coordsys> coordSys);
  SpatialReferenceBlock* AddBlockToCache(BlockReference block);

  std::vector<BlockReference> m_blocks;
  const std::thread::id m_creatorThreadId = std::this_thread::get_id();
};

}  // namespace tabrinx
