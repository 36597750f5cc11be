"""Reads the dataset's tables, the rows kept by hand and the library's own lists."""

import csv
import re
from fractions import Fraction
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]

METER = 9001
DEGREE = 9102
GRAD = 9105
SEXAGESIMAL = 9110

# Exact sizes, in degrees, of the dataset's angular units that are a rational part of a degree.
DEGREES_PER_UNIT = {
    1031: Fraction(1, 3600000),
    DEGREE: Fraction(1),
    9104: Fraction(1, 3600),
    GRAD: Fraction(9, 10),
    9113: Fraction(9, 100000),
}


class LeftOut(Exception):
    """The library cannot express a record; the argument tells why."""


def _read_csv(path):
    with open(path, encoding="utf-8", newline="") as file:
        return list(csv.DictReader(line for line in file if not line.startswith("#")))


def dataset(table):
    return _read_csv(ROOT / "data" / "epsg" / f"{table}.csv")


def dataset_by_code(table):
    return {int(row["code"]): row for row in dataset(table)}


def hand_kept(table):
    return _read_csv(ROOT / "data" / "definitions" / f"{table}.csv")


def library_list(file, macro):
    """The rows macro(code, "name", ...) of a .def file, as (code, name, further arguments)."""
    text = (ROOT / "coordsys" / file).read_text()
    rows = re.findall(rf'^{macro}\((\d+), "(\w+)",([^)]*)\)', text, re.MULTILINE)
    return [(int(code), name, rest.split(",")) for code, name, rest in rows]


def dataset_code_ranges():
    """For each kind word the ranges in which the library accepts the dataset's codes."""
    text = (ROOT / "coordsys" / "runtime/code_ranges.def").read_text()
    ranges = {}
    for entry in text.split("KX_CODE_RANGES(KX_TYPE_")[1:]:
        bounds = re.findall(r"Epsg\((\d+), (\d+)\)", entry)
        ranges[entry.split(",")[0].lower()] = [range(int(a), int(b) + 1) for a, b in bounds]
    return ranges


def parameters_of(row):
    """The numbered parameter columns of a row, as {code: (value text, unit)}."""
    return {
        int(row[f"parameter{i}"]): (row[f"value{i}"], int(row[f"unit{i}"]))
        for i in range(1, 8)
        if row[f"parameter{i}"]
    }


def degrees(text, unit):
    """An angle of the dataset as an exact number of degrees."""
    value = Fraction(text)
    if unit != SEXAGESIMAL:
        return value * DEGREES_PER_UNIT[unit]
    # 50.4752134 is 50 degrees, 47 minutes and 52.134 seconds.
    whole, rest = divmod(abs(value), 1)
    minutes, seconds = divmod(rest * 100, 1)
    angle = whole + Fraction(minutes, 60) + seconds * 100 / 3600
    return -angle if value < 0 else angle
