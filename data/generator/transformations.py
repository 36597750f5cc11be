"""Expresses the dataset's transformations by the library's methods and parameters."""

import math
import re
from fractions import Fraction

import sources
from sources import LeftOut

# The geographic methods have the same codes in the dataset and in the library.
LONGITUDE_ROTATION = 9601
GEOCENTRIC_TRANSLATION = 9603
POSITION_VECTOR = 9606
COORDINATE_FRAME = 9607
NADCON = 9613
NTV2 = 9615
GEOGRAPHIC_OFFSETS = 9619
MOLODENSKY_BADEKAS = 9636
GEOGRAPHIC_METHODS = {
    LONGITUDE_ROTATION,
    GEOCENTRIC_TRANSLATION,
    POSITION_VECTOR,
    COORDINATE_FRAME,
    NADCON,
    NTV2,
    GEOGRAPHIC_OFFSETS,
    MOLODENSKY_BADEKAS,
}
VERTICAL_OFFSET = 9616
VERTICAL_OFFSET_AND_SLOPE = 1046
VERTCON = 9658
VERTICAL_METHODS = {  # the dataset's code to the library's name
    VERTICAL_OFFSET: "Vertical_Offset",
    VERTICAL_OFFSET_AND_SLOPE: "Vertical_Offset_and_Slope",
    VERTCON: "VERTCON",
}

# The dataset's parameter codes.
LATITUDE_OFFSET = 8601
LONGITUDE_OFFSET = 8602
HEIGHT_OFFSET = 8603
EVALUATION_LATITUDE = 8617
EVALUATION_LONGITUDE = 8618
INCLINATION_IN_LATITUDE = 8730
INCLINATION_IN_LONGITUDE = 8731

_RADIANS_PER_UNIT = {9101: 1.0, 9109: 1e-6}
_PPM_PER_UNIT = {9201: Fraction(10**6), 9202: Fraction(1), 1028: Fraction(1, 1000)}
# The dataset gives the Paris meridian in grads, a centimetre on the ground beside the library's.
_SAME_MERIDIAN = 1e-7


def _arc_seconds(text, unit):
    if unit in _RADIANS_PER_UNIT:
        return math.degrees(float(text) * _RADIANS_PER_UNIT[unit]) * 3600
    return float(sources.degrees(text, unit) * 3600)


def _metres(model, text, unit):
    return float(Fraction(text) * Fraction(repr(model.find("linunit", int(unit)).numbers[0])))


def _helmert(model, row, method):
    parameters = {}
    for axis in "xyz":
        name = axis.upper()
        translation = _metres(model, row[f"t{axis}"], row["translation_unit"])
        parameters[f"{name}_Axis_Translation"] = translation
        if method != GEOCENTRIC_TRANSLATION:
            rotation = _arc_seconds(row[f"r{axis}"], int(row["rotation_unit"]))
            parameters[f"{name}_Axis_Rotation"] = rotation
        if method == MOLODENSKY_BADEKAS:
            pivot = _metres(model, row[f"p{axis}"], row["pivot_unit"])
            parameters[f"{name}_Coordinate_of_Rotation_Origin"] = pivot
    if method != GEOCENTRIC_TRANSLATION:
        scale = Fraction(row["scale"]) * _PPM_PER_UNIT[int(row["scale_unit"])]
        parameters["Scale_Difference"] = float(scale)
    return parameters


def _check_rotation(model, row, source, target):
    """The library's method has no parameter: it turns by the difference of the prime meridians."""
    offset = sources.degrees(*sources.parameters_of(row)[LONGITUDE_OFFSET])
    start, end = (model.find("primem", system.parts[1]).numbers[0] for system in (source, target))
    if abs(start - end - offset) > _SAME_MERIDIAN:
        raise LeftOut("the rotation is not the difference of the prime meridians")


def geographic(model, row, source, target):
    """The parameters and the grid name of a transformation by one of GEOGRAPHIC_METHODS."""
    method = int(row["method"])
    if method in (NADCON, NTV2):
        return {}, "Dataset_" + re.sub(r"\.(las|gsb)$", "", row["grid"], flags=re.IGNORECASE)
    if method == LONGITUDE_ROTATION:
        _check_rotation(model, row, source, target)
        return {}, ""
    if method == GEOGRAPHIC_OFFSETS:
        values = sources.parameters_of(row)
        return {
            "Longitude_Offset": _arc_seconds(*values[LONGITUDE_OFFSET]),
            "Latitude_Offset": _arc_seconds(*values[LATITUDE_OFFSET]),
        }, ""
    return _helmert(model, row, method), ""


def vertical(model, row):
    """The parameters and the grid name of a transformation by one of VERTICAL_METHODS."""
    method = int(row["method"])
    if method == VERTCON:
        return {}, "Dataset_" + row["grid"]
    values = sources.parameters_of(row)
    parameters = {"Vertical_Offset": _metres(model, *values[HEIGHT_OFFSET])}
    if method == VERTICAL_OFFSET_AND_SLOPE:
        parameters |= {
            "Latitude_Of_Evaluation": float(sources.degrees(*values[EVALUATION_LATITUDE])),
            "Longitude_Of_Evaluation": float(sources.degrees(*values[EVALUATION_LONGITUDE])),
            "Inclination_North": _arc_seconds(*values[INCLINATION_IN_LATITUDE]),
            "Inclination_East": _arc_seconds(*values[INCLINATION_IN_LONGITUDE]),
        }
    return parameters, ""
