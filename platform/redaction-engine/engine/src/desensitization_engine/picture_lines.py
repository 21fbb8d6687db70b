"""Lines of text in a picture: what they say, and where each of their characters stands."""

import math
import re
from itertools import accumulate

from .layout import WIDEST_SPACE
from .lines import CELL_END
from .views import MARGIN, ink_of, median

# In their heights, between words of one cell; and after how many letters a line's height is known.
_WIDEST_GAP, _NEIGHBOURS = 1.5, 8
# From one Chinese character to the next, in their usual distance.
_WIDEST_STEP = 3.5
_PAUSES = ",，.。;；:：、"
# Some letters are taken for one.
FEW_CHINESE = 2
# How much further right than Chinese characters their boxes begin.
_LAG = 0.4
# Of a card's number, whose groups it runs together here and there.
_GROUPS = re.compile(r"(?<![\d.])(?:\d{4} ?){3,4}\d{1,4}(?![\d.])")
# Where a line begins with the end of one.
_LAST_OF_GROUP = re.compile(r"\A\d{1,3}(?=\d{4} \d{4}(?!\d))")


class Line:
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
        return (left + right) / 2 * view.scale + MARGIN, (top + bottom) / 2 * view.scale + MARGIN

    def place(self):
        """Where it stands in the turned picture, at that one's own size."""
        left, top = (min(box[side] for box in self.boxes) for side in (0, 1))
        right, bottom = (max(box[side] for box in self.boxes) for side in (2, 3))
        return [(side - MARGIN) / self.view.scale for side in (left, top, right, bottom)]

    def frame(self):
        """Where its letters are in its view."""
        top, height = self.band()
        return min(box[0] for box in self.boxes), top, max(box[2] for box in self.boxes), top + height

    def has_gap(self):
        """Whether there is room for more characters between those of a Chinese line."""
        pitch = self.pitch() if self.chinese >= FEW_CHINESE else None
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
        if not self.boxes:
            return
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
        wide = [box for sign, box in zip(self.text, self.boxes) if is_wide(sign)]
        if len(wide) == len(self.boxes):
            return (max(box[2] for box in wide) - min(box[0] for box in wide)) / len(wide)
        pairs = zip(self.text, self.text[1:], self.boxes, self.boxes[1:])
        steps = [after[0] - before[0] for one, other, before, after in pairs if is_wide(one) and is_wide(other)]
        return median(steps) if len(steps) > 3 else None

    def band(self):
        """The line's upper end and its height. Some boxes reach into the next line."""
        heights = sorted(box[3] - box[1] for box in self.boxes)
        height = min(heights[len(heights) // 3], self.pitch() or math.inf)
        return median(box[1] for box in self.boxes), max(4, round(height))

    def borders(self, picture):
        """Where one character ends and the next begins: at places without ink, and at the usual distances."""
        from PIL import Image

        top, height = self.band()
        left = max(0, min(box[0] for box in self.boxes) - height)
        right = min(picture.width, max(box[2] for box in self.boxes) + height)
        band = ink_of(picture.crop((left, max(0, top), right, min(picture.height, top + height))))
        ink = band.resize((band.width, 1), Image.BOX).tobytes()
        pitch = self.pitch() or 1.08 * height
        digits = [one and other for one, other in zip(map(str.isdigit, self.text), map(str.isdigit, self.text[1:]))]
        digit = median([after[0] - before[0] for before, after, are_digits in zip(self.boxes, self.boxes[1:], digits) if are_digits] or [0])
        widths = [
            None if not sign.isalnum() else pitch if is_wide(sign) else digit if sign.isdigit() else box[2] - box[0] + 2
            for sign, box in zip(self.text, self.boxes)
        ]
        lags = [_LAG * pitch if is_wide(sign) else 0 for sign in self.text]
        near = [self.boxes[0][0], *(box[0] - lag for box, lag in zip(self.boxes[1:], lags[1:])), self.boxes[-1][2]]
        if all(map(is_wide, self.text)):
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
            if not is_wide(sign) or lower - upper < 1.4 * height:
                top, bottom = min(top, max(upper, top - reach)), max(bottom, min(lower, bottom + reach))
        margin = max(2, height // 6)
        return borders[start] - 1, top - margin, borders[end] + 1, bottom + margin


def spread(characters):
    """The first boxes of a number may all lie where the last of them belongs."""
    lefts = [box[0] for _, box in characters]
    steps = [after - before for before, after in zip(lefts, lefts[1:])]
    usual = median(steps) if steps else 0
    first = next((index for index, step in enumerate(steps) if step > usual / 2), 0)
    if first == 0 or not all(sign.isdigit() for sign, _ in characters[: first + 1]):
        return characters
    moved = [
        (sign, (lefts[first] - (first - index) * usual, top, lefts[first] - (first - index - 1) * usual - 1, bottom))
        for index, (sign, (_, top, _, bottom)) in enumerate(characters[:first])
    ]
    return [*moved, *characters[first:]]


def is_same_place(one, other):
    (left, top, right, bottom), (start, upper, end, lower) = one.place(), other.place()
    across = min(bottom, lower) - max(top, upper)
    return min(right, end) > max(left, start) and across > min(bottom - top, lower - upper) / 2


def is_below(line, other):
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


def is_wide(sign):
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


def text_of(lines):
    return "\n".join(line.text for line in lines)
