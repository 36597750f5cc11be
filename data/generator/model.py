"""The built-in definitions, between the importer and the writers."""

from dataclasses import dataclass, field

# Kind words with the prefix of their macro names, in the order of the generated table.
MACRO_PREFIXES = {
    "geogcs": "KX_GCS_",
    "projcs": "KX_PCS_",
    "vertcs": "KX_VCS_",
    "geoxyzcs": "KX_XYZ_",
    "hvcoordsys": "KX_HVC_",
    "datum": "KX_D_",
    "vdatum": "KX_VERTD_",
    "geogtran": "KX_GT_",
    "verttran": "KX_VT_",
    "linunit": "KX_U_",
    "angunit": "KX_U_",
    "timeunit": "KX_TU_",
    "areaunit": "KX_AU_",
    "primem": "KX_PM_",
    "spheroid": "KX_S_",
    "method": "KX_MTH_",
    "htmethod": "KX_HTMTH_",
    "vtmethod": "KX_VTMTH_",
    "projection": "KX_PRJ_",
    "parameter": "KX_PAR_",
}


@dataclass
class Definition:
    code: int
    name: str
    parts: tuple = ()  # codes of the objects that it is made of, in the order of its record
    parameters: dict = field(default_factory=dict)  # parameter name to value
    numbers: tuple = ()  # values that are no parameters: axis and flattening, longitude, factor
    grid: str = ""  # the "Dataset_" name of a transformation's grid file
    unit_texts: tuple = ()  # display string, plural and abbreviation
    macro: str = ""
    dataset_name: str = ""
    deprecated: bool = False
    area: int = 0
    accuracy: float = 0.0

    def meaning(self):
        return self.parts, self.parameters, self.numbers, self.grid


@dataclass
class Kind:
    word: str
    definitions: dict = field(default_factory=dict)  # by code
    unlisted: dict = field(default_factory=dict)  # parts of other definitions, without a record
    code_changes: dict = field(default_factory=dict)  # old code to new code
    statuses: dict = field(default_factory=dict)  # code to KX_STATUS_ constant
    authorities: dict = field(default_factory=dict)  # code to (name, version)
    alternate_macros: dict = field(default_factory=dict)  # name to code
    synonyms: list = field(default_factory=list)  # (synonym, canonical name, context, mistake)

    def rows(self):
        return [self.definitions[code] for code in sorted(self.definitions)]


@dataclass
class Model:
    kinds: dict = field(default_factory=lambda: {word: Kind(word) for word in MACRO_PREFIXES})
    parameter_slots: dict = field(default_factory=dict)  # name to (slot, code)
    areas: dict = field(default_factory=dict)  # code to (name, west, south, east, north)
    folders: dict = field(default_factory=dict)  # (kind word, code) to folder
    left_out: list = field(default_factory=list)  # (kind word, code, reason)

    def find(self, word, code):
        kind = self.kinds[word]
        return kind.definitions.get(code) or kind.unlisted[code]

    def spheroid_of(self, geogcs):
        return self.find("spheroid", self.find("datum", geogcs.parts[0]).parts[0])

    def in_slot_order(self, parameters):
        return sorted(parameters.items(), key=lambda item: self.parameter_slots[item[0]])
