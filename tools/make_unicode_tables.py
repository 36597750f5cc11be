#!/usr/bin/env python3
"""Prints platform/unicode_tables.h from Python's Unicode data.

The build does not run this: lower-cased texts are keys in index files, so the mapping must not
change with the Python that happens to be installed.
"""
import unicodedata

UNITS = range(0x80, 0x10000)


def case_runs(there, back):
    """Runs [first, last, step, shift] of the letters that `there` maps and `back` maps back."""
    runs = []
    for code in UNITS:
        other = there(chr(code))
        if len(other) != 1 or other == chr(code) or back(other) != chr(code):
            continue
        shift = ord(other) - code
        run = runs[-1] if runs else None
        gap = code - run[1] if run else 0
        if run and run[3] == shift and (gap == run[2] or (run[0] == run[1] and gap == 2)):
            run[1:3] = code, gap
        else:
            runs.append([code, code, 1, shift])
    return [f"{{{a:#06x}, {b:#06x}, {step}, {shift}}}" for a, b, step, shift in runs]


def letter_runs():
    runs = []
    for code in filter(lambda code: chr(code).isalpha(), UNITS):
        if runs and runs[-1][1] == code - 1:
            runs[-1][1] = code
        else:
            runs.append([code, code])
    return [f"{{{a:#06x}, {b:#06x}}}" for a, b in runs]


print(f"""// Made by tools/make_unicode_tables.py from Unicode {unicodedata.unidata_version}. Stored index keys depend on it.
#pragma once

namespace tabrinx::unicode_internal {{

// Every `step`-th code from `first` to `last` maps to itself plus `shift`.
struct CaseRun {{
  char16_t first, last;
  int step, shift;
}};

struct LetterRun {{
  char16_t first, last;
}};

inline constexpr CaseRun kToLower[] = {{{", ".join(case_runs(str.lower, str.upper))}}};

inline constexpr CaseRun kToUpper[] = {{{", ".join(case_runs(str.upper, str.lower))}}};

inline constexpr LetterRun kLetters[] = {{{", ".join(letter_runs())}}};

}}  // namespace tabrinx::unicode_internal""")
