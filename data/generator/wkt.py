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


def _parameters(model, definition):
    return [_clause("PARAMETER", *item) for item in model.in_slot_order(definition.parameters)]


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
        *_parameters(model, projcs),
        _clause("UNIT", unit.name, *unit.numbers),
    )


def _vertical(model, vertcs):
    datum, unit = map(model.find, ("vdatum", "linunit"), vertcs.parts)
    return _clause(
        "VERTCS",
        vertcs.name,
        _clause("VDATUM", datum.name),
        *_parameters(model, vertcs),
        _clause("UNIT", unit.name, *unit.numbers),
    )


def vertical_transformation(model, verttran):
    """One without a horizontal system and without a grid."""
    words = ("vertcs", "vertcs", "vtmethod")
    source, target, method = map(model.find, words, verttran.parts[1:])
    return _clause(
        "VERTTRAN",
        verttran.name,
        _vertical(model, source),
        _vertical(model, target),
        _clause("VTMETHOD", method.name),
        *_parameters(model, verttran),
    )
