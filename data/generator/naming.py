"""How the library spells and compares names."""

import re
import unicodedata

LONGEST_NAME = 79
# No datum of the dataset is younger, and no geographic one with a two-digit year is older.
LATEST_YEAR = 22

_IGNORED = b" \t\n\v\f\r-_()/"
_SHORT_YEAR = re.compile(r"(?<=[A-Za-z]{2}) ?(\d\d)(?=$|[ ()]|BE\b)")


def loose_key(name):
    """Orders and equates names as kx_name_compare does."""
    return name.encode().lower().translate(None, _IGNORED)


def spell(text):
    """'UTM zone 33N' becomes 'UTM_Zone_33N'."""
    plain = unicodedata.normalize("NFKD", text.replace("'", "")).encode("ascii", "ignore").decode()
    words = re.findall(r"[A-Za-z0-9+]+(?:\.\d+)?", plain)
    return "_".join(word.capitalize() if word.islower() else word for word in words)


def spell_with_year(text, recent=True):
    """'OSGB36' becomes 'OSGB_1936'. Unless `recent`, a year of doubtful century stays short."""

    def expand(match):
        if int(match[1]) > LATEST_YEAR:
            return f" 19{match[1]} "
        return f" 20{match[1]} " if recent else match[0]

    return spell(_SHORT_YEAR.sub(expand, text))


def without_prefix(name):
    return re.sub(r"^(GCS|D)_", "", name)


def macro_name(prefix, name):
    return prefix + without_prefix(name).upper().replace("+", "_PLUS").replace(".", "_").rstrip("_")
