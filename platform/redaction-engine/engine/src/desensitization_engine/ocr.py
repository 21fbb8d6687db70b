"""Reads the text in pictures with Tesseract, whichever way it runs, and tells where each part of it stands."""

import hashlib
import io
import math
import os
import re
import shutil
import subprocess
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from itertools import accumulate
from xml.etree import ElementTree

from .errors import EngineError
from .layout import WIDEST_SPACE, in_reading_order, join_rows
from .lines import CELL_END
from .ruled_tables import Cell, find_cells, find_forms, sheets_of, without_rules

_TIMEOUT_SECONDS = 180
_MOST_THREADS = 4
_LOW_CONFIDENCE = 60
_DOUBTFUL_SHARE = 0.03
_CERTAIN = 80
_GUESSED = 40
_TELLING = re.compile(r"\d{6}|@|\d\.\d\d\b")
# What Tesseract takes a ¥ for.
_YEN = re.compile(r"(?<![^\s])[\u4e00-\u9fffY](?=\d[\d,]*\.\d\d(?![\d.]))")
# With fewer, the text may run another way.
_FEW_CHARACTERS = 12
_SMALL_SIDE, _LARGE_SIDE = 1600, 5000
_SKETCH_SIDE, _TRIAL_SIDE = 700, 2000
_MAX_SKEW = 12
_MARGIN = 20
# Tesseract knows letters of some 30 pixels best.
_BEST_LETTERS, _LARGE_LETTERS = 32, 46
# In their heights, between words of one cell; and after how many letters a line's height is known.
_WIDEST_GAP, _NEIGHBOURS = 1.5, 8
# From one Chinese character to the next, in their usual distance.
_WIDEST_STEP = 3.5
_PAUSES = ",，.。;；:：、"
# With both at once, it takes rare Chinese characters for Latin letters, and names are made of such.
_CHINESE, _ENGLISH = "chi_sim", "eng"
_LATIN_SHARE = 0.1
# Some letters are taken for one.
_FEW_CHINESE = 2
_SMALLEST_LETTERS = 8
# What a sign is taken for that stands before an amount, and a rule between the cells of a table.
_MISREAD = ((re.compile(r"[半羊Yf#:;!](?=\d{1,3}(?:,\d{3})*\.\d\d(?!\d))"), "¥"), (re.compile(r"(?<=\d{10})[^\w\s-](?=\d{10})"), "\t"))
# An amount is all that its cell holds.
_MISREAD_IN_CELL = re.compile(r"[^\d\s(-]{1,2}(?=\d{1,3}(?:,\d{3})+(?:\.\d*)?\s*\Z)")
# Between text and paper.
_CONTRAST = 96
# The lightest part of what was painted over.
_COVERED = 80
# How much is read on both sides of a place where nothing was, in its heights.
_AROUND = 10
_SOFTNESS = 0.9, 1.2
# How much further right than Chinese characters their boxes begin.
_LAG = 0.4
# What is read better without Chinese.
_LATIN_WORD = re.compile(r"[A-Za-z]{3}")
_LATIN = re.compile(rf"{_LATIN_WORD.pattern}|\d{{4}}|\d,\d{{3}}")
_MISREAD_COMMA = re.compile(r"(?<=\d)[);:'’](?=\d{3}\.\d*\s*\Z)")
# Of a card's number, whose groups it runs together here and there.
_GROUPS = re.compile(r"(?<![\d.])(?:\d{4} ?){3,4}\d{1,4}(?![\d.])")
# Where a line begins with the end of one.
_LAST_OF_GROUP = re.compile(r"\A\d{1,3}(?=\d{4} \d{4}(?!\d))")
_HTML = "{http://www.w3.org/1999/xhtml}"


