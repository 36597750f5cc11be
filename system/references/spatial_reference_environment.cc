/*
 * Makes spatial references and units from definition texts or numeric codes. The definitions sit
 * in reference-counted blocks, and m_blocks holds one reference to each cached block, so that
 * equal systems can share one. FindBlock and the FindOrAdd methods return borrowed pointers, while
 * RegisterBlock and GetBlockForCode add a reference for the caller. Blocks that nobody but the
 * cache refers to are dropped when another is added.
 */
#include "system/references/spatial_reference_environment.h"

#include "coordsys/database/factory.h"
#include "coordsys/objects/systems/geogcs.h"
#include "system/references/geographic_coordinate_system.h"
#include "system/references/library_memory.h"
#include "system/references/projected_coordinate_system.h"
#include "system/references/unit_objects.h"
#include "system/references/unknown_coordinate_system.h"

namespace tabrinx {
namespace {

bool IsGeographic(const SpatialReferenceBlock* block) {
  return kx_geogcs_is_valid(block->CoordSys());
}

}  // namespace

// The factory is made for this one call, so a later call does not find its cached blocks.
HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference, XYGrid grid) {
  return MakeObject<SpatialReferenceEnvironment>()->CreateSpatialReference(text, reference, grid);
}

HRESULT SpatialReferenceEnvironment::CreateFromWkt(TextView text, ISpatialReferenceInfo** system,
                                                   XYGrid grid) {
  RETURN_IF_FAILED(StoreResult(system, nullptr));
  // Recognised by its exact text before any parsing; this system has no block.
  if (text == UnknownCoordinateSystem::kDefinitionText) {
    return MakeObject<UnknownCoordinateSystem>().CopyTo(system);
  }
  auto [horizontal, vertical] = ReadDefinition(ToUtf8(text));
  // A text may define a vertical system alone, which is then the result itself; with neither part
  // it fails.
  if (!horizontal) return vertical ? vertical.CopyTo(system) : E_FAIL;
  SpatialReferenceBlock* block = FindOrAddBlockForCoordinateSystem(std::move(horizontal));
  if (IsGeographic(block)) {
    return MakeObject<GeographicCoordinateSystem>(block, vertical.Get()).CopyTo(system);
  }
  // The grid choice matters to projected systems only; the geographic branch above does not pass
  // it on.
  return MakeObject<ProjectedCoordinateSystem>(block, vertical.Get(), grid).CopyTo(system);
}

HRESULT SpatialReferenceEnvironment::CreateSpatialReference(TextView text,
                                                            ISpatialReference** reference,
                                                            XYGrid grid) {
  RETURN_IF_FAILED(StoreResult(reference, nullptr));
  InterfacePtr<ISpatialReferenceInfo> system;
  RETURN_IF_FAILED(CreateFromWkt(text, &system, grid));
  system.CopyTo(reference);
  // The system may have been made and still not offer ISpatialReference, which leaves the pointer
  // null.
  return *reference ? S_OK : E_NOINTERFACE;
}

HRESULT SpatialReferenceEnvironment::CreateGeographicCoordinateSystem(
    int32_t code, IGeographicCoordinateSystem** system) {
  RETURN_IF_FAILED(StoreResult(system, nullptr));
  SpatialReferenceBlock* block = FindOrAddBlockForCode(code);
  // A code of the wrong kind is refused here, though its block has already been cached.
  if (!block || !IsGeographic(block)) return E_INVALIDARG;
  return MakeObject<GeographicCoordinateSystem>(block).CopyTo(system);
}

HRESULT SpatialReferenceEnvironment::CreateProjectedCoordinateSystem(
    int32_t code, IProjectedCoordinateSystem** system) {
  RETURN_IF_FAILED(StoreResult(system, nullptr));
  SpatialReferenceBlock* block = FindOrAddBlockForCode(code);
  if (!block || IsGeographic(block)) return E_INVALIDARG;
  return MakeObject<ProjectedCoordinateSystem>(block).CopyTo(system);
}

HRESULT SpatialReferenceEnvironment::CreateUnit(int32_t code, IUnit** unit) {
  RETURN_IF_FAILED(StoreResult(unit, nullptr));
  auto found = WithLibraryMemory([code] { return OwnedObject(kx_factory_unit(code)); });
  if (!found) return E_INVALIDARG;
  // Asked before `found` is moved from. Whatever is not angular is taken as linear.
  if (kx_angunit_is_valid(found.get()))
    return MakeObject<AngularUnit>(std::move(found), code).CopyTo(unit);
  return MakeObject<LinearUnit>(std::move(found), code).CopyTo(unit);
}

// The cache

