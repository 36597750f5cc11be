"""Expresses the dataset's conversions by the library's projections and parameters."""

import math
from fractions import Fraction

import sources
from sources import LeftOut

# The dataset's parameter codes.
CONE_AXIS_COLATITUDE = 1036
ELLIPSOID_SCALING = 1038
PLANE_HEIGHT = 1039
ORIGIN_LATITUDE = (8801, 8821)
ORIGIN_LONGITUDE = (8802, 8822, 8833)
SCALE = (8805, 8815, 8819)
EASTING = (8806, 8816, 8826)
NORTHING = (8807, 8817, 8827)
CENTER_LATITUDE = 8811
CENTER_LONGITUDE = 8812
AZIMUTH = 8813
RECTIFIED_ANGLE = 8814
PSEUDO_PARALLEL = 8818
FIRST_PARALLEL = (8823, 8832)
SECOND_PARALLEL = 8824

# Values of Auxiliary_Sphere_Type.
SEMI_MAJOR_SPHERE = 0.0
AUTHALIC_SPHERE = 2.0


class Conversion:
    """The parameters of one conversion, in the units of the system that uses it."""

    def __init__(self, row, model, geogcs, linunit):
        self._values = sources.parameters_of(row)
        self._model = model
        self._degrees_per_unit = sources.DEGREES_PER_UNIT[geogcs.parts[2]]
        self._linunit = linunit
        self.axis, flattening = model.spheroid_of(geogcs).numbers
        self.e2 = (2 - flattening) * flattening

    def _value(self, codes):
        codes = codes if isinstance(codes, tuple) else (codes,)
        return next(self._values[code] for code in codes if code in self._values)

    def number(self, codes):
        return float(self._value(codes)[0])

    def degrees(self, codes):
        return sources.degrees(*self._value(codes))

    def angle(self, codes):
        return self.from_degrees(self.degrees(codes))

    def from_degrees(self, degrees):
        return float(Fraction(degrees) / self._degrees_per_unit)

    def length(self, codes):
        text, unit = self._value(codes)
        if unit == self._linunit.code:
            return float(text)
        return self.from_metres(float(text) * self._model.find("linunit", unit).numbers[0])

    def from_metres(self, metres):
        return metres / self._linunit.numbers[0]

    def meridian(self):
        return {"Central_Meridian": self.angle(ORIGIN_LONGITUDE)}

    def origin(self):
        return self.meridian() | {"Latitude_Of_Origin": self.angle(ORIGIN_LATITUDE)}

    def scaled_origin(self):
        return self.origin() | {"Scale_Factor": self.number(SCALE)}

    def one_parallel(self):
        return self.meridian() | {"Standard_Parallel_1": self.angle(FIRST_PARALLEL)}

    def two_parallels(self):
        # The library keeps the parallel nearer the equator first.
        first, second = sorted((self.angle(FIRST_PARALLEL), self.angle(SECOND_PARALLEL)), key=abs)
        return self.origin() | {"Standard_Parallel_1": first, "Standard_Parallel_2": second}

    def center_line(self):
        return {
            "Scale_Factor": self.number(SCALE),
            "Azimuth": self.angle((AZIMUTH, CONE_AXIS_COLATITUDE)),
            "Longitude_Of_Center": self.angle((CENTER_LONGITUDE, *ORIGIN_LONGITUDE)),
            "Latitude_Of_Center": self.angle(CENTER_LATITUDE),
        }

    def on_equator(self):
        if self.degrees(ORIGIN_LATITUDE) != 0:
            raise LeftOut("cylindrical projection with an origin off the equator")
        return self.meridian() | {"Standard_Parallel_1": 0.0}

    def spherical(self, projection, parameters, sphere_type):
        """A projection by spherical formulas, whatever the datum's ellipsoid."""
        if self.e2 == 0:
            return projection, parameters
        if sphere_type is None:
            raise LeftOut(f"{projection} has no spherical form for an ellipsoid")
        return f"{projection}_Auxiliary_Sphere", parameters | {"Auxiliary_Sphere_Type": sphere_type}


def _mercator_by_scale(c):
    """Mercator has no scale factor: the parallel that is true to scale stands for it."""
    k2 = c.number(SCALE) ** 2
    parallel = math.degrees(math.asin(math.sqrt((1 - k2) / (1 - k2 * c.e2))))
    return "Mercator", c.on_equator() | {"Standard_Parallel_1": round(c.from_degrees(parallel), 12)}


def _lambert_one_parallel(c):
    parallel = {"Standard_Parallel_1": c.angle(ORIGIN_LATITUDE)}
    return "Lambert_Conformal_Conic", c.scaled_origin() | parallel


def _polar_by_parallel(c):
    pole = "North" if c.degrees(FIRST_PARALLEL) > 0 else "South"
    return f"Stereographic_{pole}_Pole", c.one_parallel()


