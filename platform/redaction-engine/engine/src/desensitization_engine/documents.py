"""What every format offers: pieces of text to look through, and a copy with some of it replaced."""

from .errors import EngineError

MAX_UNPACKED_BYTES = 100 * 1024 * 1024


class Fragment:
    """A piece of text that belongs together for its reader, however the file splits it."""

    __slots__ = ("text", "location", "kind", "source", "type", "cells", "boxes", "follows", "columns", "below", "measure")

    def __init__(self, text, location, kind="body", source=None, type=None, cells=(), boxes=()):
        self.text = text
        self.location = location
        # "comment", "hidden" and "metadata" are counted on their own.
        self.kind = kind
        self.source = source
        # What the field that it stands in says it is, such as "person" for an author.
        self.type = type
        # Where it stands in tables: the table, the column and the row.
        self.cells = cells
        # Where each of its characters has a box of its own, as in forms.
        self.boxes = boxes
        # Another one, if this may go on from there, as on a new page.
        self.follows = None
        # What may be one text whose lines end for want of room: lists of fragments with a place in each, line by line.
        self.columns = []
        # By where what stands beside other text begins: where the next line has something below it.
        self.below = {}
        # Tells how long a part of one of its lines is on the page, if that is known.
        self.measure = None


class Edit:
    __slots__ = ("start", "end", "text")

    def __init__(self, start, end, text):
        self.start = start
        self.end = end
        self.text = text


def apply_edits(text, edits):
    parts, position = [], 0
    for edit in edits:
        parts += (text[position : edit.start], edit.text)
        position = edit.end
    parts.append(text[position:])
    return "".join(parts)


class Unchangeable:
    """A document that can be read, but not written."""

    def write(self, _edits):
        raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED")


class Report:
    """What a copy's reader should know beside the replacements."""

    def __init__(self):
        self.warnings = set()
        self.skipped = 0
        self.issues = []
        self.adjustments = {}

    def adjust(self, name, count=1):
        if count:
            self.adjustments[name] = self.adjustments.get(name, 0) + count

    def add_issue(self, kind, location):
        if len(self.issues) < 20:
            self.issues.append({"kind": kind, **location})


class Budget:
    """Bounds what one file may unpack to, with everything that is packed inside it."""

    def __init__(self):
        self._left = MAX_UNPACKED_BYTES

    def take(self, size):
        if size > self._left:
            raise EngineError("DOCUMENT_TOO_LARGE")
        self._left -= size
