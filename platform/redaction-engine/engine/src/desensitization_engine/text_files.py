"""Plain text and JSON."""

import codecs
import json
import re

from .documents import Fragment, apply_edits
from .errors import EngineError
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


_TOKEN = re.compile(r'"(?:[^"\\]|\\.)*+"|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?')


class JsonDocument:
    """Looks into strings behind their escapes; a number becomes a string when it is replaced."""

    def __init__(self, text, suffix):
        self._source = text
        try:
            if suffix == ".json":
                json.loads(self._source)
        except (ValueError, RecursionError):
            raise EngineError("STRUCTURED_TEXT_INVALID") from None
        self._spans = []
        self.fragments = []
        for match in _TOKEN.finditer(self._source):
            token = match[0]
            try:
                text = json.loads(token) if token[0] == '"' else token
            except ValueError:
                text = token
            if len(text) > 1:
                self._spans.append(match.span())
                self.fragments.append(Fragment(text, _LOCATION))

    def write(self, edits):
        parts, position = [], 0
        for index in sorted(edits):
            start, end = self._spans[index]
            text = apply_edits(self.fragments[index].text, edits[index])
            parts += (self._source[position:start], json.dumps(text, ensure_ascii=False))
            position = end
        parts.append(self._source[position:])
        return "".join(parts).encode("utf-8", "replace")
