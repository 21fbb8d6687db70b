"""Plain text and JSON."""

import codecs
import json
import re

from .documents import Fragment, apply_edits
from .lines import CELL_END

_LOCATION = {"part": "document", "index": 1}


class TextDocument:
    def __init__(self, text, suffix, encoding="utf-8"):
        self._is_table = suffix in (".csv", ".tsv")
        # Without it, spreadsheet programs would take a table for one in the computer's own encoding.
        self._mark = codecs.BOM_UTF8 if self._is_table and encoding != "utf-8" else b""
        self._source = text
        self.fragments = [Fragment(_with_cells(text) if self._is_table else text, _LOCATION)]

    def write(self, edits):
        if self._is_table:
            for edit in edits.get(0, ()):
                # A replacement must not begin another column or row.
                edit.text = re.sub(r'[",;\t\r\n]', " ", edit.text)
        return self._mark + apply_edits(self._source, edits.get(0, ())).encode("utf-8", "replace")


def _with_cells(table):
    """Of the same length, with the ends of cells marked."""
    separator = max(",;", key=table.partition("\n")[0].count)
    return re.sub(rf'"(?:[^"]|"")*+"|{separator}', lambda match: CELL_END if match[0] == separator else match[0], table)


_TOKEN = re.compile(
    r'(?P<string>"(?:[^"\\\n]|\\.)*+")'
    # Nothing else may stand between them, in the stricter form without the keys.
    r"|(?P<number>(?<![^\s\[,:])-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?(?=\s*(?:[\]},\n]|//|/\*|\Z)))"
    r"|(?:true|false|null)(?![\w-])|[A-Za-z_$][A-Za-z0-9_$]*(?=\s*:)"
    r"|(?P<other>/\*.*?(?:\*/|\Z)|//[^\n]*|[^\s\[\]{},:\"][^\n\"]*)",
    re.DOTALL,
)


class JsonDocument:
    """
    Looks into strings behind their escapes; a number becomes a string when it is replaced. Whatever else people write
    into such files, such as comments, is a text like any other.
    """

    def __init__(self, text):
        self._source = text
        self._tokens = []
        self.fragments = []
        for match in _TOKEN.finditer(text):
            kind, token = match.lastgroup, match[0]
            if kind and len(token) > 1:
                content = _read_string(token) if kind == "string" else token
                if len(content) > 1:
                    self._tokens.append((*match.span(), kind))
                    self.fragments.append(Fragment(content, _LOCATION))

    def write(self, edits):
        parts, position = [], 0
        for index in sorted(edits):
            start, end, kind = self._tokens[index]
            text = apply_edits(self.fragments[index].text, edits[index])
            parts += (self._source[position:start], text if kind == "other" else json.dumps(text, ensure_ascii=False))
            position = end
        parts.append(self._source[position:])
        return "".join(parts).encode("utf-8", "replace")


def _read_string(token):
    try:
        return json.loads(token)
    except ValueError:
        return token
