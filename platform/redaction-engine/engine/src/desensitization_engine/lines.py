"""
What a reader sees as one piece. Formats only say where lines and cells end: full lines go on in the next one, and
what stands alone in a cell has nothing to do with its neighbours.
"""

import bisect
import collections
import re

from .latin import CAPITALISED_WORD
from .patterns import HAN, LONG_SURNAMES, is_certain_id, to_half_width

# Between elements that a browser shows apart or as one word, depending on their styles.
MAY_END = "\x1f"
CELL_END = "\t"

_HAN = rf"\u2e80-\u2fdf{HAN}\uf900-\ufaff"
# Sentences and lists end at a line's end, and words and numbers go on behind it.
_SPACE = r"[ \u2000-\u200a\u3000]"
_IN_WORD = r"\w\u2e80-\u2fdf@+\-"
_LINE_END = re.compile(rf"(?:(?<=[{_IN_WORD}/])|(?<=\.)(?=\s+[a-z0-9])){_SPACE}?\r?\n( *)(?=[{_IN_WORD}.])")
_FIRST_WORD = re.compile(r"[!-~]+|.")
_AROUND_HAN = re.compile(rf"(?<=[{HAN}]) | (?=[{HAN}])")
_COLUMNS = re.compile(r"\S(?:  +|[ \u3000]*[\t|][ \u3000]*)\S")
_PART_OF_MAIL = re.compile(r"[\w.+-]@[A-Za-z0-9-]+\Z")
_LONGEST_PART_OF_MAIL = 64
_WORD = re.compile(r"[A-Z][a-z]{2}")
_GROUP, _NEXT_GROUP = re.compile(r"(?<!\d)\d{4}\Z"), re.compile(r"\d{1,4}(?!\d)")
# As logs and lists have.
_ENTRY = re.compile(r"[\[(]?\d+[-:./)]|[-*•] ")
_LONGEST_LINE = 250
# In columns as narrow as a name or a number, lines are entries, unless a number is cut off.
_NARROW, _SHORTEST_PART = 24, 7
# Usual names and words of two characters, which are set as wide as those of three or four, and others set alike.
_SPACED = re.compile(
    rf"(?<![{_HAN}])[{_HAN}](?P<gap>[^\S\t\n\r\x1f]{{1,4}})[{_HAN}](?:(?P=gap)[{_HAN}])*(?![{_HAN}])(?!(?P=gap)[{_HAN}](?![{_HAN}]))"
)
# A name alone, in a column that is narrower. Two usual names of two characters are two entries.
_NEXT_LINE = re.compile(rf"{_SPACE}?\r?\n *")
_WRAPPED_NAME = re.compile(
    rf"\s*(?:[{HAN}]{{1,3}}(?:@[{HAN}]){{1,3}}|(?:{'|'.join(sorted(LONG_SURNAMES))})@[{HAN}]{{1,2}}"
    rf"|(?=[^·•]+[·•])[{HAN}·•]+(?:@[{HAN}·•]+){{1,4}}|{CAPITALISED_WORD}(?:@{CAPITALISED_WORD}){{1,2}})\s*".replace("@", _NEXT_LINE.pattern)
)
# Lines of the same length may be entries as well.
_WRAPPED_ID = re.compile(rf"\s*\d{{6,}}(?:{_NEXT_LINE.pattern}\d{{5,}}[\dXx])+\s*")
_LONGEST_CELL = 60
_GROUPS_ONLY = re.compile(r"(?=[\d\n]* )[\d\s]{12,}")
_CHARACTER_ELEMENTS = re.compile(r"(?<!\d)\d(?:\x1f[\d/])+(?![\d/])")
_CHARACTER_CELLS = re.compile(r"(?<![^\t\n])[^\s\x1f]\t[^\s\x1f](?:\t[^\s\x1f])*(?![^\t\n])")
# So many rows of numbers have nearly all digits, while those of answers from 1 to 5, say, have few.
_FEWEST_ANSWERS, _FEWEST_DIGITS = 5, 8


_FEWEST_SEPARATORS = 2
# Enough to tell a table, however long the text is.
_BEGINNING = 20_000
_QUOTED = re.compile(r'"[^"\n]*"')


