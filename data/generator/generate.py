"""Turns the tables in data/ into C++.

usage: generate.py database FILE   the built-in database of the coordinate-system library
       generate.py systems FILE    the list of geographic and projected systems
       generate.py report          the records of the dataset that are left out, and why
"""

import sys

import database
import systemlist
from importer import Importer

WRITERS = {"database": database.write, "systems": systemlist.write}


def main(arguments):
    if arguments == ["report"]:
        for word, code, reason in Importer().run().left_out:
            print(f"{word} {code}: {reason}")
    elif len(arguments) == 2 and arguments[0] in WRITERS:
        WRITERS[arguments[0]](Importer().run(), arguments[1])
    else:
        sys.exit(__doc__)


if __name__ == "__main__":
    main(sys.argv[1:])