HRESULT SpatialReferenceEnvironment::CopyBlock(SpatialReferenceBlock** block) {
  // The pointer is overwritten without releasing the original, so the caller must still hold that
  // elsewhere. The copy starts with one reference, the caller's, and is not cached.
  if (!block || !*block) return E_POINTER;
  *block = new SpatialReferenceBlock(**block);
  return S_OK;
}

// Swaps the caller's block for the cached equivalent, or caches it if there is none. The reference
// to the block passed in is not released. A new block with count 1 goes to 2 for the cache and to
// 3 for the returned pointer.
HRESULT SpatialReferenceEnvironment::RegisterBlock(SpatialReferenceBlock** block) {
  if (!block || !*block) return E_POINTER;
  SpatialReferenceBlock* cached = FindBlock((*block)->RegisteredCode());
  if (!cached) cached = FindBlock((*block)->CoordSys());
  if (!cached) cached = AddBlockToCache(ShareBlock(*block));
  *block = ShareBlock(cached).release();
  return S_OK;
}

HRESULT SpatialReferenceEnvironment::GetBlockForCode(int32_t code, SpatialReferenceBlock** block) {
  if (!block) return E_POINTER;
  *block = FindOrAddBlockForCode(code);
  // An unknown code also ends in S_OK; the null block is the sign of it.
  if (*block) (*block)->AddRef();
  return S_OK;
}

HRESULT SpatialReferenceEnvironment::ReleaseBlock(SpatialReferenceBlock* block) {
  if (!block) return E_POINTER;
  // If Release returns true the block is deleted and must not be touched. Other threads stop here
  // as well, because m_blocks is changed without a lock.
  if (block->Release() || std::this_thread::get_id() != m_creatorThreadId) return S_OK;
  // From here on only the cache's own reference shows that the block still exists.
  std::erase_if(m_blocks, [block](const BlockReference& cached) {
    // `block` is compared by address only, as another thread may have released it. With the caller
    // and the cache as holders, the count falls from 2 to 1 above, and erasing the entry frees the
    // block.
    return cached.get() == block && cached->GetRefCount() == 1;
  });
  return S_OK;
}

SpatialReferenceBlock* SpatialReferenceEnvironment::FindBlock(int32_t code) const {
  for (const BlockReference& block : m_blocks) {
    // Blocks read from a text carry the code -1, so without the test for a positive code a search
    // for -1 would return an unrelated system.
    if (code > 0 && block->RegisteredCode() == code) return block.get();
  }
  return nullptr;
}

SpatialReferenceBlock* SpatialReferenceEnvironment::FindBlock(const kx_coordsys* coordSys) const {
  for (const BlockReference& block : m_blocks) {
    if (CoordinateSystemsEqual(block->CoordSys(), coordSys)) return block.get();
  }
  return nullptr;
}

SpatialReferenceBlock* SpatialReferenceEnvironment::FindOrAddBlockForCode(int32_t code) {
  if (SpatialReferenceBlock* cached = FindBlock(code)) return cached;
  if (code < 1) return nullptr;
  auto coordSys =
      WithLibraryMemory([code] { return OwnedObject<kx_coordsys>(kx_factory_coordsys(code)); });
  if (!coordSys) return nullptr;

  SpatialReferenceBlock* equal = FindBlock(coordSys.get());
  if (equal && equal->RegisteredCode() < 1) {  // It was read from a text.
    // From now on the code finds this block without the library. An equal block that already has
    // another code is left alone and a second one is added, so each keeps the code it was asked
    // for.
    equal->SetRegisteredCode(code);
    return equal;
  }
  return AddBlockToCache(BlockReference(new SpatialReferenceBlock(coordSys.release(), code)));
}

SpatialReferenceBlock* SpatialReferenceEnvironment::FindOrAddBlockForCoordinateSystem(
    OwnedObject<kx_coordsys> coordSys) {
  // On a match the definition just read is freed and the cached one is used.
  if (SpatialReferenceBlock* cached = FindBlock(coordSys.get())) return cached;
  return AddBlockToCache(BlockReference(new SpatialReferenceBlock(coordSys.release())));
}

// The clean-up must come before the insertion, since the new block also has a count of 1 and would
// be erased. For the same reason a borrowed pointer needs its own reference before the next block
// is added.
SpatialReferenceBlock* SpatialReferenceEnvironment::AddBlockToCache(BlockReference block) {
  // Objects do not tell the factory when they go, so a long-lived one would otherwise only grow.
  std::erase_if(m_blocks, [](const BlockReference& cached) { return cached->GetRefCount() == 1; });
  return m_blocks.emplace_back(std::move(block)).get();
}

}  // namespace tabrinx
