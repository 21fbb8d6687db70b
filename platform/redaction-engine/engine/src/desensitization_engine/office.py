"""Word, Excel and PowerPoint packages, down to the documents and pictures inside them."""

import io
import itertools
import posixpath
import re
import urllib.parse

from .archive import suffix_of, write_archive
from .documents import Edit, Fragment, apply_edits
from .errors import EngineError
from .markup import Markup, attribute
from .office_parts import FORMULAS, Part, People, follow_renamed_sheets
from .spreadsheet import PivotCache, SharedStrings, Sheet, settle_formulas

# By the letters with which the suffixes of their documents begin.
MAIN_PARTS = {".doc": "word/document.xml", ".xls": "xl/workbook.xml", ".ppt": "ppt/presentation.xml"}
_SHEET = re.compile(r"xl/worksheets/[^/]+\.xml")
_SHEET_NAME_FORBIDDEN = re.compile(r"[\[\]:*?/\\']")
_SYMBOL = re.compile(r"\W")
_WORD = re.compile(r"[^\s\"]+")
_HEADINGS = ("tableColumn@name", "cacheField@name")
_PROGRAMS = re.compile(r"vbaProject\.bin\Z|printerSettings")


def _decode_xml(content):
    encoding = "utf-16" if content.startswith((b"\xff\xfe", b"\xfe\xff")) else "utf-8-sig"
    try:
        return content.decode(encoding)
    except UnicodeDecodeError:
        raise EngineError("FILE_INVALID") from None


_STRINGS = (
    (re.compile(rb"(?:[\x20-\x7e]|[\xe3-\xe9][\x80-\xbf]{2}){4,}"), "utf-8"),
    (re.compile(rb"(?:[\x20-\x7e]\x00|[\x00-\xff][\x4e-\x9f]){3,}"), "utf-16-le"),
)


def _strings_of(content):
    """What a program could read as text in a part of unknown format."""
    for pattern, encoding in _STRINGS:
        for match in pattern.finditer(content):
            yield match[0].decode(encoding, "replace")


class _Program:
    """Macros or a printer's settings: kept only if nothing is found in them."""

    def __init__(self, name, content, location):
        if name.endswith("vbaProject.bin"):
            content = b"\n".join(_macro_streams(content))
        text = "\n".join(_strings_of(content))
        self.fragments = [Fragment(text, location, "hidden")] if text else []


def _macro_streams(content):
    try:
        import olefile
    except ImportError:
        raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED") from None
    with olefile.OleFileIO(io.BytesIO(content)) as file:
        for path in file.listdir():
            data = file.openstream(path).read()
            yield data
            # A module's source begins with this word, whose first letters the compression leaves readable.
            for match in re.finditer(rb"\x01..\x00Attribut", data, re.DOTALL):
                yield _decompress_macro(data, match.start())


def _decompress_macro(data, start):
    """The run-length format of Office's macros."""
    output, position = bytearray(), start + 1
    while position + 2 <= len(data):
        header = int.from_bytes(data[position : position + 2], "little")
        if header >> 12 & 7 != 3:
            break
        end = min(len(data), position + (header & 0xFFF) + 3)
        position += 2
        chunk = len(output)
        if not header & 0x8000:
            output += data[position:end]
            position = end
        while position < end:
            flags = data[position]
            position += 1
            for bit in range(8):
                if position >= end:
                    break
                if not flags >> bit & 1:
                    output.append(data[position])
                    position += 1
                    continue
                token = int.from_bytes(data[position : position + 2], "little")
                position += 2
                bits = max(4, (len(output) - chunk - 1).bit_length())
                distance = (token >> (16 - bits)) + 1
                if distance > len(output):
                    return bytes(output)
                for _ in range((token & (0xFFFF >> bits)) + 3):
                    output.append(output[-distance])
    return bytes(output)


