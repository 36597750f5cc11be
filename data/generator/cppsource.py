"""The pieces of a generated C++ file."""


def braces(*values):
    return "{" + ",".join(map(str, values)) + "}"


class Source:
    """Collects constant arrays and the one block that holds their texts."""

    def __init__(self, header, text_block):
        self._header = header
        self._text_block = text_block
        self._offsets = {"": 0}
        self._text_size = 1
        self._definitions = []

    def text(self, text):
        """The initialiser of a text: its offset in the block."""
        if text not in self._offsets:
            self._offsets[text] = self._text_size
            self._text_size += len(text.encode()) + 1
        return braces(self._offsets[text])

    def define(self, definition):
        self._definitions.append(definition)

    def array(self, element, name, rows):
        """Defines an array; returns the initialiser of a span over it."""
        rows = list(map(str, rows))
        if not rows:
            return "{}"
        self.define(f"constexpr {element} {name}[] = {{\n" + ",\n".join(rows) + "};")
        return name

    def write(self, path):
        escaped = (text.replace("\\", "\\\\").replace('"', '\\"') for text in self._offsets)
        lines = [
            "// Written by data/generator/generate.py from the tables in data/. Do not edit.",
            "// Derived from the EPSG Geodetic Parameter Dataset: see data/epsg/NOTICE.md.",
            f'#include "{self._header}"',
            "namespace tabrinx {",
            f"constexpr char {self._text_block}[] =",
            *(f'"{text}\\0"' for text in escaped),
            ";",
            *self._definitions,
            "}  // namespace tabrinx\n",
        ]
        with open(path, "w", encoding="utf-8") as file:
            file.write("\n".join(lines))
