"""The lines that draw tables in pictures, and the cells between them."""

import bisect

_RULE_LENGTH, _RULE_WIDTH = 70, 7
# Cells are sought in a smaller picture, in which a scan's rules have no gaps.
_STEP = 3
_WIDEST_RULE, _UNBROKEN = 4, 0.9
_SMALLEST_SIDE = 12
_MARGIN = 14
# Tesseract takes no picture that is higher than 32,767 pixels.
_SHEET_HEIGHT = 12_000
_FEWEST_CELLS = 4
# Higher ones hold paragraphs, pictures or whole pages.
_LINES = 7
# Phone numbers have 11, and most names no more than four.
_CHARACTERS = 6
# In heights of letters: the lowest boxes, and those that are too high for one character.
_BOX_HEIGHT, _HIGHEST_BOX = 1.15, 3
# Paper with squares has more.
_MOST_CELLS = 1500
# Between text and paper.
_CONTRAST = 48


def _runs(ink, length):
    """Keeps the parts of each column's ink that are at least so long."""
    marks = ink.copy(order="K")
    # Each step joins what two before it have seen, which takes a few instead of one for each row.
    steps, reach = [], 1
    while reach < length:
        steps.append(min(reach, length - reach))
        reach += steps[-1]
    for step in steps:
        marks[:-step] &= marks[step:]
        marks[-step:] = False
    for step in steps:
        marks[step:] |= marks[:-step]
    return marks


def _find_rules(gray, length):
    """Gives those that run down and those that run across."""
    import numpy
    from PIL import ImageFilter

    ink = numpy.array(gray.filter(ImageFilter.BoxBlur(12))).astype(numpy.int16) - numpy.array(gray) > 24
    found = []
    for marks in (ink, ink.T):
        rules = _runs(marks, length)
        # The strokes of large letters are thicker.
        rules &= ~_runs(rules.T, _RULE_WIDTH).T
        found.append(rules)
    return found[0], found[1].T


def without_rules(gray):
    """A table's lines look like letters, or join its cells. Gives the picture without them, and where they were."""
    import numpy
    from PIL import Image

    picture = numpy.array(gray)
    down, across = _find_rules(gray, _RULE_LENGTH)
    found = down | across
    for pixels, rules in ((picture, down), (picture.T, across.T)):
        for side in (-1, 1):
            rules |= numpy.roll(rules, side, axis=1)
        beside = numpy.maximum(numpy.roll(pixels, _RULE_WIDTH, axis=1), numpy.roll(pixels, -_RULE_WIDTH, axis=1))
        pixels[rules] = beside[rules]
    return Image.fromarray(picture), found


def _rules_across(marks):
    """Gives from where to where each runs, and how high. One that isn't quite level goes on in the next row."""
    import numpy

    found, last = [], []
    for y, row in enumerate(marks):
        edges = numpy.flatnonzero(numpy.diff(numpy.concatenate(([0], row, [0])).astype(numpy.int8))).tolist()
        current = []
        for start, end in zip(edges[::2], edges[1::2]):
            if end - start <= _WIDEST_RULE:
                continue
            rule = next((rule for rule in last if rule[0] <= end and rule[1] >= start), None)
            if rule is None:
                rule = [start, end, y, y + 1]
                found.append(rule)
            rule[:] = min(rule[0], start), max(rule[1], end), rule[2], y + 1
            current.append(rule)
        last = current
    return found


def _close_sides(marks):
    """Many tables have no rule at their left and right. They end where the rules between their rows do."""
    rules = _rules_across(marks)
    for index, (left, right, top, bottom) in enumerate(rules):
        for start, end, upper, lower in reversed(rules[:index]):
            if abs(start - left) <= _WIDEST_RULE and abs(end - right) <= _WIDEST_RULE and lower < top:
                inside = marks[lower:top, max(start, left) + _WIDEST_RULE : min(end, right) - _WIDEST_RULE]
                # Without rules between its columns, a table is read by its white space.
                if inside.size and inside.mean(axis=0).max() > _UNBROKEN:
                    marks[upper:bottom, [max(start, left), min(end, right) - 1]] = True
                break


