"""Windows' vector pictures (EMF and WMF), as office programs draw embedded objects with them: only their texts are read."""

import struct

from .documents import Fragment, Unchangeable
from .encoding import encoding_of

_TEXT_OUT, _SMALL_TEXT_OUT = 84, 108
_OLD_TEXT_OUT, _OLD_EXTENDED_TEXT_OUT = 0x0521, 0x0A32
_PLACEABLE = b"\xd7\xcd\xc6\x9a"
_IS_GLYPHS, _HAS_NO_RECTANGLE, _HAS_SMALL_CHARACTERS = 0x10, 0x100, 0x200


def _is_enhanced(content):
    return content[:4] == b"\1\0\0\0" and content[40:44] == b" EMF"


def is_metafile(content):
    return _is_enhanced(content) or content.startswith((_PLACEABLE, b"\1\0\x09\0\0\3"))


def _enhanced_texts(content):
    """Gives each text with its place and, if that is known, its width."""
    position = 0
    while position + 8 <= len(content):
        kind, size = struct.unpack_from("<II", content, position)
        record = content[position : position + size]
        position += max(size, 8)
        if kind == _TEXT_OUT:
            x, y, count, start, options = struct.unpack_from("<iiIII", record, 36)
            if not options & _IS_GLYPHS:
                (widths,) = struct.unpack_from("<I", record, 72)
                has_widths = 0 < widths <= len(record) - 4 * count
                width = sum(struct.unpack_from(f"<{count}i", record, widths)) if has_widths else None
                yield x, y, width, record[start : start + 2 * count].decode("utf-16-le", "replace")
        elif kind == _SMALL_TEXT_OUT:
            x, y, count, options = struct.unpack_from("<iiII", record, 8)
            start = 36 if options & _HAS_NO_RECTANGLE else 52
            if options & _HAS_SMALL_CHARACTERS:
                yield x, y, None, record[start : start + count].decode("latin-1")
            else:
                yield x, y, None, record[start : start + 2 * count].decode("utf-16-le", "replace")


def _old_texts(content):
    position = 40 if content.startswith(_PLACEABLE) else 18
    while position + 6 <= len(content):
        words, kind = struct.unpack_from("<IH", content, position)
        record = content[position : position + 2 * words]
        position += max(2 * words, 6)
        if kind == _OLD_TEXT_OUT:
            (count,) = struct.unpack_from("<H", record, 6)
            y, x = struct.unpack_from("<hh", record, 8 + count + count % 2)
            text, width = record[8 : 8 + count], None
        elif kind == _OLD_EXTENDED_TEXT_OUT:
            y, x, count, options = struct.unpack_from("<hhHH", record, 6)
            start = 22 if options & 6 else 14
            text, widths = record[start : start + count], start + count + count % 2
            width = sum(struct.unpack_from(f"<{count}h", record, widths)) if len(record) >= widths + 2 * count else None
        else:
            continue
        yield x, y, width, text.decode(encoding_of(text), "replace")


class Metafile(Unchangeable):
    def __init__(self, content, location, context):
        # Pixels and outlines may show more.
        context.leave_unread()
        parts, end = [], None
        try:
            for x, y, width, text in _enhanced_texts(content) if _is_enhanced(content) else _old_texts(content):
                # Programs write a text piece by piece, as its letters' distances change.
                if end is None or end[1] != y or abs(x - end[0]) > width_of_letter:
                    parts.append("\n")
                parts.append(text)
                end = None if width is None else (x + width, y)
                width_of_letter = (width or 0) / max(len(text), 1) / 2
        except struct.error:
            pass
        self.fragments = [Fragment("".join(parts), location)] if parts else []