def _polar_from_parallel(c):
    """The dataset counts northings from the standard parallel, the library from the pole."""
    latitude = math.radians(c.degrees(FIRST_PARALLEL))
    radius = c.axis * math.cos(latitude) / math.sqrt(1 - c.e2 * math.sin(latitude) ** 2)
    northing = c.length(NORTHING) + c.from_metres(math.copysign(radius, latitude))
    projection, parameters = _polar_by_parallel(c)
    return projection, parameters | {"False_Northing": round(northing, 6)}


def _oblique_mercator(c, origin):
    if c.degrees(RECTIFIED_ANGLE) == c.degrees(AZIMUTH):
        return f"Hotine_Oblique_Mercator_Azimuth_{origin}", c.center_line()
    rotation = {"XY_Plane_Rotation": c.angle(RECTIFIED_ANGLE)}
    return f"Rectified_Skew_Orthomorphic_{origin}", c.center_line() | rotation


def _south_orientated(c):
    """Westings and southings are eastings and northings with the other sign."""
    return "Transverse_Mercator", c.origin() | {"Scale_Factor": -c.number(SCALE)}


def _krovak(c, x_scale, rotation):
    return "Krovak", c.center_line() | {
        "Pseudo_Standard_Parallel_1": c.angle(PSEUDO_PARALLEL),
        "X_Scale": x_scale,
        "Y_Scale": 1.0,
        "XY_Plane_Rotation": c.from_degrees(rotation),
    }


def _colombia_urban(c):
    return "IGAC_Plano_Cartesiano", {
        "Longitude_Of_Center": c.angle(ORIGIN_LONGITUDE),
        "Latitude_Of_Center": c.angle(ORIGIN_LATITUDE),
        "Height": c.length(PLANE_HEIGHT),
    }


def _new_zealand_map_grid(c):
    return "New_Zealand_Map_Grid", {
        "Longitude_Of_Origin": c.angle(ORIGIN_LONGITUDE),
        "Latitude_Of_Origin": c.angle(ORIGIN_LATITUDE),
    }


# The dataset's method code to (projection, parameters besides the false origin).
_METHODS = {
    1024: lambda c: c.spherical("Mercator", c.on_equator(), SEMI_MAJOR_SPHERE),
    1027: lambda c: c.spherical("Lambert_Azimuthal_Equal_Area", c.origin(), AUTHALIC_SPHERE),
    1028: lambda c: ("Equidistant_Cylindrical_Ellipsoidal", c.one_parallel()),
    1029: lambda c: ("Equidistant_Cylindrical", c.one_parallel()),
    1041: lambda c: _krovak(c, x_scale=-1.0, rotation=90),
    1051: lambda c: (
        "Lambert_Conformal_Conic",
        c.two_parallels() | {"Scale_Factor": c.number(ELLIPSOID_SCALING)},
    ),
    1052: _colombia_urban,
    9801: _lambert_one_parallel,
    9802: lambda c: ("Lambert_Conformal_Conic", c.two_parallels()),
    9804: _mercator_by_scale,
    9805: lambda c: ("Mercator", c.one_parallel()),
    9806: lambda c: ("Cassini", c.origin() | {"Scale_Factor": 1.0}),
    9807: lambda c: ("Transverse_Mercator", c.scaled_origin()),
    9808: _south_orientated,
    9809: lambda c: ("Double_Stereographic", c.scaled_origin()),
    9810: lambda c: ("Stereographic", c.scaled_origin()),
    9811: _new_zealand_map_grid,
    9812: lambda c: _oblique_mercator(c, "Natural_Origin"),
    9813: lambda c: ("Laborde_Oblique_Mercator", c.center_line()),
    9815: lambda c: _oblique_mercator(c, "Center"),
    9818: lambda c: ("Polyconic", c.origin()),
    9819: lambda c: _krovak(c, x_scale=1.0, rotation=0),
    9820: lambda c: ("Lambert_Azimuthal_Equal_Area", c.origin()),
    9822: lambda c: ("Albers", c.two_parallels()),
    9823: lambda c: ("Equidistant_Cylindrical", c.on_equator()),
    9829: _polar_by_parallel,
    9830: _polar_from_parallel,
    9834: lambda c: c.spherical("Cylindrical_Equal_Area", c.one_parallel(), None),
    9835: lambda c: ("Cylindrical_Equal_Area", c.one_parallel()),
    9841: lambda c: c.spherical("Mercator", c.on_equator(), SEMI_MAJOR_SPHERE),
    9842: lambda c: ("Equidistant_Cylindrical_Ellipsoidal", c.on_equator()),
}


def express(row, model, geogcs, linunit):
    """The name of the projection and its parameters for a row of the conversions table."""
    method = _METHODS.get(int(row["method"]))
    if method is None:
        raise LeftOut(f"no projection for method {row['method']}")
    c = Conversion(row, model, geogcs, linunit)
    projection, parameters = method(c)
    false_origin = {"False_Easting": c.length(EASTING), "False_Northing": c.length(NORTHING)}
    return projection, false_origin | parameters
