/*
 * Turns a projection name, parameters and a figure into a projected system by way of well-known
 * text, and converts single points with it. The constructor writes and parses the text, then puts
 * in the values that text cannot carry. After that the maps are only read here, and a failed
 * conversion shows as a pair of NaN instead of an error.
 */
#include "tests/coordsys/projections/test_map.h"

#include <cmath>
#include <sstream>
#include <stdexcept>

#include "coordsys/runtime/memory.h"

namespace tabrinx {
namespace {

Pair Convert(const kx_projcs* projcs, Pair pair, int direction) {
  double point[] = {pair.x, pair.y};
  // The transform overwrites the array, so its content is used only when the one point was
  // counted.
  const bool converted = kx_projcs_transform(projcs, 1, point, direction) == 1;
  return converted ? Pair{point[0], point[1]} : Pair{NAN, NAN};
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Pair pair) {
  out.precision(16);
  return out << "(" << pair.x << ", " << pair.y << ")";
}

testing::AssertionResult IsNear(Pair actual, Pair expected, double tolerance) {
  // NaN compares false, so a pair with a NaN fails even against another NaN. IsNowhere is the test
  // for those.
  if (std::fabs(actual.x - expected.x) <= tolerance &&
      std::fabs(actual.y - expected.y) <= tolerance) {
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << actual << " instead of " << expected;
}

bool IsNowhere(Pair pair) { return std::isnan(pair.x) && std::isnan(pair.y); }

std::string ProjcsText(const std::string& projection, const ParameterValues& parameters,
                       Figure figure) {
  std::ostringstream text;
  // With 17 digits a double survives the way through text unchanged.
  text.precision(17);
  text << R"(PROJCS["Map",GEOGCS["Globe",DATUM["Datum",SPHEROID["Figure",)" << figure.axis << ","
       << figure.inverseFlattening
       << R"(]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION[")"
       << projection << R"("],)";
  for (const auto& [name, value] : parameters)
    text << "PARAMETER[\"" << name << "\"," << value << "],";
  text << R"(UNIT["Meter",1.0]])";
  return text.str();
}

TestMap::TestMap(const std::string& projection, const ParameterValues& parameters, Figure figure) {
  ParameterValues inText = parameters;
  // Insert leaves a name alone that is already there, so a false origin from the caller wins.
  inText.insert({{"False_Easting", 0}, {"False_Northing", 0}});
  // NaN and infinity go into the text as 0 and are written straight into their slots after
  // parsing.
  for (auto& [name, value] : inText) value = std::isfinite(value) ? value : 0;
  m_projcs.reset(kx_projcs_from_string(ProjcsText(projection, inText, figure).c_str()));
  if (!m_projcs) throw std::invalid_argument(ProjcsText(projection, inText, figure));
  for (const auto& [name, value] : parameters) {
    if (std::isfinite(value)) continue;
    kx_parameter_set_value(m_projcs->parameters[kx_parmlist_slot_from_name(name.c_str())], value);
  }
}

Pair TestMap::Forward(Pair place) const { return Convert(get(), place, KX_GEOG_TO_PROJ); }
Pair TestMap::Inverse(Pair point) const { return Convert(get(), point, KX_PROJ_TO_GEOG); }

kx_properties TestMap::Properties() const {
  const HeapBlock<kx_properties> properties(kx_projcs_properties(get(), KX_EXTENT_EXACT));
  if (!properties) throw std::runtime_error("the map has no properties");
  return *properties;
}

}  // namespace tabrinx