def are_numbers(rows):
    """
    Tells of rows of cells with one character, which come with their tables, whether each may say something as a whole.
    Every tenth row of answers would pass for a phone or a card.
    """
    keys = [(table, len(text)) if text.isdigit() else None for table, text in rows]
    alike = {}
    for key, (_, text) in zip(keys, rows):
        alike.setdefault(key, set()).add(text)
    answers = {key for key, texts in alike.items() if len(texts) >= _FEWEST_ANSWERS and len(set().union(*texts)) < _FEWEST_DIGITS}
    return [key is None or key not in answers for key in keys]


def width_of(text):
    """Chinese characters are as wide as two others."""
    return (len(text) + len(text.encode("utf-8", "replace"))) // 2


def _goes_on(text, end_of_line):
    """Whether a line ends there only for want of room."""
    start, end = end_of_line.span()
    if _PART_OF_MAIL.search(text, max(0, start - _LONGEST_PART_OF_MAIL), start):
        return True
    first = text.rfind("\n", max(0, start - _LONGEST_LINE), start) + 1
    last = text.find("\n", end, end + _LONGEST_LINE)
    last = len(text) if last < 0 else last
    if (first == 0 and start > _LONGEST_LINE) or last - end > _LONGEST_LINE:
        return False
    line, following = text[first:start], text[end:last]
    if _ENTRY.match(following) and _ENTRY.match(line):
        return False
    has_digits = line[-1].isdigit() and following[0].isdigit()
    # The space between a number's groups may begin the next line.
    indent = len(line) - len(line.lstrip(" "))
    indents = (indent, indent + 1) if has_digits else (indent,)
    if _COLUMNS.search(line) or _COLUMNS.search(following) or len(end_of_line[1]) not in indents:
        return False
    width, next_width = width_of(line), width_of(following)
    if width < _NARROW:
        is_cut = has_digits or (line[-1].isdigit() and following.strip() in ("X", "x"))
        return is_cut and _SHORTEST_PART <= width > next_width
    before = text[text.rfind("\n", max(0, first - _LONGEST_LINE), max(0, first - 1)) + 1 : max(0, first - 1)]
    widest = max(next_width, width_of(before) if len(before) < _LONGEST_LINE else 0)
    # Letters and digits are of different widths.
    slack = width // (4 if has_digits else 12)
    return width + width_of(_FIRST_WORD.match(following)[0]) + slack >= widest


def are_full(text):
    """Whether each of these lines seems to end for want of room. What has no form of its own may be many entries."""
    lines = [_AROUND_HAN.sub("", line.strip()) for line in text.split("\n") if line.strip()]
    widths = [*map(width_of, lines)]
    return all(
        width + width_of(_FIRST_WORD.match(following)[0]) + width // 6 >= max(widths) for width, following in zip(widths, lines[1:])
    )


def _is_wrapped(text):
    """Whether it is one name or number in several lines, as a narrow cell has it."""
    if len(text) > _LONGEST_CELL:
        return False
    text = to_half_width(text)
    is_id = _WRAPPED_ID.fullmatch(text) is not None and is_certain_id(re.sub(r"\s", "", text))
    return is_id or _WRAPPED_NAME.fullmatch(text) is not None


def _between(text, start, end):
    """What stands in place of a line's end."""
    before, after = text[start - 1 : start], text[end : end + 1]
    if before.isascii() and after.isascii():
        if before.isalpha() and after.isalpha():
            return "" if _PART_OF_MAIL.search(text, max(0, start - _LONGEST_PART_OF_MAIL), start) else " "
        if before.isdigit() and _WORD.match(text, end):
            return " "
        # In groups of four, as cards are written, whose last one may be shorter.
        if _GROUP.search(text, max(0, start - 5), start) and _NEXT_GROUP.match(text, end):
            return " "
    return ""


def _is_table(text):
    """Whether nearly all lines have the same number of separators and the others none, as in a table that is saved as text."""
    beginning = text[:_BEGINNING]
    if len(text) > _BEGINNING:
        beginning = beginning[: beginning.rfind("\n") + 1]
    lines = [_QUOTED.sub("", line) for line in beginning.splitlines() if line.strip()]
    for separator in ",;|":
        counts = collections.Counter(line.count(separator) for line in lines)
        titles = counts.pop(0, 0)
        if len(counts) == 1 and min(counts) >= _FEWEST_SEPARATORS and titles <= len(lines) // 3:
            return True
    return False


