#!/usr/bin/env python3
"""Fails when a file includes a header of a higher layer."""
import pathlib
import re
import sys

LAYERS = ["platform", "coordsys", "system", "cdfutilitylib", "schema", "sql", "storage", "xml",
          "cdfutilitylib/table", "catalog", "sql/commands", "api"]
ROOT = pathlib.Path(__file__).resolve().parent.parent


def layer_of(path):
    path = path.removeprefix("include/")
    return max((i for i, name in enumerate(LAYERS) if path.startswith(name + "/")), default=None)


files = [f.relative_to(ROOT).as_posix() for folder in {*LAYERS, "include"}
         for f in (ROOT / folder).rglob("*") if f.suffix in (".h", ".cc", ".def")]
faults = {f"{file} includes {header}, which lies in a higher layer"
          for file in files
          for header in re.findall(r'#\s*include\s+"([^"]+)"', (ROOT / file).read_text("utf-8"))
          if (layer_of(header) or 0) > layer_of(file)}
sys.exit("\n".join(sorted(faults)) or None)
