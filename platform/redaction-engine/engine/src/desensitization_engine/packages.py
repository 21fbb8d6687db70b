"""What is embedded in other than Office's own packages: drawings, OpenDocument files, archives, objects of older programs."""

import io
import re
import struct

from .archive import suffix_of, write_archive
from .documents import Fragment, Unchangeable
from .encoding import encoding_of
from .errors import EngineError

_CELLS = re.compile(r"xl/(?:sharedStrings|worksheets/.*)\.bin")
# Kinds of records, and where their value begins.
_TEXTS = {6: 8, 8: 8, 17: 4, 19: 1}
_NUMBERS, _SHORT_NUMBERS = {5: 8, 9: 8, 16: 4}, {2: 8, 13: 4}
# Documents of older programs, by the streams that hold their text.
_OLD_DOCUMENTS = {"worddocument": ".doc", "workbook": ".xls", "book": ".xls", "powerpoint document": ".ppt"}
# A file in the wrapping that Windows gives it: what it is called, and where it came from.
_WRAPPED = re.compile(rb"....\x02\0([^\0]*)\0([^\0]*)\0....(....)", re.DOTALL)


class BinaryCells(Unchangeable):
    """The texts and numbers of a workbook in Excel's binary format (.xlsb)."""

    def __init__(self, content, location):
        try:
            texts = list(self._read(content))
        except (struct.error, IndexError):
            raise EngineError("FILE_INVALID") from None
        self.fragments = [Fragment(text, location) for text in texts if text.strip()]

    @staticmethod
    def _read(content):
        position = 0

        def read_number():
            nonlocal position
            number = shift = 0
            while True:
                byte = content[position]
                position += 1
                number |= (byte & 0x7F) << shift
                shift += 7
                if byte < 0x80:
                    return number

        while position < len(content):
            kind, size = read_number(), read_number()
            record = content[position : position + size]
            position += size
            if start := _TEXTS.get(kind):
                (length,) = struct.unpack_from("<I", record, start)
                yield record[start + 4 : start + 4 + 2 * length].decode("utf-16-le", "replace")
            elif start := _NUMBERS.get(kind):
                yield f"{struct.unpack_from('<d', record, start)[0]:.15g}"
            elif start := _SHORT_NUMBERS.get(kind):
                (number,) = struct.unpack_from("<i", record, start)
                is_whole, is_hundredfold = number & 2, number & 1
                value = number >> 2 if is_whole else struct.unpack("<d", struct.pack("<ii", 0, number & ~3))[0]
                yield f"{value / 100 if is_hundredfold else value:.15g}"


class Package:
    def __init__(self, parts, location, context):
        self._parts = parts
        self._members = []
        self.fragments = []
        for name, content in parts.items():
            is_cells = _CELLS.fullmatch(name)
            member = BinaryCells(content, location) if is_cells else context.open_part(content, suffix_of(name), location)
            if member:
                self._members.append((name, len(self.fragments), member))
                self.fragments += member.fragments

    def write(self, edits):
        for name, start, member in self._members:
            own = {index - start: edits[index] for index in range(start, start + len(member.fragments)) if index in edits}
            if own:
                self._parts[name] = member.write(own)
        return write_archive(self._parts)


class CompoundFile(Unchangeable):
    def __init__(self, content, location, context):
        try:
            import olefile
        except ImportError:
            raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED") from None
        try:
            with olefile.OleFileIO(io.BytesIO(content)) as file:
                streams = {path[-1].lower(): path for path in file.listdir()}
                name = next((name for name in ("\x01ole10native", "package", "contents") if name in streams), None)
                held = file.openstream(streams[name]).read() if name else b""
                kind = next((kind for name, kind in _OLD_DOCUMENTS.items() if name in streams), None)
        except (OSError, ValueError, IndexError):
            raise EngineError("FILE_INVALID") from None
        if kind and not held:
            held = context.convert(content, kind)
        if not held:
            raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED")
        self.fragments = []
        if wrapped := _WRAPPED.match(held):
            path, source = (part.decode(encoding_of(part), "replace") for part in (wrapped[1], wrapped[2]))
            self.fragments.append(Fragment("\n".join([path, *re.split(r"[\\/]", source)]), location, "hidden"))
            start = wrapped.end() + int.from_bytes(wrapped[3], "little")
            size = int.from_bytes(held[start : start + 4], "little")
            name, held = path, held[start + 4 : start + 4 + size]
        document = context.open_part(held, suffix_of(name or ""), location)
        self.fragments += document.fragments if document else []