class Joined:
    """A text as it is read, which knows where each part of it stands in the original."""

    def __init__(self, text, boxes=(), ends=None):
        """
        `boxes` are the parts in which each character has a box of its own, as in forms. `ends` are all ends of lines, with
        what stands in their place, where these aren't to be guessed.
        """
        self.original = text
        self._boxes = [*boxes]
        cuts = [*(ends or ())]
        if ends is None and "\n" in text:
            ends = _NEXT_LINE.finditer(text.rstrip()) if _is_wrapped(text) else (match for match in _LINE_END.finditer("" if _is_table(text) else text) if _goes_on(text, match))
            cuts += [(*match.span(), _between(text, *match.span())) for match in ends]
        if MAY_END in text:
            cuts += [(match.start(), match.end(), "") for match in re.finditer(MAY_END, text)]
            self._boxes += [row.span() for row in _CHARACTER_ELEMENTS.finditer(text)]
        if CELL_END in text:
            cells = [*_CHARACTER_CELLS.finditer(text)]
            for row, is_number in zip(cells, are_numbers([(None, row[0].replace(CELL_END, "")) for row in cells])):
                if is_number:
                    cuts += [(at, at + 1, "") for at in range(row.start() + 1, row.end(), 2)]
                    self._boxes.append(row.span())
        # Where single characters stand in a row.
        rows = [] if text.isascii() else [match.span() for match in _SPACED.finditer(text)]
        for start, end in rows:
            cuts += [(start + gap.start(), start + gap.end(), "") for gap in re.finditer(r"\s+", text[start:end])]
        self.is_changed = bool(cuts)
        if not cuts:
            self.text, self.plain = text, to_half_width(text)
            return
        parts, position, length = [], 0, 0
        # By where each part begins here: how much further on it stands in the original.
        self._starts, self._shifts = [0], [0]
        for start, end, instead in sorted(cuts):
            if start < position:
                continue
            parts += (text[position:start], instead)
            length += start - position + len(instead)
            position = end
            self._starts.append(length)
            self._shifts.append(end - length)
        parts.append(text[position:])
        self.text = "".join(parts)
        self.plain = to_half_width(self.text)
        self._rows = rows

    @property
    def apart(self):
        """With each line and cell in a line of its own. As long as the original."""
        return self.original.replace(CELL_END, "\n").replace(MAY_END, "\n")

    def rows_of_boxes(self):
        """Gives what stands in rows of boxes, and the place of each of its characters."""
        for start, end in self._boxes:
            places = [at for at in range(start, end) if not self.original[at].isspace()]
            yield to_half_width("".join(self.original[at] for at in places)), places

    def _place(self, position):
        index = bisect.bisect_right(self._starts, position) - 1
        return position + self._shifts[index]

    def place(self, start, end):
        """Where that stands in the original."""
        return (self._place(start), self._place(end - 1) + 1) if self.is_changed else (start, end)

    def is_whole(self, start, end):
        """Whether a place in the original holds rows of single characters only as a whole, since others aren't words."""
        if not self.is_changed or not self._rows:
            return True
        index = max(0, bisect.bisect_right(self._rows, (start, start)) - 1)
        for first, last in self._rows[index:]:
            if first >= end:
                break
            if last > start and not (start <= first and last <= end):
                return False
        return True


def readings_in_one(text):
    """
    Gives a text as one whose lines all end for want of room, and whether that has put spaces into it: as sentences go on,
    as names and numbers do, and as a number whose groups are cut anywhere.
    """
    ends = [match.span() for match in _NEXT_LINE.finditer(text.rstrip())]
    usual = [(*place, _between(text, *place)) for place in ends]
    has_gaps = any(instead for *_, instead in usual)
    yield Joined(text, (), usual), has_gaps
    if has_gaps:
        yield Joined(text, (), [(*place, "") for place in ends]), False
    if _GROUPS_ONLY.fullmatch(text):
        yield Joined(text, (), [(*match.span(), "") for match in re.finditer(r"\s+", text.rstrip())]), False


_INSIDE = re.compile(rf"{_SPACE}?\r?\n *|\x1f|\t")


def in_one(value):
    """What was found, without the ends of lines and cells inside it, and names without their spaces."""
    if _INSIDE.search(value):
        value = _INSIDE.sub(lambda match: _between(value, *match.span()), value)
    return value if value.isascii() else _SPACED.sub(lambda match: re.sub(r"\s+", "", match[0]), value)


def lines_of(text, start, end):
    """The parts of a place that stand in lines and cells of their own."""
    position = start
    for match in _INSIDE.finditer(text, start, end):
        if match.start() > position:
            yield position, match.start()
        position = match.end()
    if position < end:
        yield position, end
