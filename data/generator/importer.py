"""Builds the model from the dataset and the rows kept by hand."""

import re
from collections import defaultdict

import projections
import sources
import transformations
from model import MACRO_PREFIXES, Definition, Model
from naming import LONGEST_NAME, loose_key, macro_name, spell, spell_with_year, without_prefix
from sources import LeftOut

UNKNOWN_ACCURACY = 999.0
TRANSFORMATION_TABLES = ("helmert_transformation", "grid_transformation", "other_transformation")


class Importer:
    def __init__(self):
        self.model = Model()
        self._ranges = sources.dataset_code_ranges()
        self._names = {(r["kind"], int(r["code"])): r["name"] for r in sources.hand_kept("names")}
        self._acronyms = {row["acronym"]: row["words"] for row in sources.hand_kept("acronyms")}
        self._meridians = {r["code"]: r["longitude"] for r in sources.hand_kept("prime_meridians")}
        self._systems = sources.dataset_by_code("geodetic_crs")
        self._datums = sources.dataset_by_code("geodetic_datums")
        self._vertical_systems = sources.dataset_by_code("vertical_crs")
        self._conversions = sources.dataset_by_code("conversions")
        axes = sources.dataset("axes")
        self._first_axes = {row["coordinate_system"]: row for row in axes if row["position"] == "1"}
        self._usages = {(r["table"], r["code"]): int(r["area"]) for r in sources.dataset("usages")}
        self._replacements = {
            (row["table"], int(row["code"])): int(row["replacement"])
            for row in sources.dataset("replacements")
        }
        self._codes = {}  # the name of a projection or vertical method to its code
        self._systems_of_datum = defaultdict(list)
        for row in self._systems.values():
            self._systems_of_datum[row["datum"]].append(row)

    def run(self):
        self._add_library_lists()
        self._add_units()
        self._add_areas()
        for word, make, table, file in (
            ("spheroid", self._spheroid, "ellipsoid", "ellipsoids"),
            ("primem", self._primem, "prime_meridian", "prime_meridians"),
            ("datum", self._datum, "geodetic_datum", "geodetic_datums"),
            ("vdatum", self._vdatum, "vertical_datum", "vertical_datums"),
            ("geogcs", self._geogcs, "geodetic_crs", "geodetic_crs"),
            ("projcs", self._projcs, "projected_crs", "projected_crs"),
            ("vertcs", self._vertcs, "vertical_crs", "vertical_crs"),
            ("hvcoordsys", self._hvcoordsys, "compound_crs", "compound_crs"),
        ):
            self._import(word, make, [(table, row) for row in sources.dataset(file)])
        self._import_transformations()
        self._add_hand_kept_rows()
        self._add_folders()
        for kind in self.model.kinds.values():
            self._finish(kind)
        return self.model

    # Rows that do not come from the dataset.

    def _add_library_lists(self):
        for word, file, macro in (
            ("parameter", "objects/parameters.def", "KX_PARAMETER"),
            ("projection", "projections/projections.def", "KX_PROJECTION"),
            ("method", "transformations/methods.def", "KX_METHOD"),
            ("vtmethod", "transformations/methods.def", "KX_VTMETHOD"),
            ("htmethod", "transformations/methods.def", "KX_HTMETHOD"),
        ):
            for code, name, rest in sources.library_list(file, macro):
                self.model.kinds[word].definitions[code] = Definition(code, name)
                if word == "parameter":
                    _version, _default, slot, _kinds = rest
                    self.model.parameter_slots[name] = (int(slot), code)
                elif word in ("projection", "vtmethod"):
                    self._codes[name] = code

    def _add_units(self):
        rows = sources.hand_kept("units")
        codes = {row["name"]: int(row["code"]) for row in rows}
        dataset_units = sources.dataset_by_code("units")
        for row in rows:
            code, name = int(row["code"]), row["name"]
            related = {"linunit": f"Square_{name}", "areaunit": name.partition("Square_")[2]}
            kind = self.model.kinds[row["kind"]]
            kind.definitions[code] = Definition(
                code,
                name,
                parts=(codes.get(related.get(kind.word), 0),),
                numbers=(float(row["factor"]),),
                unit_texts=(row["display"], row["plural"], row["abbreviation"]),
            )
            # Every system borrows the dataset's names of lengths, so they need no context.
            other_name = dataset_units.get(code, row)["name"]
            if kind.word == "linunit" and loose_key(other_name) != loose_key(name):
                kind.synonyms.append((other_name, name, "", 0))

    def _add_areas(self):
        for row in sources.dataset("areas"):
            bounds = [row[side] for side in ("west", "south", "east", "north")]
            if all(bounds):
                self.model.areas[int(row["code"])] = (row["name"], *map(float, bounds))

    def _add_hand_kept_rows(self):
        kinds = self.model.kinds
        for row in sources.hand_kept("code_changes"):
            kinds[row["kind"]].code_changes[int(row["old"])] = int(row["new"])
        for row in sources.hand_kept("authorities"):
            kinds[row["kind"]].authorities[int(row["code"])] = (row["name"], row["version"])
        for row in sources.hand_kept("macros"):
            if row["alternate"] == "1":
                kinds[row["kind"]].alternate_macros[row["macro"]] = int(row["code"])
            else:
                self.model.find(row["kind"], int(row["code"])).macro = row["macro"]
        for row in sources.hand_kept("synonyms"):
            synonym = (row["synonym"], row["canonical"], row["context"], int(row["mistake"]))
            kinds[row["kind"]].synonyms.insert(0, synonym)

    def _add_folders(self):
        folders = self.model.folders
        for row in sources.hand_kept("folders"):
            folders[row["kind"], int(row["code"])] = row["folder"]
        for word in ("geogcs", "projcs", "vertcs"):
            for system in self.model.kinds[word].rows():
                if system.area and not system.deprecated:
                    region = self.model.areas[system.area][0].split(" - ")[0]
                    folders.setdefault((word, system.code), region.replace("/", "-"))

    # What all kinds share.

    def _import(self, word, make, rows):
        kind = self.model.kinds[word]
        replacements = {}
        for table, row in rows:
            code = int(row["code"])
            try:
                if not any(code in codes for codes in self._ranges[word]):
                    raise LeftOut("the code is outside the kind's ranges")
                definition = make(code, row)
            except LeftOut as reason:
                self.model.left_out.append((word, code, str(reason)))
                continue
            definition.name = self._names.get((word, code), definition.name)
            definition.dataset_name = row["name"]
            definition.deprecated = row["deprecated"] == "1"
            area = self._usages.get((table, row["code"]))
            if area in self.model.areas and word not in ("datum", "vdatum"):
                definition.area = area
            if "accuracy" in row:
                definition.accuracy = float(row["accuracy"] or UNKNOWN_ACCURACY)
            kind.definitions[code] = definition
            replacements[code] = self._replacements.get((table, code))
        self._retire_deprecated(kind, replacements)
        self._settle_names(kind)

    def _import_transformations(self):
        geographic, vertical = [], []
        for table in TRANSFORMATION_TABLES:
            for row in sources.dataset(table + "s"):
                is_vertical = int(row["method"]) in transformations.VERTICAL_METHODS
                (vertical if is_vertical else geographic).append((table, row))
        self._import("geogtran", self._geogtran, geographic)
        self._import("verttran", self._verttran, vertical)

    @staticmethod
    def _retire_deprecated(kind, replacements):
        for old in [definition for definition in kind.rows() if definition.deprecated]:
            new = kind.definitions.get(replacements[old.code])
            if new and not new.deprecated and new.meaning() == old.meaning():
                kind.code_changes[old.code] = new.code
                del kind.definitions[old.code]
            else:
                status = "DISCONTINUED" if replacements[old.code] else "DEAD"
                kind.statuses[old.code] = f"KX_STATUS_{status}"

    @staticmethod
    def _settle_names(kind):
        """Makes the names short enough and unique, so that every name leads back to its code."""
        taken = set()
        for definition in sorted(kind.rows(), key=lambda definition: definition.deprecated):
            marks = ["", "_Deprecated"] if definition.deprecated else [""]
            names = [definition.name + mark for mark in marks]
            code_mark = f"_{definition.code}"
            names.append(definition.name[: LONGEST_NAME - len(code_mark)].rstrip("_") + code_mark)
            definition.name = next(
                name for name in names if len(name) <= LONGEST_NAME and loose_key(name) not in taken
            )
            taken.add(loose_key(definition.name))
            if len(definition.dataset_name.encode()) <= LONGEST_NAME:
                kind.synonyms.append((definition.dataset_name, definition.name, "EPSG", 0))

    @staticmethod
    def _finish(kind):
        for definition in kind.rows():
            if not definition.macro:
                definition.macro = macro_name(MACRO_PREFIXES[kind.word], definition.name)
        # Of two synonyms with one spelling and context the one listed first stays.
        by_key = {(loose_key(s[0]), loose_key(s[2])): s for s in reversed(kind.synonyms)}
        kind.synonyms = [by_key[key] for key in sorted(by_key)]

    def _part(self, code, *words):
        for word in words:
            kind = self.model.kinds[word]
            part = kind.definitions.get(kind.code_changes.get(int(code), int(code)))
            if part:
                return part
        raise LeftOut(f"its {' or '.join(words)} is left out")

    def _base(self, code):
        """The geographic system under a projected one, even if its own code is out of range."""
        try:
            return self._part(code, "geogcs")
        except LeftOut:
            row = self._systems[int(code)]
            geogcs = self._geogcs_on(self._datum_of_base(row["datum"]), int(code), row)
            return self.model.kinds["geogcs"].unlisted.setdefault(geogcs.code, geogcs)

    def _datum_of_base(self, code):
        try:
            return self._part(code, "datum")
        except LeftOut:
            datum = self._datum(int(code), self._datums[int(code)])
            return self.model.kinds["datum"].unlisted.setdefault(datum.code, datum)

    def _end_of_heights(self, code):
        """A vertical system that a transformation joins, even if its own code is out of range."""
        try:
            return self._part(code, "vertcs")
        except LeftOut:
            vertcs = self._vertcs(int(code), self._vertical_systems[int(code)])
            return self.model.kinds["vertcs"].unlisted.setdefault(vertcs.code, vertcs)

    def _unit_of(self, row):
        return int(self._first_axes[row["coordinate_system"]]["unit"])

    def _geographic_name(self, row):
        if ("geogcs", int(row["code"])) in self._names:
            return without_prefix(self._names["geogcs", int(row["code"])])
        words = re.sub(r"\w+", lambda word: self._acronyms.get(word[0], word[0]), row["name"])
        return spell_with_year(words)

    # One function a kind: the definition of a row of the dataset.

    def _spheroid(self, code, row):
        axis = float(row["semi_major_axis"])
        if row["inverse_flattening"]:
            inverse = float(row["inverse_flattening"])
        else:
            difference = axis - float(row["semi_minor_axis"])
            inverse = round(axis / difference, 7) if difference else 0
        metres = round(axis * self._part(row["unit"], "linunit").numbers[0], 4)
        flattening = 1 / inverse if inverse else 0.0
        return Definition(code, spell_with_year(row["name"]), numbers=(metres, flattening))

    def _primem(self, code, row):
        longitude = sources.degrees(row["longitude"], int(row["unit"]))
        longitude = float(self._meridians.get(row["code"], longitude))
        return Definition(code, spell(row["name"]), numbers=(longitude,))

    def _datum(self, code, row):
        system = min(
            self._systems_of_datum[row["code"]],
            key=lambda system: (system["type"] != "geographic 2D", system["deprecated"]),
            default=None,
        )
        name = self._geographic_name(system) if system else spell_with_year(row["name"])
        return Definition(code, f"D_{name}", (self._part(row["ellipsoid"], "spheroid").code,))

    def _vdatum(self, code, row):
        return Definition(code, spell_with_year(row["name"], recent=False))

    def _geogcs(self, code, row):
        if row["type"] != "geographic 2D":
            raise LeftOut(f"it is {row['type']}")
        return self._geogcs_on(self._part(row["datum"], "datum"), code, row)

    def _geogcs_on(self, datum, code, row):
        primem = self._part(self._datums[datum.code]["prime_meridian"], "primem")
        # All other angular units of the dataset's axes are notations of the degree.
        unit = sources.GRAD if self._unit_of(row) == sources.GRAD else sources.DEGREE
        name = f"GCS_{self._geographic_name(row)}"
        return Definition(code, name, (datum.code, primem.code, unit))

    def _projcs(self, code, row):
        geogcs = self._base(row["geodetic_crs"])
        unit = self._part(self._unit_of(row), "linunit")
        conversion = self._conversions[int(row["conversion"])]
        projection, parameters = projections.express(conversion, self.model, geogcs, unit)
        # Only the part before the slash names a datum; two digits behind it are a zone, not a year.
        base, _, zone = row["name"].rpartition(" / ")
        own_name = self._names.get(("geogcs", geogcs.code))
        base = without_prefix(own_name) if own_name and base else spell_with_year(base)
        parts = (geogcs.code, self._codes[projection], unit.code)
        return Definition(code, spell(f"{base} {zone}"), parts, parameters)

    def _vertcs(self, code, row):
        datum = self._part(row["datum"], "vdatum")
        unit = self._part(self._unit_of(row), "linunit")
        is_up = self._first_axes[row["coordinate_system"]]["orientation"] == "up"
        parameters = {"Vertical_Shift": 0.0, "Direction": 1.0 if is_up else -1.0}
        name = spell_with_year(row["name"], recent=False)
        return Definition(code, name, (datum.code, unit.code), parameters)

    def _hvcoordsys(self, code, row):
        horizontal = self._part(row["horizontal_crs"], "geogcs", "projcs")
        vertical = self._part(row["vertical_crs"], "vertcs")
        name = f"{without_prefix(horizontal.name)}_And_{vertical.name}"
        return Definition(code, name, (horizontal.code, vertical.code))

    def _geogtran(self, code, row):
        method = int(row["method"])
        if method not in transformations.GEOGRAPHIC_METHODS:
            raise LeftOut(f"no method {method}")
        source, target = (self._part(row[end], "geogcs") for end in ("source_crs", "target_crs"))
        parameters, grid = transformations.geographic(self.model, row, source, target)
        parts = (source.code, target.code, method)
        return Definition(code, spell_with_year(row["name"]), parts, parameters, grid=grid)

    def _verttran(self, code, row):
        source, target = (self._end_of_heights(row[end]) for end in ("source_crs", "target_crs"))
        # The dataset's tables do not tell in which horizontal system the points are.
        method = transformations.VERTICAL_METHODS[int(row["method"])]
        parts = (0, source.code, target.code, self._codes[method])
        parameters, grid = transformations.vertical(self.model, row)
        name = spell_with_year(row["name"], recent=False)
        return Definition(code, name, parts, parameters, grid=grid)
