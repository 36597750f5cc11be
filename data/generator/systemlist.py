"""Writes the list of coordinate systems that system/references/builtin_coordinate_systems.h declares."""

import math

import wkt
from cppsource import Source, braces

FIRST_OWN_CODE = 32768
GEOGRAPHIC_DOMAIN = (-400.0, -90.0, 400.0, 90.0)
GEOGRAPHIC_RESOLUTION = 1e-9
PROJECTED_RESOLUTION = 0.0001  # metres
DOMAIN_STEP = 100  # units
# How far a projection reaches, in semi-major axes: the transverse Mercator 45 degrees from its
# central meridian, the Mercator to 89 degrees of latitude.
TRANSVERSE_MERCATOR_REACH = 0.88161
MERCATOR_REACH = math.asinh(math.tan(math.radians(89)))


def _meridian_arc(flattening, latitude):
    """In semi-major axes, to about a decimetre on the ground."""
    n = flattening / (2 - flattening)
    series = -1.5 * n * math.sin(2 * latitude) + 15 / 16 * n * n * math.sin(4 * latitude)
    return ((1 + n * n / 4) * latitude + series) / (1 + n)


def _domain(model, projcs, geogcs, projection, metres_per_unit):
    """A box around all that the projection can usefully reach."""
    axis, flattening = model.spheroid_of(geogcs).numbers
    parameters = projcs.parameters
    size = axis * parameters.get("Scale_Factor", 1.0) / metres_per_unit
    x, y = parameters["False_Easting"], parameters["False_Northing"]
    width = height = math.pi
    if projection.name == "Transverse_Mercator":
        radians_per_unit = model.find("angunit", geogcs.parts[2]).numbers[0]
        y -= size * _meridian_arc(flattening, parameters["Latitude_Of_Origin"] * radians_per_unit)
        width, height = TRANSVERSE_MERCATOR_REACH, _meridian_arc(flattening, math.pi / 2)
    elif projection.name.startswith("Mercator"):
        height = MERCATOR_REACH

    def outwards(value, side):
        return float(side * (math.ceil(side * value / DOMAIN_STEP) + 1) * DOMAIN_STEP)

    axes = ((x, width * abs(size)), (y, height * abs(size)))
    return [outwards(middle + side * reach, side) for side in (-1, 1) for middle, reach in axes]


def write(model, path):
    source = Source("system/references/builtin_coordinate_systems.h", "kBuiltinCoordinateSystemTextBlock")

    def record(system, text, unit, domain, resolution):
        authority = "EPSG" if system.code < FIRST_OWN_CODE else "QARV"
        texts = map(source.text, (system.name, text, authority))
        return braces(system.code, *texts, wkt.number(*unit.numbers), *domain, resolution)

    def geographic(geogcs):
        unit = model.find("angunit", geogcs.parts[2])
        text = wkt.geographic(model, geogcs)
        return record(geogcs, text, unit, GEOGRAPHIC_DOMAIN, GEOGRAPHIC_RESOLUTION)

    def projected(projcs):
        part_kinds = ("geogcs", "projection", "linunit")
        geogcs, projection, unit = map(model.find, part_kinds, projcs.parts)
        text = wkt.projected(model, projcs)
        domain = _domain(model, projcs, geogcs, projection, *unit.numbers)
        return record(projcs, text, unit, domain, PROJECTED_RESOLUTION / unit.numbers[0])

    for name, word, make in (
        ("BuiltinGeographicCoordinateSystems", "geogcs", geographic),
        ("BuiltinProjectedCoordinateSystems", "projcs", projected),
    ):
        rows = [*map(make, model.kinds[word].rows()), "{}"]
        source.array("BuiltinCoordinateSystemRecord", name, rows)
    source.write(path)
