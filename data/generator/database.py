"""Writes the tables of the built-in database; coordsys/database/builtin/tables.h describes them."""

from itertools import starmap

import wkt
from cppsource import Source, braces
from naming import loose_key


def _constant(word):
    return f"KX_TYPE_{word.upper()}"


def _order(rows, key):
    return sorted(range(len(rows)), key=lambda index: key(rows[index]))


class _Writer:
    def __init__(self, model):
        self.model = model
        self.source = Source("coordsys/database/builtin/tables.h", "kBuiltinTextBlock")
        self.numbers = []
        self._runs = {}  # many systems share their parameters

    def _run_of_numbers(self, definition):
        slots = self.model.parameter_slots
        parameters = self.model.in_slot_order(definition.parameters)
        run = [(*slots[name], value) for name, value in parameters]
        run = tuple(run + [(0, 0, value) for value in definition.numbers])
        if run not in self._runs:
            self._runs[run] = len(self.numbers)
            self.numbers += [braces(*number) for number in run]
        return self._runs[run], len(run)

    def _definition_text(self, kind, row):
        """A record can name its parts only if they have records; else it holds its whole WKT."""
        if kind.word == "projcs" and row.parts[0] in self.model.kinds["geogcs"].unlisted:
            return wkt.projected(self.model, row)
        vertical = self.model.kinds["vertcs"].unlisted
        if kind.word == "verttran" and (row.parts[1] in vertical or row.parts[2] in vertical):
            return wkt.vertical_transformation(self.model, row)
        return ""

    def _row(self, kind, row):
        text = self.source.text
        return braces(
            row.code,
            text(row.name),
            text(row.macro),
            text(row.grid),
            text(self._definition_text(kind, row)),
            braces(*row.parts),
            *self._run_of_numbers(row),
        )

    def _unit(self, row):
        name, *texts = map(self.source.text, (row.name, *row.unit_texts))
        return braces(row.code, name, *row.numbers, *texts, *row.parts)

    def kind(self, kind):
        text = self.source.text
        rows = kind.rows()
        if len({row.macro for row in rows}) != len(rows):
            raise ValueError(f"two definitions of the kind {kind.word} share a macro name")
        spans = []

        def add(member, element, values):
            spans.append(f".{member}={self.source.array(element, f'{kind.word}_{member}', values)}")

        add("rows", "BuiltinRow", [self._row(kind, row) for row in rows])
        add("rowsByName", "uint16_t", _order(rows, lambda row: loose_key(row.name)))
        add("rowsByMacro", "uint16_t", _order(rows, lambda row: row.macro))
        add("units", "kx_unit_row", [self._unit(row) for row in rows if row.unit_texts])
        add("codeChanges", "BuiltinChange", starmap(braces, sorted(kind.code_changes.items())))
        add("statuses", "BuiltinStatus", starmap(braces, sorted(kind.statuses.items())))
        authorities = sorted(kind.authorities.items())
        add("authorities", "BuiltinAuthority", [braces(c, *map(text, t)) for c, t in authorities])
        add("usages", "BuiltinUsage", [braces(r.code, r.area, r.accuracy) for r in rows if r.area])
        alternates = kind.alternate_macros.items()
        add("alternateMacros", "BuiltinMacro", [braces(c, text(name)) for name, c in alternates])
        synonyms = kind.synonyms
        add("synonyms", "kx_synonym_entry", [braces(*map(text, s[:3]), s[3]) for s in synonyms])
        add("synonymsByCanonical", "uint16_t", _order(synonyms, lambda s: (loose_key(s[1]), s[3])))
        return braces(f".kind={_constant(kind.word)}", *spans)


def write(model, path):
    writer = _Writer(model)
    source = writer.source
    kinds = [writer.kind(kind) for kind in model.kinds.values()]
    areas = [braces(code, source.text(a[0]), *a[1:]) for code, a in sorted(model.areas.items())]
    folders = [
        braces(_constant(word), code, source.text(folder))
        for (word, code), folder in model.folders.items()
    ]
    for element, name, rows in (
        ("BuiltinNumber", "kBuiltinNumbers", writer.numbers),
        ("BuiltinKind", "kBuiltinKinds", kinds),
        ("BuiltinArea", "kBuiltinAreas", areas),
        ("BuiltinFolder", "kBuiltinFolders", folders),
    ):
        array = source.array(element, f"{name}Array", rows)
        source.define(f"constexpr std::span<const {element}> {name} = {array};")
    source.write(path)