def _enclosed(rules):
    """Gives the rectangles that rules enclose, in no order."""
    import numpy

    height, width = (side // _STEP for side in rules.shape)
    marks = rules[: height * _STEP, : width * _STEP].reshape(height, _STEP, width, _STEP).any(axis=(1, 3))
    _close_sides(marks)
    # Stretches of each row without a rule. Those that touch are one area, which the first of them stands for.
    firsts, areas, before = [], [], []

    def first_of(index):
        while firsts[index] != index:
            index = firsts[index]
        return index

    for y, row in enumerate(marks):
        edges = numpy.flatnonzero(numpy.diff(numpy.concatenate(([1], row, [1])).astype(numpy.int8))).tolist()
        stretches = []
        for start, end in zip(edges[::2], edges[1::2]):
            own = len(firsts)
            firsts.append(own)
            areas.append((start, y, end, y + 1, end - start))
            for other in {first_of(index) for left, right, index in before if left < end and right > start}:
                one, two = areas[other], areas[own]
                areas[other] = (*(pick(*sides) for pick, *sides in zip((min, min, max, max), one, two)), one[4] + two[4])
                firsts[own] = own = other
            stretches.append((start, end, own))
        before = stretches
    for index, (left, top, right, bottom, size) in enumerate(areas):
        is_inside = left > 0 and top > 0 and right < width and bottom < height
        if firsts[index] == index and is_inside and size > 0.9 * (right - left) * (bottom - top):
            yield left * _STEP, top * _STEP, right * _STEP, bottom * _STEP


# In place of a cell's text that can't be read.
UNREAD = "\ufffd"


class DrawnTable:
    """Stands for a table whose texts were read from a picture, and may be misread."""


class Cell:
    """`boxes` are several where a form has one for each character: they are read as one text."""

    __slots__ = ("boxes", "place")

    def __init__(self, boxes, place):
        self.boxes = boxes
        # The table, the column and the row.
        self.place = place

    def holds(self, x, y):
        return any(left <= x < right and top <= y < bottom for left, top, right, bottom in self.boxes)

    def touches(self, other):
        """Whether either has the middle of the other's first box."""
        return any(one.holds(*((near + far) / 2 for near, far in zip(two.boxes[0][:2], two.boxes[0][2:]))) for one, two in ((self, other), (other, self)))


def find_cells(gray, rules, letters):
    """Gives the cells with text, row by row. `letters` tells how high its lines are."""
    boxes = [
        box
        for box in _enclosed(rules)
        if box[2] - box[0] >= _SMALLEST_SIDE and _SMALLEST_SIDE <= box[3] - box[1] <= 2 * _LINES * max(letters, _SMALLEST_SIDE)
    ]
    if not _FEWEST_CELLS <= len(boxes) <= _MOST_CELLS:
        return []
    cells, tables, row, lowest = [], [], None, -_SMALLEST_SIDE
    for box in sorted(boxes, key=lambda box: box[1]):
        if box[1] > lowest + _SMALLEST_SIDE:
            tables.append([])
        if row is None or box[1] > row + _SMALLEST_SIDE / 2:
            row = box[1]
        lowest = max(lowest, box[3])
        tables[-1].append((row, box))
    for members in tables:
        table = DrawnTable()
        columns = []
        for left in sorted({box[0] for _, box in members}):
            if not columns or left - columns[-1] > _SMALLEST_SIDE:
                columns.append(left)
        for row, boxes in _join_characters(gray, sorted(members), letters):
            boxes = [box for box in boxes if _has_text(gray.crop(box))]
            if boxes:
                cells.append(Cell(boxes, (table, bisect.bisect_right(columns, boxes[0][0]), row)))
    return cells


def find_forms(gray, rules, letters):
    """Gives the cells of forms with a box for each character, whose lines are as short as that."""
    down, across = _find_rules(gray, max(_SMALLEST_SIDE, round(_BOX_HEIGHT * letters)))
    return [cell for cell in find_cells(gray, rules | down | across, letters) if len(cell.boxes) > 1]


def _has_text(picture):
    darkest, lightest = picture.getextrema()
    return lightest - darkest > _CONTRAST


def _join_characters(gray, members, letters):
    """Gives rows with the boxes of each cell. As many narrow ones beside each other have one character each."""

    def has_digit(box):
        start, end = _extent(gray.crop(box))
        return end - start < 0.7 * letters + 4

    groups = []
    for row, box in members:
        width, height = box[2] - box[0], box[3] - box[1]
        is_narrow = height < _HIGHEST_BOX * letters and (width < 1.3 * height or has_digit(box))
        last = groups[-1] if groups else None
        # Some are drawn apart.
        is_near = last and box[0] - last[1][-1][2] < max(_SMALLEST_SIDE, (box[2] - box[0]) / 2)
        if last and is_narrow and last[2] and last[0] == row and is_near:
            last[1].append(box)
        else:
            groups.append((row, [box], is_narrow))
    for row, boxes, _ in groups:
        yield from [(row, boxes)] if len(boxes) >= _CHARACTERS else ((row, [box]) for box in boxes)


class Sheet:
    """
    Cells one below the other, which Tesseract reads without losing or mixing any. Characters from boxes of their own
    stand side by side.
    """

    def __init__(self, gray, cells, space):
        from PIL import Image

        # Where each cell begins, and for each of its parts, where that begins and how far it was moved to the left.
        self._tops, self._cells, self._parts = [], [], []
        pieces, top = [], _MARGIN
        for cell in cells:
            left, parts = _MARGIN, []
            for box in cell.boxes:
                picture = gray.crop(box)
                start, end = _extent(picture) if len(cell.boxes) > 1 else (0, picture.width)
                pieces.append((picture.crop((start, 0, end, picture.height)), (left, top)))
                parts.append((left, left - box[0] - start))
                left += end - start + space
            self._tops.append(top)
            self._cells.append(cell)
            self._parts.append(parts)
            top += max(box[3] - box[1] for box in cell.boxes) + _MARGIN
        size = max(left + picture.width for picture, (left, _) in pieces) + _MARGIN, top
        self.picture = Image.new("L", size, 255)
        for picture, place in pieces:
            self.picture.paste(picture, place)

    def origin(self, boxes):
        """Gives the cell that boxes on the sheet come from, and where they are in the picture."""
        middle = sum(box[1] + box[3] for box in boxes) / 2 / len(boxes)
        index = max(0, bisect.bisect_right(self._tops, middle) - 1)
        cell, parts = self._cells[index], self._parts[index]
        down = cell.boxes[0][1] - self._tops[index]
        places = []
        for left, top, right, bottom in boxes:
            _, moved = parts[max(0, bisect.bisect_right(parts, ((left + right) / 2,)) - 1)]
            places.append((left - moved, top + down, right - moved, bottom + down))
        return cell, places


def _extent(picture):
    """From where to where something stands in it, with some space."""
    box = picture.point([255] * 160 + [0] * 96).getbbox()
    return (max(0, box[0] - 2), min(picture.width, box[2] + 2)) if box else (0, picture.width)


def sheets_of(gray, cells, space=0):
    """`space` is put between characters from boxes of their own."""
    start, height = 0, 0
    for index, cell in enumerate(cells):
        height += cell.boxes[0][3] - cell.boxes[0][1] + _MARGIN
        if height >= _SHEET_HEIGHT or index == len(cells) - 1:
            yield Sheet(gray, cells[start : index + 1], space)
            start, height = index + 1, 0
