// The geographic methods that shift by a grid: where each finds its files under the data home.

#include "coordsys/objects/transformations/geogtran.h"
#include "coordsys/runtime/data_home.h"
#include "coordsys/transformations/grids/geocon.h"
#include "coordsys/transformations/grids/nadcon.h"
#include "coordsys/transformations/ntv2/ntv2.h"

namespace tabrinx {
namespace {

using Dataset = MethodParameters<KX_PAR_DATASET>;

template <class Grid>
const Grid* GridOf(const kx_geogtran* transformation) {
  // The constants hold an untyped pointer, so Grid must be the type that the same method's load
  // function stored.
  return LoadedGrid<Grid>(kx_geogtran_constants(transformation));
}

// Agencies ship their files with extensions in either case.
bool Find(const char* folder, const char* dataset, const char* extension,
          std::span<char> path = {}) {
  return kx_data_path(path, folder, nullptr, dataset, extension, KX_DATA_PATTERN);
}

// The constants take over the grid, which the method's unload function frees later. A grid that
// could not be opened is stored as null and reported as a failure.
int Store(kx_constants* constants, void* grid) {
  kx_constants_set_data(constants, grid);
  return grid ? KX_LOAD_DONE : KX_LOAD_FAILED;
}

// One body serves both directions, with the function to call as the template argument. Points come
// in radians, so a longitude of pi/2 reaches the grid as 90; heights keep their unit through the
// factor 1.
template <auto& Shift>
int GeoconConvert(const kx_geogtran* transformation, const double*, const double*, const double*,
                  int n, double* points, double* heights) {
  return Shift(GridOf<kx_geocon>(transformation), KX_GEOCON_QUADRATIC, kDegreesPerRadian, 1.0, n,
               points, heights);
}

int GeoconLoad(kx_constants* constants, const char* dataset, int mode, const kx_extent* area) {
  char path[PATH_MAX];
  if (!constants || !Find("geocon", dataset, "gcb", path)) return KX_LOAD_FAILED;
  const DegreeBox box = DegreeBox::Of(area).value_or(DegreeBox{});  // An empty one clips nothing.
  // South comes before west here, while kx_ntv2_open() gets west first.
  const double extent[] = {box.south, box.west, box.north, box.east};
  return Store(constants, kx_geocon_open(path, extent, mode != KX_GRID_ON_DEMAND, nullptr));
}

bool GeoconAvailable(kx_parameter** parameters) {
  return Find("geocon", DatasetName(parameters), "gcb");
}

// No factor is passed, because the NADCON functions convert from radians themselves. The heights
// are ignored and stay as they are.
template <auto& Shift>
int NadconConvert(const kx_geogtran* transformation, const double*, const double*, const double*,
                  int n, double* points, double*) {
  return Shift(GridOf<kx_nadcon>(transformation), n, points);
}

// The order matters: kx_nadcon_open() takes the first folder from which both files open, so a
// dataset present in both folders comes from the one named first. These are named arrays because a
// string literal cannot be a template argument.
constexpr char kNadconFolders[] = "nadcon,harn";
constexpr char kHarnFolders[] = "harn,nadcon";

// kx_nadcon_setup() takes over the grid and handles a null one, so nothing is freed here. The
// constants are checked before the open, while there is no grid to lose.
template <const char* kFolders>
int NadconLoad(kx_constants* constants, const char* dataset, int mode, const kx_extent* area) {
  if (!constants) return KX_LOAD_FAILED;
  kx_nadcon* grid = kx_nadcon_open(dataset, kFolders);
  return kx_nadcon_setup(constants, grid, mode != KX_GRID_ON_DEMAND, area);
}

// Both files have to be in the same folder, as kx_nadcon_open() demands; a "los" in one and a
// "las" in the other do not count.
bool NadconAvailable(kx_parameter** parameters) {
  const char* dataset = DatasetName(parameters);
  const auto holdsPair = [&](const char* folder) {
    return Find(folder, dataset, "los") && Find(folder, dataset, "las");
  };
  return holdsPair("nadcon") || holdsPair("harn");
}

// The two NADCON methods share all their functions but the load, which differs in the order of the
// folders.
template <const char* kFolders>
constexpr GeographicMethod kNadconIn = {NadconConvert<kx_nadcon_forward>,
                                        NadconConvert<kx_nadcon_inverse>,
                                        Dataset::List,
                                        Dataset::Check,
                                        NadconLoad<kFolders>,
                                        kx_nadcon_unload,
                                        NadconAvailable};

// The shift is horizontal, so the heights stay unnamed and untouched.
int kx_ntv2_method_forward(const kx_geogtran* transformation, const double*, const double*,
                           const double*, int n, double* points, double*) {
  return kx_ntv2_forward(GridOf<kx_ntv2>(transformation), kDegreesPerRadian, n, points);
}

int kx_ntv2_method_inverse(const kx_geogtran* transformation, const double*, const double*,
                           const double*, int n, double* points, double*) {
  return kx_ntv2_inverse(GridOf<kx_ntv2>(transformation), kDegreesPerRadian, n, points);
}

int kx_ntv2_method_load(kx_constants* constants, const char* dataset, int mode,
                        const kx_extent* area) {
  char path[PATH_MAX];
  if (!constants || !Find("ntv2", dataset, "gsb", path)) return KX_LOAD_FAILED;
  // A null or empty area turns into four zeros, not into a failure.
  const DegreeBox box = DegreeBox::Of(area).value_or(DegreeBox{});
  const double extent[] = {box.west, box.south, box.east, box.north};
  const bool load = mode != KX_GRID_ON_DEMAND;
  return Store(constants, kx_ntv2_open(path, /*keepHeaders=*/false, load, extent, nullptr));
}

bool kx_ntv2_method_available(kx_parameter** parameters) {
  return Find("ntv2", DatasetName(parameters), "gsb");
}

constexpr auto& kx_ntv2_method_unload = UnloadGrid<kx_ntv2>;
constexpr auto& kx_ntv2_method_parameters = Dataset::List;
constexpr auto& kx_ntv2_method_check = Dataset::Check;

}  // namespace

// The initialisers go by position: forward, inverse, parameters, check, load, unload, available.
constexpr GeographicMethod kGeoconMethod = {GeoconConvert<kx_geocon_forward>,
                                            GeoconConvert<kx_geocon_inverse>,
                                            Dataset::List,
                                            Dataset::Check,
                                            GeoconLoad,
                                            UnloadGrid<kx_geocon>,
                                            GeoconAvailable};
constexpr GeographicMethod kNadconMethod = kNadconIn<kNadconFolders>;
constexpr GeographicMethod kHarnMethod = kNadconIn<kHarnFolders>;
constexpr GeographicMethod kNtv2Method = {
    kx_ntv2_method_forward, kx_ntv2_method_inverse, kx_ntv2_method_parameters, kx_ntv2_method_check,
    kx_ntv2_method_load,    kx_ntv2_method_unload,  kx_ntv2_method_available};

}  // namespace tabrinx
