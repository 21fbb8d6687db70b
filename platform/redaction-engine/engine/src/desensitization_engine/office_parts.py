"""The XML of office files: which of its attributes are texts, who has worked on a document, and names of sheets."""

import re
import urllib.parse
from decimal import Decimal

from .documents import Fragment
from .markup import TELLING, Markup
from .notes import is_somebody, name_program
from .patterns import SHOWS_CURRENCY

# On any element, or on those that are named.
_TEXTS = {
    **dict.fromkeys(
        "descr title altText alt tooltip screenTip caption displayText displayName prompt promptTitle error errorTitle "
        "string display location sheet comment description formatCode fmlaLink fmlaRange author userName initials".split()
    ),
    "url": ["absPath"],
    "name": "sheet docPr cNvPr definedName table tableColumn cacheField pivotTableDefinition property scenario section "
    "custShow customWorkbookView theme clrScheme fontScheme cmAuthor author userInfo".split(),
    "val": "alias tag docVar category default helpText statusText listEntry filter customFilter lvlText".split(),
    "value": ["listItem"],
    "v": ["s"],
    "Target": ["Relationship"],
}
# They hold names such as "Normal Table" and "Times New Roman".
_STYLES = frozenset("font altName name lsdException cellStyle tableStyle tblStyle".split())
# Who wrote a document, changed it or commented on it, and for whom.
_PEOPLE = {
    **dict.fromkeys(
        "creator lastModifiedBy Manager author cmAuthor@name author@name userInfo@name person@displayName".split(), "person"
    ),
    "Company": "organization",
}
_HOME = re.compile(r"[\\/](?:Users|home|Documents and Settings)[\\/]([^\\/]+)")

FORMULAS = re.compile(
    r"f|formula\d?|oldFormula|calculatedColumnFormula|totalsRowFormula|definedName|Fmla\w+"
    r"|\w+@(?:sheet|location|fmlaLink|fmlaRange)"
)
_FIXED = re.compile(r"\$(?=[A-Z]{1,3}(?![A-Za-z])|\d)")
# Of headers and footers: where a part of them begins, and how it looks.
_HEADER = re.compile(r"(?:odd|even|first)(?:Header|Footer)")
_HEADER_CODE = re.compile(r'&(?:"[^"]*"|K[0-9A-Fa-f]{6}|\d{1,3}|.)')
_SHEET_REFERENCE = re.compile(r"'((?:[^']|'')+)'!|(?<![\w.'\]\u0080-\uffff])([\w.:\u0080-\uffff]+)!")

_LONG_NUMBER = re.compile(r"\d(?:\.\d+)?[Ee]\+?0?[12]?\d")


class People:
    """Those who are named where programs note who did something."""

    def __init__(self):
        self._types = {}

    def add(self, name, type):
        if is_somebody(name):
            self._types.setdefault(name, type)

    @property
    def fragments(self):
        location = {"part": "metadata", "index": 1}
        return [Fragment(name, location, "metadata", type=type) for name, type in self._types.items()]


def written_out(number):
    """A long number as its cell shows it, which is stored as "3.1011519670408E+17"."""
    return f"{Decimal(number):f}" if _LONG_NUMBER.fullmatch(number) else number


class Part(Markup):
    """`people` gets those who are named in it. Without it, their names are texts like all others."""

    telling_tag = re.compile(rf"{TELLING.pattern}|\b(?:{'|'.join(_TEXTS)})=")

    def __init__(self, source, location, kind="body", people=None):
        self._people = people
        self._named = []
        self._shows_amounts = False
        super().__init__(source, location, kind)

    def add(self, nodes, location=None, kind=None):
        fragment = super().add(nodes, location, kind)
        if FORMULAS.fullmatch(nodes[0].of or ""):
            # Fixed references look like amounts.
            fragment.text = _FIXED.sub(" ", fragment.text)
        elif _HEADER.fullmatch(nodes[0].of or ""):
            fragment.text = _HEADER_CODE.sub(lambda match: "\n" * len(match[0]), fragment.text)
        return fragment

    def is_text(self, element, name, value, tag):
        if element in _STYLES and value.isascii():
            return False
        if TELLING.search(value):
            return True
        elements = _TEXTS.get(name, ())
        return elements is None or (element in elements and (name != "Target" or 'TargetMode="External"' in tag))

    def takes_text(self, stack, node):
        if self._kind == "metadata" and node.of == "Application":
            node.text = name_program(node.text)
        if node.of == "formatCode":
            self._shows_amounts = SHOWS_CURRENCY.search(node.text) is not None
        if node.of == "v" and any(element.name == "numCache" for element in stack):
            # Charts take only numbers, or this.
            node.escape = lambda _: "#N/A"
            node.text = written_out(node.text)
            self.add([node]).type = "amount" if self._shows_amounts else None
            return True
        return self._takes_name(node, node.of)

    def takes_attribute(self, node):
        element, _, name = node.of.partition("@")
        if name == "location":
            node.text = urllib.parse.unquote(node.text, errors="replace")
        if (name == "initials" or element == "absPath") and self._people is not None:
            # The folder in which a workbook was saved last.
            if home := _HOME.search(node.text):
                self._people.add(home[1], "person")
            self.patch(node.start, node.end, "")
            return True
        return self._takes_name(node, "author" if name in ("author", "userName") else node.of)

    def _takes_name(self, node, field):
        type = _PEOPLE.get(field) if self._people is not None else None
        if type:
            self._people.add(node.text, type)
            self._named.append(node)
        return type is not None

    def rename_people(self, names):
        for node in self._named:
            self.patch(node.start, node.end, node.escape(names.get(node.text, node.text)))


def follow_renamed_sheets(text, names):
    """`names` are the new ones by the old."""

    def rename(match):
        old = (match[1] or match[2]).replace("''", "'").split(":")
        if not any(name in names for name in old):
            return match[0]
        return "'" + ":".join(names.get(name, name) for name in old).replace("'", "''") + "'!"

    return _SHEET_REFERENCE.sub(rename, text)
