// The methods that need a grid file. Their transformations can be defined, but not carried out.

#include "coordsys/objects/parameter.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {

using Dataset = MethodParameters<KX_PAR_DATASET>;
using TypeAndDataset = MethodParameters<KX_PAR_INTERPOLATION_TYPE, KX_PAR_DATASET>;

// The null pointers stand where other methods have their forward and inverse, so a caller must
// test them before a call. List and Check still describe the dataset parameter. The other names
// are copies of the first, and a change to it reaches them all.
constexpr GeographicMethod kGeoconMethod = {nullptr, nullptr, Dataset::List, Dataset::Check},
                           kHarnMethod = kGeoconMethod, kNadconMethod = kGeoconMethod,
                           kNtv2Method = kGeoconMethod;
constexpr VerticalMethod kEgm84Method = {nullptr, nullptr, Dataset::List, Dataset::Check},
                         kEgm84SplineMethod = kEgm84Method, kEgm96Method = kEgm84Method,
                         kEgm96SplineMethod = kEgm84Method, kGeoidMethod = kEgm84Method,
                         kVdatumMethod = kEgm84Method, kVertconMethod = kEgm84Method;
// Not a copy like those above, because it takes an interpolation type before the dataset.
constexpr VerticalMethod kVtGridFileMethod = {nullptr, nullptr, TypeAndDataset::List,
                                              TypeAndDataset::Check};

}  // namespace tabrinx
