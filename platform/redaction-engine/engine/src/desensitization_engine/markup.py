"""XML and HTML, changed in place: what isn't replaced stays as it was written, byte for byte."""

import html
import re

from .documents import Fragment
from .errors import EngineError
from .lines import MAY_END

_TOKEN = re.compile(
    # One that is never closed goes on to the end, so that it is read once.
    r"<!--.*?(?:-->|\Z)|<!\[CDATA\[.*?(?:\]\]>|\Z)|<\?.*?(?:\?>|\Z)|<[!/A-Za-z_](?:[^<>\"']|\"[^\"]*+\"|'[^']*+')*+>",
    re.DOTALL,
)
_NAME = re.compile(r"</?([^\s/>]+)")
_ATTRIBUTE = re.compile(r"([^\s=/>\"']+)\s*=\s*(?:\"([^\"]*)\"|'([^']*)'|([^\s\"'>]+))")
# An attribute that may say something about anybody, whatever it is for.
TELLING = re.compile(r"[^\x00-\x7f]|@|%[0-9A-Fa-f]{2}|&#|\d{11}|\d[- ]\d{3}|[A-Za-z]{2} [A-Z][a-z]")
_NEVER_TELLING = frozenset(
    "typeface eastAsia ascii hAnsi cs font font-family font-name font-name-asian font-name-complex font-family-asian "
    "font-family-complex script xmlns d style class".split()
)
# What programs go by, in web pages and data; all other attributes are texts.
_FOR_PROGRAMS = frozenset(
    "id idref for type rel role lang dir target method enctype charset http-equiv media width height align valign "
    "border color bgcolor face size colspan rowspan tabindex itemprop itemtype itemscope property space schemaLocation "
    "noNamespaceSchemaLocation version encoding viewBox points transform fill stroke offset x y r cx cy rx ry x1 x2 y1 y2".split()
)
_VOID = frozenset("area base br col embed hr img input link meta source track wbr".split())
_HTML_BLOCKS = frozenset(
    "html head body title script style p div li ul ol dl dt dd td th tr table section article header footer "
    "nav aside main h1 h2 h3 h4 h5 h6 pre blockquote textarea button option select form figure figcaption label "
    "address caption center details dialog fieldset hgroup legend menu optgroup summary".split()
)
# Everywhere else, a browser shows any run of these as one space.
_PREFORMATTED = frozenset("pre textarea".split())
_SPACES = re.compile(r"[ \t\r\n\f]+")
# Their content is no markup.
_PROGRAM = re.compile(r"<(script|style)\b", re.IGNORECASE)
# Paragraphs, shared strings, text written in a cell, and comments of a sheet; headings of OpenDocument, texts of Visio.
_OFFICE_GROUPS = frozenset("p si is text h Text".split())
# OpenDocument has a paragraph's text in these.
_RUNS = frozenset("p h span a".split())
_TABLES = frozenset("tbl table".split())
_CELLS = frozenset("tc td th".split())
_HTML_BREAKS = frozenset("br hr".split())
_RAISED = frozenset("sup sub".split())
_RAISES = re.compile(
    r'<(?:\w+:)?(?:vertAlign\b(?!.*"baseline")|position\b|(?:footnote|endnote)Reference\b|rPr\b.*\sbaseline="-?[1-9])', re.DOTALL
)
_OFFICE_BREAKS = {"tab": "\t", "br": "\n", "cr": "\n", "noBreakHyphen": "-"}


def escape(text):
    # XML knows no control characters.
    return html.escape(re.sub(r"[\x00-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]", "", text))


def _quote(text):
    return f'"{escape(text)}"'


def _escape_comment(text):
    return text.replace("--", "- -").replace("?>", "? >")


def _escape_program(text):
    return text.replace("</", "<\\/")


class _Table:
    """Counts the rows and columns of a table while it is read."""

    def __init__(self):
        self._row = self._column = 0
        self._next = 0

    def opened(self, name, tag):
        if name == "tr":
            self._row, self._next = self._row + 1, 0
        elif name in _CELLS:
            span = re.search(r'\bcolspan\s*=\s*["\']?(\d{1,3})', tag, re.IGNORECASE)
            self._column, self._next = self._next, self._next + int(span[1] if span else 1)
        elif name == "gridSpan":
            self._next = self._column + int(attribute(tag, r"\w+:val") or 1)

    @property
    def cell(self):
        return (self, self._column, self._row)


def _part(group):
    """Has what follows begin another word."""
    for nodes in group.values() if group else ():
        if not nodes[-1].text[-1:].isspace():
            nodes.append(_APART)


