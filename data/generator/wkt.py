"""Writes definitions as the library itself writes them; a test compares every system."""

from functools import cache


@cache
def number(value):
    """kx_double_to_string with 16 digits, for the sizes that definitions have."""
    mantissa, exponent = f"{value:.15e}".split("e")
    digits = 15 if mantissa[-3:-1] in ("00", "99") else 16
    text = f"{value:.{digits - 1 - int(exponent)}f}".rstrip("0")
    return text + "0" if text.endswith(".") else text


def _clause(keyword, name, *values):
    texts = [value if isinstance(value, str) else number(value) for value in values]
    return f"{keyword}[" + ",".join([f'"{name}"', *texts]) + "]"


def geographic(model, geogcs):
    datum, primem, unit = map(model.find, ("datum", "primem", "angunit"), geogcs.parts)
    spheroid = model.spheroid_of(geogcs)
    axis, flattening = spheroid.numbers
    inverse = 1 / flattening if flattening else 0.0
    return _clause(
        "GEOGCS",
        geogcs.name,
        _clause("DATUM", datum.name, _clause("SPHEROID", spheroid.name, axis, inverse)),
        _clause("PRIMEM", primem.name, *primem.numbers),
        _clause("UNIT", unit.name, *unit.numbers),
    )


def projected(model, projcs):
    geogcs, projection, unit = map(model.find, ("geogcs", "projection", "linunit"), projcs.parts)
    return _clause(
        "PROJCS",
        projcs.name,
        geographic(model, geogcs),
        _clause("PROJECTION", projection.name),
        *(_clause("PARAMETER", *item) for item in model.in_slot_order(projcs.parameters)),
        _clause("UNIT", unit.name, *unit.numbers),
    )
