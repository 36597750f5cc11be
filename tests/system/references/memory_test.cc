// Spatial references while the coordinate-system library runs out of memory. The library then
// answers as it does when there is no answer, and a table must not be stored on such a result.

#include "coordsys/runtime/memory.h"

#include <cstdlib>

#include "coordsys/database/factory.h"
#include "coordsys/database/registry.h"
#include "platform/guarded.h"
#include "system/references/projected_coordinate_system.h"
#include "system/references/spatial_reference_environment.h"
#include "system/references/vertical_coordinate_system.h"
#include "tests/system/references/reference_helpers.h"

namespace tabrinx {
namespace {

// The allocation that takes this to 0 fails.
int64_t g_allocationsLeft = 0;

bool MayAllocate() { return g_allocationsLeft == 0 || --g_allocationsLeft > 0; }

[[maybe_unused]] const bool kHooksAreSet = [] {
  kx_mem_set_hooks(
      nullptr, [](void*, size_t size) { return MayAllocate() ? std::malloc(size) : nullptr; },
      [](void*, void* block, size_t size) {
        return MayAllocate() ? std::realloc(block, size) : nullptr;
      },
      [](void*, void* block) { std::free(block); });
  return true;
}();

// All that a table takes from its spatial reference.
struct Facts {
  bool operator==(const Facts&) const = default;

  std::string text;
  int32_t code = 0;
  std::array<double, 12> numbers = {};
};

HRESULT Describe(const InterfacePtr<ProjectedCoordinateSystem>& system, Facts* facts) {
  Bstr text;
  RETURN_IF_FAILED(system->ExportToText(&text, nullptr));
  facts->text = ToUtf8(text.View());
  RETURN_IF_FAILED(system->GetFactoryCode(&facts->code));
  WKSEnvelope box;
  VARIANT_BOOL inclusive;
  IUnknown* shape;
  RETURN_IF_FAILED(system->GetHorizon(&box, &inclusive, &shape));
  facts->numbers = {box.xmin, box.ymin, box.xmax, box.ymax};
  double* rest = &facts->numbers[4];
  RETURN_IF_FAILED(system->GetXYOriginAndScale(rest, rest + 1, rest + 2));
  RETURN_IF_FAILED(system->GetZOriginAndScale(rest + 3, rest + 4));
  RETURN_IF_FAILED(system->GetZTolerance(rest + 5));
  return system->GetGeographicAngles(rest + 6, rest + 7);
}

// `create` makes a projected reference.
template <class Create>
void ExpectTheSameFactsOrNone(Create create) {
  Facts expected;
  InterfacePtr<ISpatialReference> intact;
  ASSERT_EQ(create(&intact), S_OK);
  ASSERT_EQ(Describe(intact, &expected), S_OK);

  for (int64_t failing = 1, left = 0; left == 0; ++failing) {
    SCOPED_TRACE(testing::Message() << "allocation " << failing);
    InterfacePtr<ISpatialReference> reference;
    Facts facts;
    kx_database_term();  // so that the databases are opened without memory, too
    g_allocationsLeft = failing;
    const HRESULT result = Guarded([&] {
      RETURN_IF_FAILED(create(&reference));
      return Describe(reference, &facts);
    });
    left = std::exchange(g_allocationsLeft, 0);
    if (FAILED(result)) {
      EXPECT_EQ(result, E_OUTOFMEMORY);
      // Nothing of the failure may have been kept.
      if (reference == nullptr) continue;
      ASSERT_EQ(Describe(reference, &facts), S_OK);
    }
    EXPECT_EQ(facts.text, expected.text);
    EXPECT_EQ(facts.code, expected.code);
    EXPECT_EQ(facts.numbers, expected.numbers);
  }
}

// With an extent function, and with an outline only.
constexpr int32_t kCodes[] = {32633, 5070};

TEST(ReferenceMemory, ByText) {
  for (const int32_t code : kCodes) {
    const std::u16string text = FromUtf8(TextOf(code) + "," + kVerticalInFeet);
    ExpectTheSameFactsOrNone(
        [&](ISpatialReference** reference) { return CreateSpatialReference(text, reference); });
  }
}

TEST(ReferenceMemory, ByCode) {
  for (const int32_t code : kCodes) {
    ExpectTheSameFactsOrNone([code](ISpatialReference** reference) {
      InterfacePtr<IProjectedCoordinateSystem> system;
      RETURN_IF_FAILED(MakeObject<SpatialReferenceEnvironment>()->CreateProjectedCoordinateSystem(
          code, &system));
      return system.CopyTo(reference);
    });
  }
}

TEST(ReferenceMemory, ACodeThatCouldNotBeLookedUpIsLookedUpLater) {
  constexpr int32_t kCode = 5703;
  for (int64_t failing = 1, left = 0; left == 0; ++failing) {
    OwnedObject definition(kx_factory_vertcs(kCode));
    definition->code = -1;  // as if it had been read from a text
    const auto system = MakeObject<VerticalCoordinateSystem>(std::move(definition));
    int32_t code = 0;
    const auto getCode = [&] { return system->GetFactoryCode(&code); };
    g_allocationsLeft = failing;
    const HRESULT result = Guarded(getCode);
    left = std::exchange(g_allocationsLeft, 0);
    EXPECT_TRUE(SUCCEEDED(result) || getCode() == S_OK);
    EXPECT_EQ(code, kCode) << "allocation " << failing;
  }
}

TEST(ReferenceMemory, ByAssignment) {
  const InterfacePtr<IClone> source = ReferenceOf(TextOf(kCodes[0]) + "," + kVerticalInFeet);
  ExpectTheSameFactsOrNone([&](ISpatialReference** reference) {
    const InterfacePtr<IClone> copy = CloneObject(source.Get());
    RETURN_IF_FAILED(copy->Assign(source));
    return copy.CopyTo(reference);
  });
}

}  // namespace
}  // namespace tabrinx