class OfficeDocument:
    def __init__(self, parts, suffix, context):
        self._context = context
        self._parts = parts
        main = MAIN_PARTS[suffix[:4]]
        if main not in self._parts or "[Content_Types].xml" not in self._parts:
            raise EngineError("FILE_INVALID")
        shared = (_decode_xml(self._parts.get(f"xl/{name}.xml", b"")) for name in ("sharedStrings", "styles"))
        self._strings = SharedStrings(*shared)
        self._people = People() if context.cleans_authors else None
        self._sheet_parts = self._read_sheets() if main == "xl/workbook.xml" else {}
        # Sheets first: they tell where shared strings are shown.
        names = sorted(self._parts, key=lambda name: (_SHEET.fullmatch(name) is None, len(name), name))
        self._members = [(name, member) for name in names if (member := self._open(name))]
        self.fragments = []
        self._offsets = {}
        for name, member in self._members:
            self._offsets[name] = len(self.fragments)
            self.fragments += member.fragments
        self._locate_strings()
        self._first_person = len(self.fragments)
        self.fragments += self._people.fragments if self._people else ()

    def _read_sheets(self):
        """Names, numbers and visibility of sheets by their parts."""
        targets = {
            attribute(tag, "Id"): attribute(tag, "Target") or ""
            for tag in re.findall(r"<Relationship\b[^>]*>", _decode_xml(self._parts.get("xl/_rels/workbook.xml.rels", b"")))
        }
        sheets = {}
        workbook = _decode_xml(self._parts["xl/workbook.xml"])
        for index, tag in enumerate(re.findall(r"<(?:\w+:)?sheet\b[^>]*>", workbook), 1):
            target = targets.get(attribute(tag, r"\w+:id")) or ""
            part = posixpath.normpath(posixpath.join("/xl", target)).lstrip("/")
            sheets[part] = (index, attribute(tag, "name") or "", attribute(tag, "state") not in (None, "visible"))
        return sheets

    def _open(self, name):
        content, suffix = self._parts[name], suffix_of(name)
        location, kind = self._place(name)
        # The small picture of the first page goes with any change.
        if name.startswith(("[Content_Types].xml", "docProps/thumbnail")) or not content:
            return None
        if suffix in (".xml", ".rels", ".vml", ".svg"):
            source = _decode_xml(content)
            if name in self._sheet_parts:
                return Sheet(source, *self._sheet_parts[name], self._strings, self._people)
            if name.startswith("xl/pivotCache/pivotCache"):
                definition = self._parts.get(name.replace("Records", "Definition"))
                definition = _decode_xml(definition) if definition and "Records" in name else source
                return PivotCache(source, location, self._strings, self._people, definition)
            markup = Part(source, location, kind, self._people)
            if suffix == ".rels":
                _read_addresses(markup)
            return markup
        if _PROGRAMS.search(name):
            return _Program(name, content, location)
        return self._context.open_part(content, suffix, location)

    @staticmethod
    def _place(name):
        if name.startswith("docProps/"):
            return {"part": "metadata", "index": 1}, "metadata"
        number = re.search(r"(\d+)\.\w+$", name)
        index = max(1, min(int(number[1]), 1_000_000)) if number and len(number[1]) < 8 else 1
        kind = "comment" if re.search(r"comment|notesSlide", name, re.IGNORECASE) else "body"
        if name.startswith(("ppt/slides/", "ppt/notesSlides/")):
            return {"part": "slide", "index": index}, kind
        return {"part": "document", "index": 1}, kind

    def _locate_strings(self):
        """Shared strings stand in their own part; readers look for the cell."""
        self._string_cells = {}
        for name, member in self._members:
            if name != "xl/sharedStrings.xml":
                continue
            starts = [match.start() for match in re.finditer(r"<(?:\w+:)?si\b", member.source)]
            by_start, position = {}, -1
            for fragment in sorted(member.fragments, key=lambda each: _start_of(each)):
                while position + 1 < len(starts) and starts[position + 1] <= _start_of(fragment):
                    position += 1
                by_start[id(fragment)] = position
            for fragment in member.fragments:
                shown = self._strings.get(str(by_start[id(fragment)]))
                if shown:
                    fragment.location = {key: value for key, value in shown.items() if not key.startswith("_")}
                    fragment.cells = [(*column, row) for column, row in shown["_cells"].items()]
                    fragment.kind = "hidden" if shown["_hidden"] else fragment.kind
                    self._string_cells[id(fragment)] = fragment.location

    def _edits_of(self, edits):
        """The edits of each member, by its own indexes."""
        own = {name: {} for name, _ in self._members}
        ends = [(self._offsets[name] + len(member.fragments), name) for name, member in self._members]
        position = 0
        for index in sorted(index for index in edits if index < self._first_person):
            while index >= ends[position][0]:
                position += 1
            name = ends[position][1]
            own[name][index - self._offsets[name]] = edits[index]
        return own

    def write(self, edits):
        own, followed = self._edits_of(edits), {}
        if edits:
            followed = self._rename_sheets(own)
            self._tell_headings_apart(own)
            self._settle_workbook(own, edits)
            self._rename_people(edits)
        dropped = []
        for name, member in self._members:
            changes = own[name]
            if isinstance(member, _Program):
                if changes and "vbaProject" in name:
                    dropped += [part for part in self._parts if "vbaProject" in part or "vbaData" in part]
                    self._context.leave_unread()
                elif changes:
                    self._parts[name] = b""
            elif isinstance(member, Markup):
                if not isinstance(member, Sheet):
                    self._adapt(name, member, changes)
                text = member.write(changes | followed.get(name, {}))
                if text != member.source:
                    self._parts[name] = text.encode()
            elif not changes:
                continue
            else:
                self._parts[name] = self._context.write_part(member, changes)
        if edits:
            # A small picture of the first page, and signatures that no longer hold.
            dropped += [name for name in self._parts if name.startswith(("docProps/thumbnail", "_xmlsignatures/"))]
        for name in dropped:
            self._drop(name)
        return write_archive(self._parts)

    def _settle_workbook(self, own, edits):
        sheets = [(name, member) for name, member in self._members if isinstance(member, Sheet)]
        if not sheets:
            return
        parts = {id(member): name for name, member in sheets}
        names = {member.index: member.name for _, member in sheets}
        shown = [self._string_cells.get(id(self.fragments[index])) for index in edits]
        has_dropped = settle_formulas(
            [member for _, member in sheets],
            lambda sheet: own[parts[id(sheet)]],
            [(names.get(cell["index"]), cell.get("cell")) for cell in shown if cell],
            self._context.messages.get("formulaUnavailable") or "",
            self._context.report,
        )
        if has_dropped:
            self._drop("xl/calcChain.xml")

    def _rename_sheets(self, own):
        """Gives the edits by which formulas follow, by part, and takes theirs out of `own`."""
        workbook = dict(self._members).get("xl/workbook.xml")
        names, taken = {}, {name for _, name, _ in self._sheet_parts.values()}
        for index, edits in own["xl/workbook.xml"].items() if workbook else ():
            fragment = workbook.fragments[index]
            if fragment.source[0].of == "sheet@name":
                stem = _SHEET_NAME_FORBIDDEN.sub("", apply_edits(fragment.text, edits))[:20]
                if self._context.holds_finding(stem):
                    stem = ""
                free = (name for number in itertools.count(1) if (name := f"{stem}_{number}") not in taken)
                names[fragment.text] = next(free)
                taken.add(names[fragment.text])
                _replace_all(fragment, edits, names[fragment.text])
        followed = {}
        for part, member in self._members if names else ():
            for index, fragment in enumerate(member.fragments if isinstance(member, Markup) else ()):
                field = fragment.source[0].of or ""
                if not FORMULAS.fullmatch(field):
                    continue
                before = fragment.source[0].text
                text = names.get(before) if field.endswith("@sheet") else follow_renamed_sheets(before, names)
                # One that names another finding is settled like the others.
                if text and text != before and not self._context.holds_finding(text):
                    own[part].pop(index, None)
                    followed.setdefault(part, {})[index] = [Edit(0, len(fragment.text), text)]
        return followed

    def _tell_headings_apart(self, own):
        """A table's headings have to differ from each other, and to say what their cells do."""
        members = [(own[part], member.fragments) for part, member in self._members if isinstance(member, Markup)]
        headings = [
            (_heading(fragment.text), edits.get(index), fragment)
            for edits, fragments in members
            for index, fragment in enumerate(fragments)
            if fragment.source[0].of in _HEADINGS
        ]
        names, taken = {}, {text.lower() for text, edits, _ in headings if not edits}
        for text, edits, fragment in headings:
            if edits and text not in names:
                stem = _heading(apply_edits(fragment.text, edits))
                free = (name for number in itertools.count(1) if (name := f"{stem} {number}" if number > 1 else stem).lower() not in taken)
                names[text] = next(free)
                taken.add(names[text].lower())
        for edits, fragments in members if names else ():
            for index, changes in edits.items():
                fragment = fragments[index]
                is_heading = fragment.source[0].of in _HEADINGS
                name = names.get(_heading(fragment.text))
                # Sheets and others of the same name follow rules of their own.
                if name and (is_heading or fragment.source[0].of in ("t", "v")):
                    _replace_all(fragment, changes, name.replace("\n", "_x000a_") if is_heading else name)

    def _adapt(self, name, member, changes):
        """Some texts are read by the program too, which takes not every replacement."""
        for index, edits in changes.items():
            fragment = member.fragments[index]
            field = fragment.source[0].of or ""
            if name.endswith(".rels"):
                _replace_all(fragment, edits, "about:blank")
            elif field in ("definedName@name", "table@name", "table@displayName"):
                _replace_all(fragment, edits, f"_{_SYMBOL.sub('', apply_edits(fragment.text, edits))}_{index}")
            elif FORMULAS.fullmatch(field):
                _replace_all(fragment, edits, "#REF!")

    def _rename_people(self, edits):
        names = {
            fragment.text: apply_edits(fragment.text, edits[index])
            for index, fragment in enumerate(self.fragments[self._first_person :], self._first_person)
            if index in edits
        }
        for _, member in self._members:
            if isinstance(member, Part):
                member.rename_people(names)
        if names:
            self._context.report.warnings.add("metadata-cleaned")

    def _drop(self, name):
        if self._parts.pop(name, None) is None:
            return
        file_name = re.escape(posixpath.basename(name).encode())
        for other, content in self._parts.items():
            if other.endswith(".rels"):
                pattern = rb'<Relationship\b[^<>]*\bTarget="(?:[^"]*/)?' + file_name + rb'"[^<>]*?(?:/>|></Relationship>)'
                self._parts[other] = re.sub(pattern, b"", content)
        types = self._parts["[Content_Types].xml"]
        pattern = rb'<Override\b[^<>]*\bPartName="/' + re.escape(name.encode()) + rb'"[^<>]*?(?:/>|></Override>)'
        self._parts["[Content_Types].xml"] = re.sub(pattern, b"", types)

    def take_out(self, is_in):
        """
        Takes out what a search through the package would still meet, such as an address that holds a name in codes.
        Tells whether there was any.
        """
        has_any = False
        for _, member in self._members:
            # The whole is looked through faster.
            if not isinstance(member, Markup) or not is_in(_unquote(member.source)):
                continue
            for start, end in member.places():
                text = member.source[start:end]
                if is_in(_unquote(text)):
                    kept = _WORD.sub(lambda match: "" if is_in(_unquote(match[0])) else match[0], text)
                    member.patch(start, end, "" if is_in(_unquote(kept)) else kept)
                    has_any = True
        return has_any


def _heading(text):
    """As its cell shows it."""
    return re.sub("_x000a_", "\n", text, flags=re.IGNORECASE)


def _unquote(text):
    return urllib.parse.unquote(text, errors="replace")


def _read_addresses(markup):
    """Names stand percent-encoded in links. One with a finding is replaced whole."""
    for fragment in markup.fragments:
        for node in fragment.source:
            node.text = _unquote(node.text)
        fragment.text = "".join(node.text for node in fragment.source)


def _start_of(fragment):
    return next((node.start for node in fragment.source if node.start is not None), 0)


def _replace_all(fragment, edits, text):
    edits[0].start, edits[0].end, edits[0].text = 0, len(fragment.text), text
    del edits[1:]
