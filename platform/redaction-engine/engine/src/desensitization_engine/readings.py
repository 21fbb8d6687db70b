"""What was read in a picture, in the order in which a reader would go."""

import bisect
import re
from collections import Counter
from itertools import chain, pairwise, starmap

from .below import add_columns, join_pages, pieces_of
from .layout import in_reading_order, join_rows
from .lines import CELL_END
from .picture_lines import FEW_CHINESE, Line, is_below, is_same_place, is_wide, spread
from .ruled_tables import UNREAD, Cell, without_rules
from .views import apply, box_of_all, has_ink, ink_in, median, turn

_LOW_CONFIDENCE = 60
_DOUBTFUL_SHARE = 0.03
_CERTAIN = 80
_GUESSED = 40
_TELLING = re.compile(r"\d{6}|@|\d\.\d\d\b")
# What Tesseract takes a ¥ for.
_YEN = re.compile(r"(?<![^\s])[\u4e00-\u9fffY](?=\d[\d,]*\.\d\d(?![\d.]))")
_SMALLEST_LETTERS = 8
# What the last sign of an ID number is taken for, one before an amount, and a rule between the cells of a table.
_MISREAD = (
    (re.compile(r"(?<=(?<!\d)\d{17})[又双乂义×]"), "X"),
    (re.compile(r"[半羊Yf#:;!](?=\d{1,3}(?:,\d{3})*\.\d\d(?!\d))"), "¥"),
    (re.compile(r"(?<=\d{10})[^\w\s-](?=\d{10})"), "\t"),
)
# An amount is all that its cell holds.
_MISREAD_IN_CELL = re.compile(r"[^\d\s(-]{1,2}(?=\d{1,3}(?:,+\d{3})+(?:\.\d*)?\s*\Z)")
# In a narrow column, a number's last digits stand alone, and look like anything.
_CUT_NUMBER = re.compile(r"¥?\d[\d,.]{6,}\s*")
_LOOK_LIKE_DIGITS = {"了": "7", "?": "7", "T": "7", "O": "0", "o": "0", "口": "0", "。": "0", "S": "5", "B": "8", "Z": "2"}
# In heights of letters, between places across a picture and distances of lines that are meant to be the same.
_SLACK = 0.6, 0.3
# Half as wide as the first of these: how far pages may lie apart on a scanner.
_MOST_STEPS = 12
# How much is read on both sides of a place where nothing was, in its heights.
_AROUND = 10
_MISREAD_COMMA = re.compile(r"(?<=[\d,])[);:'’](?=\d{3}\.\d*\s*\Z)")
_HTML = "{http://www.w3.org/1999/xhtml}"


def _last_digits(text, most):
    """What goes on in a line of its own from a number, if all but `most` of its signs were read as digits."""
    is_misread = sum(not sign.isdigit() for sign in text.strip()) <= most
    return re.sub(r"[^\s\dXx]", lambda sign: _LOOK_LIKE_DIGITS.get(sign[0], "1"), text) if is_misread else text


def _mend_last_digits(fragments):
    for (above, *place), (below, start, end) in chain.from_iterable(pairwise(places) for fragment in fragments for places in fragment.columns):
        if _CUT_NUMBER.fullmatch(above.text, *place):
            below.text = below.text[:start] + _last_digits(below.text[start:end], 1) + below.text[end:]


def _shift(before, following, step):
    """How much further right the columns of a page begin than those of the one before: no scanner takes in two alike."""
    starts, others = (Counter(round(piece.left / step) for piece in pieces) for pieces in (before, following))

    def common(shift):
        return sum(min(count, others[at + shift]) for at, count in starts.items())

    return step * max(sorted(range(-_MOST_STEPS, _MOST_STEPS + 1), key=abs), key=common)