def _median(values):
    ordered = sorted(values)
    return ordered[len(ordered) // 2]


def _ink(picture):
    """White where a picture differs from its background, be it light or dark."""
    gray = picture.convert("L")
    histogram = gray.histogram()
    background = max(range(256), key=lambda value: sum(histogram[max(0, value - 4) : value + 5]))
    contrast = max((abs(value - background) for value, count in enumerate(histogram) if count), default=0)
    limit = max(24, contrast * 0.4)
    return gray.point([255 if abs(value - background) > limit else 0 for value in range(256)])


def _turn(picture, degrees, scale):
    """
    Gives the picture with text upright that ran down by `degrees`, with a margin, without which letters at its edge
    aren't read, and the matrix that leads back.
    """
    from PIL import Image

    if scale != 1:
        size = [max(1, round(side * scale)) for side in picture.size]
        picture = picture.resize(size, Image.LANCZOS)
    cosine, sine = round(math.cos(math.radians(degrees)), 9), round(math.sin(math.radians(degrees)), 9)
    width = math.ceil(abs(picture.width * cosine) + abs(picture.height * sine)) + 2 * _MARGIN
    height = math.ceil(abs(picture.width * sine) + abs(picture.height * cosine)) + 2 * _MARGIN
    left = (picture.width - cosine * width + sine * height) / 2
    top = (picture.height - sine * width - cosine * height) / 2
    matrix = (cosine, -sine, left, sine, cosine, top)
    fill = tuple(_median(band.resize((16, 16)).tobytes()) for band in picture.split())
    turned = picture.transform((width, height), Image.AFFINE, matrix, Image.BICUBIC, fillcolor=fill)
    return turned, tuple(value / scale for value in matrix)


def _skew(picture):
    """By how many degrees lines run down, or up if it is negative."""
    from PIL import Image, ImageChops, ImageFilter

    sketch = picture.convert("L")
    sketch.thumbnail((_SKETCH_SIDE, _SKETCH_SIDE))
    # Photos are lit unevenly.
    paper = sketch.filter(ImageFilter.BoxBlur(12))
    ink = ImageChops.difference(sketch, paper).point([0] * 24 + [255] * 232)

    def contrast(degrees):
        turned = ink.rotate(degrees, Image.BILINEAR) if degrees else ink
        profiles = (turned.resize(size, Image.BOX).tobytes() for size in ((1, ink.height), (ink.width, 1)))
        return max(sum((after - before) ** 2 for before, after in zip(profile, profile[1:])) for profile in profiles)

    straight = contrast(0)
    best = max(range(-_MAX_SKEW, _MAX_SKEW + 1), key=contrast)
    best = max((best + step / 4 for step in range(-3, 4)), key=contrast)
    return best if abs(best) >= 0.5 and contrast(best) > 1.15 * straight else 0


class _Line:
    """A run of text in a picture. Tesseract puts the boxes of Chinese characters only roughly where they are."""

    def __init__(self, view):
        self.view = view
        self.start = 0
        self.text = ""
        self.boxes = []
        self.confidence = 0
        self.doubtful = 0
        # How many Chinese characters were surely read.
        self.chinese = 0
        # Of a table with rules.
        self.cell = None
        self._borders = None

    def add(self, characters):
        """Puts signs with their boxes behind the others, with a space if there is one."""
        if self.text:
            (_, top, left, bottom), (right, upper, _, lower) = self.boxes[-1], characters[0][1]
            # Chinese is cut into single characters.
            is_ascii = self.text[-1].isascii(), characters[0][0].isascii()
            # A comma is low, and has much space behind it.
            gap = (right - left) / max(lower - upper, *(box[3] - box[1] for box in self.boxes[-_NEIGHBOURS:]), 1)
            widest = WIDEST_SPACE if self.text[-1] in _PAUSES else _WIDEST_GAP
            space = CELL_END if gap > widest else " " if all(is_ascii) or (any(is_ascii) and gap > 0.5) else ""
            self.text += space
            self.boxes += [(left, top, right, bottom)] if space else []
        self.text += "".join(sign for sign, _ in characters)
        self.boxes += [box for _, box in characters]

    def extend(self, other):
        self.add([*zip(other.text, other.boxes)])
        self.confidence = max(self.confidence, other.confidence)
        self.doubtful += other.doubtful
        self.chinese += other.chinese

    def part_groups(self):
        """Puts a space after each fourth digit of a number that has some."""
        ends = [match.end() for match in _LAST_OF_GROUP.finditer(self.text)]
        for match in _GROUPS.finditer(self.text):
            digits = [index for index in range(*match.span()) if self.text[index] != " "]
            pairs = zip(digits[3::4], digits[4::4]) if " " in match[0] else ()
            ends += [after for before, after in pairs if after == before + 1]
        for at in sorted({*ends}, reverse=True):
            (_, top, left, bottom), (right, *_) = self.boxes[at - 1], self.boxes[at]
            self.text = f"{self.text[:at]} {self.text[at:]}"
            self.boxes.insert(at, (left, top, right, bottom))

    def middle(self, view):
        """Where it is in a view that is turned alike."""
        left, top, right, bottom = self.place()
        return (left + right) / 2 * view.scale + _MARGIN, (top + bottom) / 2 * view.scale + _MARGIN

    def place(self):
        """Where it stands in the turned picture, at that one's own size."""
        left, top = (min(box[side] for box in self.boxes) for side in (0, 1))
        right, bottom = (max(box[side] for box in self.boxes) for side in (2, 3))
        return [(side - _MARGIN) / self.view.scale for side in (left, top, right, bottom)]

    def frame(self):
        """Where its letters are in its view."""
        top, height = self.band()
        return min(box[0] for box in self.boxes), top, max(box[2] for box in self.boxes), top + height

    def has_gap(self):
        """Whether there is room for more characters between those of a Chinese line."""
        pitch = self.pitch() if self.chinese >= _FEW_CHINESE else None
        pairs = zip(self.text, self.boxes, self.boxes[1:])
        return pitch is not None and any(not sign.isspace() and after[0] - before[0] > _WIDEST_STEP * pitch for sign, before, after in pairs)

    def complete(self, lines):
        """Takes what was read in its place alone, if that is more. A few words more at an end don't touch the others."""
        signs = [pair for line in lines for pair in zip(line.text, line.boxes)]
        if sum(sign.isalnum() for sign, _ in signs) <= sum(map(str.isalnum, self.text)):
            return
        left, top, right, bottom = self.frame()
        reach = (bottom - top) / 3
        before = [] if self.has_gap() else [pair for pair in signs if pair[1][0] < left - reach]
        behind = [] if self.has_gap() else [pair for pair in signs if pair[1][0] > right]
        own = [*zip(self.text, self.boxes)] if before or behind else signs
        self.text, self.boxes = "", []
        for part in (before, own, behind):
            if part:
                self.add(part)

    def leave(self, cell, view):
        """Gives up what stands in a row of boxes, and keeps what is before it, or else what is behind it."""
        left, top, right, bottom = self.frame()
        first, last = cell.boxes[0], cell.boxes[-1]
        if self.view is view and first[1] < (top + bottom) / 2 < first[3] and left < last[2] and right > first[0]:
            end = next((index for index, box in enumerate(self.boxes) if box[0] > first[0] - 4), len(self.boxes))
            start = next((index for index, box in enumerate(self.boxes) if box[0] > last[2]), len(self.boxes)) if end == 0 else 0
            end = end or len(self.boxes)
            self.doubtful = self.doubtful * (end - start) // len(self.boxes)
            self.text, self.boxes = self.text[start:end], self.boxes[start:end]

    def doubt(self):
        return self.doubtful / len(self.text), -self.confidence // 10

    def pitch(self):
        """The usual distance of Chinese characters, if there are any."""
        wide = [box for sign, box in zip(self.text, self.boxes) if _is_wide(sign)]
        if len(wide) == len(self.boxes):
            return (max(box[2] for box in wide) - min(box[0] for box in wide)) / len(wide)
        pairs = zip(self.text, self.text[1:], self.boxes, self.boxes[1:])
        steps = [after[0] - before[0] for one, other, before, after in pairs if _is_wide(one) and _is_wide(other)]
        return _median(steps) if len(steps) > 3 else None

    def band(self):
        """The line's upper end and its height. Some boxes reach into the next line."""
        heights = sorted(box[3] - box[1] for box in self.boxes)
        height = min(heights[len(heights) // 3], self.pitch() or math.inf)
        return _median(box[1] for box in self.boxes), max(4, round(height))

    def borders(self, picture):
        """Where one character ends and the next begins: at places without ink, and at the usual distances."""
        from PIL import Image

        top, height = self.band()
        left = max(0, min(box[0] for box in self.boxes) - height)
        right = min(picture.width, max(box[2] for box in self.boxes) + height)
        band = _ink(picture.crop((left, max(0, top), right, min(picture.height, top + height))))
        ink = band.resize((band.width, 1), Image.BOX).tobytes()
        pitch = self.pitch() or 1.08 * height
        digits = [one and other for one, other in zip(map(str.isdigit, self.text), map(str.isdigit, self.text[1:]))]
        digit = _median([after[0] - before[0] for before, after, are_digits in zip(self.boxes, self.boxes[1:], digits) if are_digits] or [0])
        widths = [
            None if not sign.isalnum() else pitch if _is_wide(sign) else digit if sign.isdigit() else box[2] - box[0] + 2
            for sign, box in zip(self.text, self.boxes)
        ]
        lags = [_LAG * pitch if _is_wide(sign) else 0 for sign in self.text]
        near = [self.boxes[0][0], *(box[0] - lag for box, lag in zip(self.boxes[1:], lags[1:])), self.boxes[-1][2]]
        if all(map(_is_wide, self.text)):
            near = [near[0] + index * pitch for index in range(len(near))]
        beyond = round(0.8 * height)
        # Their boxes are exact, while one or two digits' may be missing.
        is_latin = [sign.isascii() and not sign.isdigit() for sign in self.text]
        is_latin = [one and other for one, other in zip([True, *is_latin], [*is_latin, True])]

        ways, sums = [(0, [])], [0, *accumulate(ink)]
        for index, middle in enumerate(near):
            is_blank = index > 0 and self.text[index - 1].isspace()
            width = widths[index - 1] if index else None
            next_ways = []
            for at in _clearings(ink, round(middle - left), round(2.5 * height)):
                own = ink[at] / 16 + abs(at + left - middle) / height / (1 if is_latin[index] else 4)
                if index in (0, len(near) - 1):
                    # A part of a character that stays outside can be read.
                    own += sum(ink[max(0, at - beyond) : at] if index == 0 else ink[at : at + beyond]) / 16 / beyond
                best = None
                for cost, path in ways:
                    cost += own + _misfit(path, at, width, height)
                    if is_blank:
                        cost += abs(sums[at] - sums[path[-1]]) / 64 / height
                    if best is None or cost < best[0]:
                        best = cost, path
                next_ways.append((best[0], [*best[1], at]))
            ways = next_ways
        return [at + left for at in min(ways)[1]]

    def box(self, picture, start, end):
        if self.cell and len(self.cell.boxes) > 1:
            boxes = [box for box in self.cell.boxes if any(box[0] <= (sign[0] + sign[2]) / 2 <= box[2] for sign in self.boxes[start:end])]
            return [pick(box[side] for box in boxes) for side, pick in enumerate((min, min, max, max))]
        self._borders = borders = self._borders or self.borders(picture)
        top, height = self.band()
        bottom = top + height
        reach = round(0.6 * height)
        for sign, (_, upper, _, lower) in zip(self.text[start:end], self.boxes[start:end]):
            # Letters have tails, and lines in photos bend; but some boxes of Chinese reach into the next line.
            if not _is_wide(sign) or lower - upper < 1.4 * height:
                top, bottom = min(top, max(upper, top - reach)), max(bottom, min(lower, bottom + reach))
        margin = max(2, height // 6)
        return borders[start] - 1, top - margin, borders[end] + 1, bottom + margin


def _spread(characters):
    """The first boxes of a number may all lie where the last of them belongs."""
    lefts = [box[0] for _, box in characters]
    steps = [after - before for before, after in zip(lefts, lefts[1:])]
    usual = _median(steps) if steps else 0
    first = next((index for index, step in enumerate(steps) if step > usual / 2), 0)
    if first == 0 or not all(sign.isdigit() for sign, _ in characters[: first + 1]):
        return characters
    moved = [
        (sign, (lefts[first] - (first - index) * usual, top, lefts[first] - (first - index - 1) * usual - 1, bottom))
        for index, (sign, (_, top, _, bottom)) in enumerate(characters[:first])
    ]
    return [*moved, *characters[first:]]


def _is_same_place(one, other):
    (left, top, right, bottom), (start, upper, end, lower) = one.place(), other.place()
    across = min(bottom, lower) - max(top, upper)
    return min(right, end) > max(left, start) and across > min(bottom - top, lower - upper) / 2


def _is_below(line, other):
    """Whether it can be the next line of the same passage, whose first one may be indented."""
    (left, top, _, bottom), (start, upper, _, _) = line.place(), other.place()
    height = bottom - top
    return abs(left - start) < 3 * height and 0 < top - upper < 3 * height


def _misfit(path, at, width, height):
    if not path:
        return 0
    distance = at - path[-1]
    # Spaces and punctuation take what is left.
    excess = distance - width if width else min(0, distance) + max(0, distance - height)
    return 8 * (excess / height) ** 2


def _is_wide(sign):
    return sign > "\u2e80"


def _clearings(ink, middle, reach):
    """The columns to cut at near one: the nearest in each gap, or else the one with the least ink."""
    start, end = max(0, min(middle - reach, len(ink) - 1)), max(1, min(middle + reach + 1, len(ink)))
    found, at = [], start
    while at < end:
        if ink[at] > 6:
            at += 1
            continue
        last = at
        while last + 1 < end and ink[last + 1] <= 6:
            last += 1
        found.append(min(max(middle, at), last))
        at = last + 1
    return found or [min(range(start, end), key=lambda column: ink[column])]


class _View:
    """How a picture is turned and enlarged to be read."""

    def __init__(self, degrees, scale):
        self.degrees = degrees
        self.scale = scale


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
        """What stands outside of tables, and each of their cells: where it begins, its text and its place in a table."""
        parts = []
        for line in self._lines:
            if not parts or line.cell is not parts[-1][1]:
                parts.append((line.start, line.cell))
        ends = [start for start, _ in parts[1:]] + [len(self.text)]
        return [(start, self.text[start:end].rstrip(), [cell.place] if cell else []) for (start, cell), end in zip(parts, ends)]

    def take(self, document):
        angles, lines = [], []
        for line, angle in self._lines_in(document):
            angles += [angle] * len(line.text)
            lines.append(line)
        self._lines = lines
        self.arrange()
        self.turned = -_median(angles) % 360 if angles else 0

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
                if left <= x <= right and top <= y <= bottom:
                    lines.setdefault(line, []).append(box)
                    break
            else:
                height = box[3] - box[1]
                others.append(Cell([(max(0, box[0] - _AROUND * height), box[1], box[2] + _AROUND * height, box[3])], None))
        cells = {line.cell: None for line in lines if line.cell}
        return [*cells, *(Cell([_box_of_all([line.frame(), *held])], None) for line, held in lines.items() if not line.cell), *others]

    def take_lines(self, lines):
        for line in lines:
            line.cell = line.cell if line.cell.place else None
            self._add(line)

    def arrange(self):
        lines = [line for line in self._lines if not line.cell]
        self._set([*in_reading_order(join_rows(lines)), *(line for line in self._lines if line.cell)])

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
            line = _Line(self.view)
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
        # Rules between the rows of a table look like a very small 一, and leaves like signs that nobody has written.
        is_sure = line.band()[1] >= _SMALLEST_LETTERS and (line.confidence >= _GUESSED or _TELLING.search(line.text))
        if is_sure or line.cell:
            if self._lines:
                # What stands elsewhere doesn't go on in it.
                last = self._lines[-1]
                goes_on = line.cell is last.cell and (line.cell or _is_below(line, last))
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
            if line.has_gap() or _has_ink(page, (start, top, left - 2, bottom)) or _has_ink(page, (right + 2, top, end, bottom)):
                # Latin letters are higher than most of them.
                margin = height // (4 if line.chinese else 2)
                yield line, (min(round(start), left), max(0, top - margin), max(round(end), right), min(page.height, bottom + margin))

    def letters(self):
        """How high most of them are in its view."""
        return _median([line.band()[1] for line in self._lines for _ in line.text] or [0])

    def latin_share(self):
        return len(re.findall("[A-Za-z]", self.text)) / max(len(self.text), 1)

    def improve(self, other):
        """Takes from another reading, in which the text runs alike, the lines that it has read more surely."""
        lines = []
        for line in self._lines:
            same = [each for each in other._lines if _is_same_place(each, line)]
            chinese = sum(each.chinese for each in same) - line.chinese
            is_surer = same and max(each.doubt() for each in same) < line.doubt()
            if chinese >= _FEW_CHINESE or (is_surer and chinese > -_FEW_CHINESE):
                lines += [each for each in same if each not in lines]
            else:
                lines.append(line)
        lines += [each for each in other._lines if not any(_is_same_place(each, line) for line in lines)]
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
        characters = _spread(characters)
        if confidence >= _LOW_CONFIDENCE:
            line.chinese += sum(_is_wide(sign) and sign.isalnum() for sign, _ in characters)
        line.add(characters)

    def places(self, picture, spans):
        """The corners of what covers each span, one for each line that it goes over."""
        turned, places = {}, []
        for start, end in spans:
            for line in self._lines:
                first, last = max(start - line.start, 0), min(end - line.start, len(line.text))
                if first >= last:
                    continue
                if line.view not in turned:
                    upright, matrix = _turn(picture.convert("L"), line.view.degrees, line.view.scale)
                    turned[line.view] = without_rules(upright)[0], matrix
                upright, matrix = turned[line.view]
                left, top, right, bottom = line.box(upright, first, last)
                corners = ((left, top), (right, top), (right, bottom), (left, bottom))
                places.append([_apply(matrix, corner) for corner in corners])
        return places


def _apply(matrix, point):
    a, b, c, d, e, f = matrix
    return a * point[0] + b * point[1] + c, d * point[0] + e * point[1] + f


def _prepare(picture, view):
    """Upright and dark on light, as Tesseract takes the lighter part for paper, and the matrix that leads back."""
    from PIL import ImageOps

    gray, matrix = _turn(picture.convert("L"), view.degrees, view.scale)
    return ImageOps.invert(gray) if _median(gray.resize((64, 64)).tobytes()) < 110 else gray, matrix


def _back(matrix, point):
    """Where a point of the picture is in a view, from which the matrix leads to it."""
    a, b, c, d, e, f = matrix
    x, y = point[0] - c, point[1] - f
    return (e * x - b * y) / (a * e - b * d), (a * y - d * x) / (a * e - b * d)


def _box_of(corners):
    xs, ys = zip(*corners)
    return max(0, round(min(xs))), max(0, round(min(ys))), round(max(xs)), round(max(ys))


def _box_of_all(boxes):
    return _box_of([corner for box in boxes for corner in (box[:2], box[2:])])


def _has_ink(page, box):
    left, top, right, bottom = box
    if right - left < 2:
        return False
    darkest, lightest = page.crop(box).getextrema()
    return lightest - darkest > _CONTRAST


def _text_of(lines):
    return "\n".join(line.text for line in lines)


def _weight(text):
    """How much a reading of a number tells."""
    return sum(sign.isdigit() for sign in text), "¥" in text


class TextReader:
    """Finds Tesseract with its languages in a component's folder, else on the search path."""

    def __init__(self, folder, performance):
        bundled = os.path.join(folder or "", "bin", "tesseract.exe" if os.name == "nt" else "tesseract")
        self._program = bundled if folder and os.path.isfile(bundled) else shutil.which("tesseract")
        self._data = os.path.join(folder, "tessdata") if folder and self._program == bundled else None
        self._performance = performance
        # The same logo stands on each page.
        self._known = {}
        # Each thread reads another picture.
        self._last = threading.local()
        self._threads = ThreadPoolExecutor(min(_MOST_THREADS, max(1, (os.cpu_count() or 1) // 2)))
        if not self._program:
            raise EngineError("OCR_MISSING")

    def start(self, picture, degrees=0):
        """Reads one picture beside others. Gives what will hold its reading."""
        return self._threads.submit(self.read, picture, degrees)

    def read(self, picture, degrees=0):
        """`degrees` tells how far its text is turned, as far as that is known."""
        picture = picture if picture.mode == "RGB" else picture.convert("RGB")
        key = picture.size, degrees, hashlib.blake2b(picture.tobytes()).digest()
        if key not in self._known:
            self._known[key] = self._read(picture, degrees)
            self._last.page = None
        else:
            self._performance.count("ocrCacheHits")
        return self._known[key]

    def read_again(self, picture, reading, places):
        """Reads what is left of the lines and cells that were covered at these places."""
        if not reading.is_alike():
            return self.read(picture, reading.view.degrees)
        page, matrix = _prepare(picture, reading.view)
        boxes = [_box_of(_back(matrix, corner) for corner in corners) for corners in places]
        page = without_rules(page)[0]
        for box in boxes:
            # What is covered indeed needs no reading.
            if (inside := (box[0] + 2, box[1] + 2, box[2] - 2, box[3] - 2))[0] < inside[2] and inside[1] < inside[3]:
                if page.crop(inside).getextrema()[1] < _COVERED:
                    page.paste(255, box)
        cells = [cell for cell in reading.cells_at(boxes) if any(_has_ink(page, box) for box in cell.boxes)]
        read = self._read_cells(page, cells, reading, _CHINESE if reading.has_chinese() else _ENGLISH)
        again = Reading(reading.view)
        again.take_lines([line for lines in read.values() for line in lines])
        return again

    def _read(self, picture, degrees):
        longest = max(picture.size)
        scale = 2 if longest < _SMALL_SIDE else min(1, _LARGE_SIDE / longest)
        degrees += _skew(picture)
        reading = self._read_turned(picture, _View(degrees, scale))
        if reading.turned:
            reading = self._read_turned(picture, _View(degrees + reading.turned, scale))
        if (height := reading.letters()) > _LARGE_LETTERS:
            smaller = _View(reading.view.degrees, reading.view.scale * _BEST_LETTERS / height)
            large, reading = reading, self._read_turned(picture, smaller)
            reading.improve(large)
        if reading.latin_share() > _LATIN_SHARE:
            chinese, reading = reading, self._read_turned(picture, reading.view, language=_ENGLISH)
            reading.improve(chinese)
        self._read_tables(picture, reading)
        self._read_gaps(picture, reading)
        if reading.seen and reading.certain < _FEW_CHARACTERS:
            # Too few to tell how they run.
            for turn in (0, 90, 180, 270):
                view = _View(degrees + turn, min(scale, _TRIAL_SIDE / longest))
                reading.join(self._read_turned(picture, view, finds_direction=False))
        return reading

    def _read_turned(self, picture, view, finds_direction=True, language=_CHINESE):
        reading = Reading(view)
        reading.take(self._run(self._page(picture, view)[0], language, "12" if finds_direction else "11"))
        return reading

    def _page(self, picture, view):
        """The picture without a table's lines, and where they were. One is read several times in a row."""
        last = getattr(self._last, "page", None)
        if last is None or last[0] is not picture or last[1] is not view:
            last = self._last.page = picture, view, without_rules(_prepare(picture, view)[0])
        return last[2]

    def _read_gaps(self, picture, reading):
        """On a whole page, Tesseract loses some characters at a line's beginning, or a few words."""
        page, _ = self._page(picture, reading.view)
        gaps = {Cell([tuple(box)], None): line for line, box in reading.find_gaps(page)}
        if gaps:
            for cell, lines in self._read_cells(page, [*gaps], reading, _CHINESE).items():
                gaps[cell].complete(lines)
            reading.arrange()

    def _read_tables(self, picture, reading):
        """On a whole page, Tesseract loses cells, or takes them apart."""
        from PIL import ImageFilter

        page, rules = self._page(picture, reading.view)
        forms = find_forms(page, rules, reading.letters())
        cells = [cell for cell in find_cells(page, rules, reading.letters()) if not any(form.touches(cell) for form in forms)]
        cells = sorted([*forms, *cells], key=lambda cell: cell.boxes[0][1])
        read = self._read_cells(page, cells, reading, _CHINESE)
        for softness in _SOFTNESS:
            # Some words that are perfectly clear are only seen when they are less so.
            missing = [cell for cell in cells if cell not in read]
            read |= self._read_cells(page.filter(ImageFilter.GaussianBlur(softness)), missing, reading, _CHINESE)
        others = [cell for cell, lines in read.items() if _LATIN.search(_text_of(lines))]
        for cell, lines in self._read_cells(page, others, reading, _ENGLISH).items():
            before, text = _text_of(read[cell]), _text_of(lines)
            if _LATIN_WORD.search(before) or _weight(text) > _weight(before):
                read[cell] = lines
        reading.take_cells({cell: read[cell] for cell in cells if cell in read})

    def _read_cells(self, page, cells, reading, language):
        read = {}
        for sheet in sheets_of(page, cells):
            for line in reading.lines_of_cells(self._run(sheet.picture, language, "6"), sheet):
                read.setdefault(line.cell, []).append(line)
        return read

    def _run(self, page, language, segmentation):
        started = time.perf_counter()
        content = io.BytesIO()
        page.save(content, "PNG", compress_level=1)
        command = [self._program, "stdin", "stdout", "-l", language, "--psm", segmentation]
        # The last tells letters from paper by what is around them, as photos are lit unevenly.
        for setting in ("tessedit_create_hocr=1", "hocr_char_boxes=1", "thresholding_method=2"):
            command += ["-c", setting]
        if self._data:
            command[3:3] = ["--tessdata-dir", self._data]
        try:
            outcome = subprocess.run(
                command,
                input=content.getvalue(),
                capture_output=True,
                timeout=_TIMEOUT_SECONDS,
                # More threads wait for each other on a busy computer, and take longer than one.
                env={**os.environ, "OMP_THREAD_LIMIT": "1"},
                check=False,
            )
        except subprocess.TimeoutExpired:
            raise EngineError("DOCUMENT_TOO_LARGE") from None
        self._performance.add("ocrMs", started)
        self._performance.count("ocrCalls")
        if outcome.returncode != 0:
            raise EngineError("PROCESSING_FAILED")
        return ElementTree.fromstring(outcome.stdout)