class Node:
    __slots__ = ("start", "end", "text", "escape", "of")

    def __init__(self, start, end, text, escape=escape, of=None):
        # Without a place in the source for what an element stands for, such as a tab.
        self.start = start
        self.end = end
        self.text = text
        self.escape = escape
        # The element, or with an "@" the element's attribute, that holds the text.
        self.of = of


_APART = Node(None, None, " ")


class Element:
    __slots__ = ("name", "tag", "start", "end", "group", "cells", "is_raised")

    def __init__(self, name, tag, start, end, group, cells, is_raised=False):
        self.name = name
        self.tag = tag
        self.start = start
        self.end = end
        self.group = group
        self.cells = cells
        # Or lowered. A note's number is no part of the word that it follows.
        self.is_raised = is_raised


def attribute(tag, name):
    match = re.search(rf'\s{name}\s*=\s*"([^"]*)"', tag)
    return html.unescape(match[1]) if match else None


class Markup:
    def __init__(self, source, location, kind="body", is_html=False):
        if "<!ENTITY" in source:
            raise EngineError("XML_UNSUPPORTED")
        self.source = source
        self.fragments = []
        self._location = location
        self._kind = kind
        self._groups = _HTML_BLOCKS if is_html else _OFFICE_GROUPS
        self._patches = []
        self._is_html = is_html
        self._tables = []
        self._parse(is_html)

    # Tags without a match have no attribute to look at.
    telling_tag = re.compile("=")

    def add(self, nodes, location=None, kind=None):
        text = "".join(node.text for node in nodes)
        fragment = Fragment(text, location or self._location, kind or self._kind, nodes)
        if text.strip():
            self.fragments.append(fragment)
        return fragment

    def patch(self, start, end, text):
        self._patches.append((start, end, text))

    def opened(self, element):
        """Formats with elements of their own look at each."""

    def is_text(self, element, name, value, tag):
        """Whether an attribute may be a text for people, and not only a word that programs go by."""
        if element == "font-face":
            return False
        if TELLING.search(value):
            return True
        is_for_programs = name in _FOR_PROGRAMS or (self._is_html and name == "name")
        return not is_for_programs and not value.startswith(("#", "data:"))

    def takes_text(self, stack, node):
        """Whether a text needs no further attention."""
        return False

    def takes_attribute(self, node):
        """The same for an attribute's."""
        return False

    def _parse(self, is_html):
        source, stack, position = self.source, [], 0

        def take_text(start, end, raw=False):
            if start == end:
                return
            text = source[start:end]
            of = stack[-1].name if stack else None
            node = Node(start, end, text if raw or "&" not in text else html.unescape(text), of=of)
            if raw:
                node.text = text[9:].removesuffix("]]>")
            if not node.text.strip() and not (stack and stack[-1].group is not None):
                return
            if self.takes_text(stack, node):
                return
            group = stack[-1].group if stack else None
            if group is None:
                self.add([node])
                return
            # Deleted text and field codes stand between the words that they interrupt.
            if not is_html:
                group.setdefault("" if of in _RUNS else of, []).append(node)
                return
            nodes = group.setdefault("", [])
            if not any(element.name in _PREFORMATTED for element in stack):
                node.text = _SPACES.sub(" ", node.text)
                if nodes and nodes[-1].text[-1:].isspace() and nodes[-1] is not _APART:
                    node.text = node.text.removeprefix(" ")
            if nodes and not nodes[-1].text[-1:].isspace() and not node.text[:1].isspace():
                # Styles may set elements apart that form one word without them.
                nodes.append(Node(None, None, MAY_END))
            nodes.append(node)

        while match := _TOKEN.search(source, position):
            start, end = match.span()
            take_text(position, start)
            position = end
            token = match[0]
            if token.startswith("<!--"):
                last = end - 3 if token.endswith("-->") else end
                self.add([Node(start + 4, last, source[start + 4 : last], _escape_comment)], kind="comment")
            elif token.startswith("<![CDATA["):
                take_text(start, end, raw=True)
            elif token.startswith("<?"):
                if not token.startswith("<?xml "):
                    last = end - 2 if token.endswith("?>") else end
                    self.add([Node(start + 2, last, source[start + 2 : last], _escape_comment)], kind="metadata")
            elif token.startswith("<!"):
                continue
            else:
                self._take_tag(token, start, end, stack, is_html)
                if is_html and (program := _PROGRAM.match(token)):
                    closing = re.compile(f"</{program[1]}", re.IGNORECASE).search(source, end)
                    position = closing.start() if closing else len(source)
                    self.add([Node(end, position, source[end:position], _escape_program)])
        take_text(position, len(source))
        while stack:
            self._close(stack)

    def _take_tag(self, token, start, end, stack, is_html):
        full_name = _NAME.match(token)[1]
        name = full_name.lower() if is_html else full_name.rpartition(":")[2]
        if token[1] == "/":
            if any(element.name == name for element in stack):
                while self._close(stack) != name:
                    pass
            return
        self._take_attributes(token, start, name)
        if is_html and (name in _CELLS or name == "tr"):
            self._end_cell(stack, name)
        group = stack[-1].group if stack else None
        if name in _OFFICE_BREAKS and not is_html and group is not None:
            group.setdefault("t", []).append(Node(None, None, _OFFICE_BREAKS[name]))
        elif name in _HTML_BREAKS and is_html and group is not None:
            group.setdefault("", []).append(Node(None, None, "\n"))
        is_raised = is_html and name in _RAISED
        # In Office, a run says it of itself.
        run = None if is_html or not _RAISES.match(token) else next((each for each in stack[-2:] if each.name == "r"), None)
        if is_raised or run:
            _part(group)
        if run:
            run.is_raised = True
        is_closed = token.endswith("/>") or (is_html and name in _VOID)
        if self._tables:
            self._tables[-1].opened(name, token)
        cells = [self._tables[-1].cell] if self._tables else ()
        element = Element(name, token, start, end, {} if name in self._groups else group, cells, is_raised)
        self.opened(element)
        if not is_closed:
            stack.append(element)
            if name in _TABLES:
                self._tables.append(_Table())

    def _end_cell(self, stack, name):
        """In web pages, the next cell or row ends one that has no tag for it."""
        table = max((index for index, element in enumerate(stack) if element.name in _TABLES), default=len(stack))
        ended = [index for index in range(table, len(stack)) if stack[index].name == name or stack[index].name in _CELLS]
        while ended and len(stack) > ended[0]:
            self._close(stack)

    def _close(self, stack):
        element = stack.pop()
        if element.is_raised:
            _part(element.group)
        if element.name in _TABLES:
            self._tables.pop()
        if element.name in self._groups:
            for nodes in element.group.values():
                fragment = self.add(nodes)
                fragment.cells = fragment.cells or element.cells
        return element.name

    def attributes(self, token, element):
        """Gives the names and places of the texts in a tag."""
        if not self.telling_tag.search(token):
            return
        for match in _ATTRIBUTE.finditer(token):
            value, name = match[match.lastindex], match[1].rpartition(":")[2]
            if self._is_html:
                name = name.lower()
            if not value or name in _NEVER_TELLING or match[1].startswith("xmlns"):
                continue
            if self.is_text(element, name, value, token):
                yield name, *match.span(match.lastindex), match.lastindex == 4

    def places(self):
        """Where a search meets text: between tags, and in those of their attributes that are texts."""
        position = 0
        for match in _TOKEN.finditer(self.source):
            if match.start() > position:
                yield position, match.start()
            position = match.end()
            if match[0][1] not in "/!?":
                name = _NAME.match(match[0])[1].rpartition(":")[2]
                yield from ((match.start() + start, match.start() + end) for _, start, end, _ in self.attributes(match[0], name))
        yield position, len(self.source)

    def _take_attributes(self, token, start, element):
        for name, begin, end, is_bare in self.attributes(token, element):
            text = html.unescape(token[begin:end])
            node = Node(start + begin, start + end, text, _quote if is_bare else escape, f"{element}@{name}")
            if not self.takes_attribute(node):
                self.add([node])

    def write(self, edits):
        """`edits` are lists by the fragments' indexes."""
        patches = list(self._patches)
        for index, changes in edits.items():
            patches += patches_of(self.fragments[index].source, changes)
        parts, position = [], 0
        for start, end, text in sorted(patches, key=lambda patch: patch[:2]):
            if start < position:
                continue
            parts += (self.source[position:start], text)
            position = end
        parts.append(self.source[position:])
        return "".join(parts)


def patches_of(nodes, edits):
    """A replacement stands where the text that it replaces began; the rest of that is taken out."""
    offset = 0
    remaining = list(edits)
    for node in nodes:
        end = offset + len(node.text)
        parts, position, is_changed = [], offset, False
        for edit in remaining:
            if edit.start >= end:
                break
            if edit.end <= offset:
                continue
            is_changed = True
            parts.append(node.text[position - offset : max(edit.start, offset) - offset])
            if edit.start >= offset:
                parts.append(edit.text)
            position = min(edit.end, end)
        if is_changed and node.start is not None:
            parts.append(node.text[position - offset :])
            yield node.start, node.end, node.escape("".join(parts))
        offset = end


class MarkupDocument:
    """A file of its own, as a web page or a data file."""

    def __init__(self, text, is_html):
        location = {"part": "document", "index": 1}
        self._markup = Markup(text, location, is_html=is_html)
        self.fragments = self._markup.fragments

    def write(self, edits):
        return self._markup.write(edits).encode("utf-8", "replace")