def join_scans(pages):
    """Joins what goes on from one picture of a page to the next. `pages` are the pieces that `add_columns` gives."""
    letters = median([piece.size for pieces in pages for piece in pieces] or [0])
    across, down = (max(1, slack * letters) for slack in _SLACK)
    for before, following in pairwise(pages):
        shift = _shift(before, following, across / 2)
        for piece in following:
            piece.left -= shift
    join_pages(pages, across, down)
    _mend_last_digits({id(piece.fragment): piece.fragment for pieces in pages for piece in pieces}.values())


class Reading:
    """What was read in a picture."""

    def __init__(self, view):
        self.view = view
        self.text = ""
        # How many characters there seem to be, how many were surely read, and how their text runs.
        self.seen = 0
        self.certain = 0
        self.turned = 0
        self._doubtful = 0
        self._lines = []

    @property
    def is_uncertain(self):
        # A stain looks like a letter on every other scan.
        return self._doubtful > _DOUBTFUL_SHARE * len(self.text)

    @property
    def parts(self):
        """
        What stands outside of tables, and each of their cells: where it begins, its text, its place in a table, and where
        each character has a box of its own.
        """
        parts = []
        for line in self._lines:
            if not parts or line.cell is not parts[-1][1]:
                parts.append((line.start, line.cell))
        ends = [start for start, _ in parts[1:]] + [len(self.text)]
        texts = [self.text[start:end].rstrip() for (start, _), end in zip(parts, ends)]
        return [
            (start, text, [cell.place] if cell else [], [(0, len(text))] if cell and len(cell.boxes) > 1 else [])
            for (start, cell), text in zip(parts, texts)
        ]

    def add_columns(self, fragments, scale=1):
        """
        `fragments` are the parts, with where each of them begins. Gives their pieces for `join_scans`, where `scale` pixels
        of the picture are as long as one on every page.
        """
        starts, pieces = [start for start, _ in fragments], []
        for line in self._lines:
            at = bisect.bisect_right(starts, line.start) - 1
            if at < 0 or line.view is not self.view or (line.cell and len(line.cell.boxes) > 1):
                continue
            first, fragment = fragments[at]
            _, top, _, foot = line.frame()

            def look(place, line=line, first=first, foot=foot, size=foot - top):
                return line.boxes[place - line.start + first][0], foot, size

            start = line.start - first
            pieces += pieces_of(fragment, start, min(start + len(line.text), len(fragment.text)), look)
        add_columns(pieces, *(max(1, slack * self.letters()) for slack in _SLACK))
        _mend_last_digits(fragment for _, fragment in fragments)
        for piece in pieces:
            piece.left, piece.foot, piece.size = (side / self.view.scale / scale for side in (piece.left, piece.foot, piece.size))
        return pieces

    def take(self, document):
        angles, lines = [], []
        for line, angle in self._lines_in(document):
            angles += [angle] * len(line.text)
            lines.append(line)
        self._lines = lines
        self.arrange()
        self.turned = -median(angles) % 360 if angles else 0

    def lines_of_cells(self, document, sheet):
        """Gives what was read on a sheet with cells, where it stands in this reading's view."""
        for line, _ in self._lines_in(document):
            line.cell, line.boxes = sheet.origin(line.boxes)
            text = _MISREAD_COMMA.sub(",", line.text.replace(CELL_END, " "))
            line.text = _MISREAD_IN_CELL.sub(lambda match: "¥".ljust(len(match[0])), text)
            yield line

    def is_alike(self):
        """Whether all of it was read in the same view."""
        return all(line.view is self.view for line in self._lines)

    def has_chinese(self):
        return any(line.chinese for line in self._lines)

    def cells_at(self, boxes):
        """The cells of tables, and other lines as such, that hold these places in its view."""
        lines, others = {}, []
        for box in boxes:
            x, y = (box[0] + box[2]) / 2, (box[1] + box[3]) / 2
            for line in self._lines:
                left, top, right, bottom = line.frame()
                if line.cell.holds(x, y) if line.cell else left <= x <= right and top <= y <= bottom:
                    lines.setdefault(line, []).append(box)
                    break
            else:
                height = box[3] - box[1]
                others.append(Cell([(max(0, box[0] - _AROUND * height), box[1], box[2] + _AROUND * height, box[3])], None))
        cells = {line.cell: None for line in lines if line.cell}
        return [*cells, *(Cell([box_of_all([line.frame(), *held])], None) for line, held in lines.items() if not line.cell), *others]

    def take_lines(self, lines):
        for line in lines:
            line.cell = line.cell if line.cell.place else None
            self._add(line)

    def arrange(self):
        lines = [line for line in self._lines if not line.cell]
        self._set([*in_reading_order(join_rows(lines)), *(line for line in self._lines if line.cell)])

    def unread(self, page, cells):
        """Gives lines for those of these cells that hold letters, though at most one was read in them."""
        letters = self.letters()
        for cell in cells:
            box = ink_in(page, cell.boxes[0])
            is_text = box and box[2] - box[0] > 0.8 * letters and box[3] - box[1] > 0.6 * letters
            known = sum(len(line.text) for line in self._lines if cell.holds(*line.middle(self.view)))
            if is_text and len(cell.boxes) == 1 and known < 2:
                line = Line(self.view)
                line.cell, line.doubtful = cell, 1
                line.add([(UNREAD, box)])
                yield cell, [line]

    def lines_outside(self, cells):
        return [line for line in self._lines if line.view is self.view and not any(cell.holds(*line.middle(self.view)) for cell in cells)]

    def take_cells(self, read):
        """Takes the lines of each cell, in place of what was read there before."""
        for cell in read:
            # In forms, a label stands in the same line.
            for line in self._lines if len(cell.boxes) > 1 else ():
                line.leave(cell, self.view)
        others = [line for line in self._lines if line.text and not any(cell.holds(*line.middle(self.view)) for cell in read)]
        self._set([*others, *(line for lines in read.values() for line in lines)])

    def _lines_in(self, document):
        for element in document.iter(f"{_HTML}span"):
            if element.get("class") != "ocr_line":
                continue
            line = Line(self.view)
            for word in element.iter(f"{_HTML}span"):
                if word.get("class") == "ocrx_word":
                    self._take_word(line, word)
            for signs, meant in _MISREAD:
                line.text = signs.sub(meant, line.text)
            line.part_groups()
            if line.text.strip():
                angle = re.search(r"textangle (\d+)", element.get("title"))
                yield line, int(angle[1]) if angle else 0

    def _set(self, lines):
        self._lines, self.text, self._doubtful = [], "", 0
        for line in lines:
            self._add(line)

    def _add(self, line):
        line.text = _YEN.sub("¥", line.text)
        last = self._lines[-1] if self._lines else None
        if last and line.cell and line.cell is last.cell and _CUT_NUMBER.fullmatch(last.text):
            line.text = _last_digits(line.text, 2)
        # Rules between the rows of a table look like a very small 一, and leaves like signs that nobody has written.
        is_sure = line.band()[1] >= _SMALLEST_LETTERS and (line.confidence >= _GUESSED or _TELLING.search(line.text))
        if is_sure or line.cell:
            if last:
                # What stands elsewhere doesn't go on in it.
                goes_on = line.cell is last.cell and (line.cell or is_below(line, last))
                self.text += "\n" if goes_on else f"\n{CELL_END}"
            line.start = len(self.text)
            self._doubtful += line.doubtful
            self.text += line.text
            self._lines.append(line)

    def join(self, other):
        known = {line.text for line in self._lines}
        for line in other._lines:
            if line.text not in known:
                self._add(line)

    def find_gaps(self, page):
        """Gives lines in which something was not read, with the whole of what stands there."""
        lines = [line for line in self._lines if line.view is self.view and not line.cell]
        frames = [line.frame() for line in lines]
        for line, (left, top, right, bottom) in zip(lines, frames):
            height = bottom - top
            start, end = max(0, left - 1.4 * height), min(page.width, right + 1.4 * height)
            for other, upper, last, lower in frames:
                if upper < bottom and lower > top:
                    start = max(start, last) if other < left else start
                    end = min(end, other) if last > right else end
            if line.has_gap() or has_ink(page, (start, top, left - 2, bottom)) or has_ink(page, (right + 2, top, end, bottom)):
                # Latin letters are higher than most of them.
                margin = height // (4 if line.chinese else 2)
                yield line, (min(round(start), left), max(0, top - margin), max(round(end), right), min(page.height, bottom + margin))

    def letters(self):
        """How high most of them are in its view."""
        return median([line.band()[1] for line in self._lines for _ in line.text] or [0])

    def latin_share(self):
        return len(re.findall("[A-Za-z]", self.text)) / max(len(self.text), 1)

    def improve(self, other):
        """Takes from another reading, in which the text runs alike, the lines that it has read more surely."""
        lines = []
        for line in self._lines:
            same = [each for each in other._lines if is_same_place(each, line)]
            chinese = sum(each.chinese for each in same) - line.chinese
            is_surer = same and max(each.doubt() for each in same) < line.doubt()
            if chinese >= FEW_CHINESE or (is_surer and chinese > -FEW_CHINESE):
                lines += [each for each in same if each not in lines]
            else:
                lines.append(line)
        lines += [each for each in other._lines if not any(is_same_place(each, line) for line in lines)]
        self._set(in_reading_order(lines))

    def _take_word(self, line, word):
        characters = []
        for character in word.iter(f"{_HTML}span"):
            box = re.match(r"x_bboxes (\d+) (\d+) (\d+) (\d+)", character.get("title"))
            if box and character.text:
                characters += [(sign, tuple(map(int, box.groups()))) for sign in character.text]
        if not characters:
            return
        confidence = int(re.search(r"x_wconf (\d+)", word.get("title"))[1])
        line.confidence = max(line.confidence, confidence)
        if confidence < _LOW_CONFIDENCE:
            line.doubtful += len(characters)
        self.seen += len(characters)
        if confidence >= _CERTAIN:
            self.certain += len(characters)
        characters = spread(characters)
        if confidence >= _LOW_CONFIDENCE:
            line.chinese += sum(is_wide(sign) and sign.isalnum() for sign, _ in characters)
        line.add(characters)

    def places(self, picture, spans):
        """The corners of what covers each span, one for each line that it goes over."""
        spans = [*spans]
        turned, places, whole = {}, [], self._whole_cells(spans)
        for start, end in spans:
            for line in self._lines:
                first, last = max(start - line.start, 0), min(end - line.start, len(line.text))
                if first >= last:
                    continue
                if line.view not in turned:
                    upright, matrix = turn(picture.convert("L"), line.view.degrees, line.view.scale)
                    turned[line.view] = without_rules(upright)[0], matrix
                upright, matrix = turned[line.view]
                boxes = [line.box(upright, first, last)]
                if line.cell in whole:
                    # Characters may have been read at a wrong place in it, or as fewer ones.
                    whole.remove(line.cell)
                    boxes += filter(None, [ink_in(upright, line.cell.boxes[0])])
                for left, top, right, bottom in boxes:
                    corners = ((left, top), (right, top), (right, bottom), (left, bottom))
                    places.append([apply(matrix, corner) for corner in corners])
        return places

    def _whole_cells(self, spans):
        """The cells of tables of which nothing is to stay."""
        covered = set(chain.from_iterable(starmap(range, spans)))
        cells, others = set(), set()
        for line in self._lines:
            if line.cell and len(line.cell.boxes) == 1:
                signs = (line.start + index for index, sign in enumerate(line.text) if sign.isalnum() or sign == UNREAD)
                (cells if covered.issuperset(signs) else others).add(line.cell)
        return cells - others
