"""The lines that draw tables in pictures, and the cells between them."""

import bisect

_RULE_LENGTH, _RULE_WIDTH = 70, 7
# Cells are sought in a smaller picture, in which a scan's rules have no gaps.
_STEP = 3
_SMALLEST_SIDE = 12
_MARGIN = 14
# Tesseract takes no picture that is higher than 32,767 pixels.
_SHEET_HEIGHT = 12_000
_FEWEST_CELLS = 4
# Higher ones hold paragraphs, pictures or whole pages.
_LINES = 7
# Between text and paper.
_CONTRAST = 48


def _runs(ink, length):
    """Keeps the parts of each column's ink that are at least so long."""
    import numpy

    if len(ink) < length:
        return numpy.zeros_like(ink)
    sums = numpy.cumsum(numpy.pad(ink, ((1, 0), (0, 0))), axis=0, dtype=numpy.int32)
    starts = sums[length:] - sums[:-length] == length
    covered = numpy.cumsum(numpy.pad(starts, ((1, length - 1), (0, 0))), axis=0, dtype=numpy.int32)
    return covered[1:] - numpy.pad(covered, ((length, 0), (0, 0)))[: len(ink)] > 0


def without_rules(gray):
    """A table's lines look like letters, or join its cells. Gives the picture without them, and where they were."""
    import numpy
    from PIL import Image, ImageFilter

    picture = numpy.array(gray)
    ink = numpy.array(gray.filter(ImageFilter.BoxBlur(12))).astype(numpy.int16) - picture > 24
    found = numpy.zeros_like(ink)
    for pixels, marks, all_rules in ((picture, ink, found), (picture.T, ink.T, found.T)):
        rules = _runs(marks, _RULE_LENGTH)
        # The strokes of large letters are thicker.
        rules &= ~_runs(rules.T, _RULE_WIDTH).T
        all_rules |= rules
        for side in (-1, 1):
            rules |= numpy.roll(rules, side, axis=1)
        beside = numpy.maximum(numpy.roll(pixels, _RULE_WIDTH, axis=1), numpy.roll(pixels, -_RULE_WIDTH, axis=1))
        pixels[rules] = beside[rules]
    return Image.fromarray(picture), found


def _enclosed(rules):
    """Gives the rectangles that rules enclose, in no order."""
    import numpy

    height, width = (side // _STEP for side in rules.shape)
    marks = rules[: height * _STEP, : width * _STEP].reshape(height, _STEP, width, _STEP).any(axis=(1, 3))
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


class Cell:
    __slots__ = ("box", "place")

    def __init__(self, box, place):
        self.box = box
        # The table, the column and the row.
        self.place = place

    def holds(self, x, y):
        left, top, right, bottom = self.box
        return left <= x < right and top <= y < bottom


def find_cells(gray, rules, letters):
    """Gives the cells with text, row by row. `letters` tells how high its lines are."""
    boxes = [
        box
        for box in _enclosed(rules)
        if box[2] - box[0] >= _SMALLEST_SIDE and _SMALLEST_SIDE <= box[3] - box[1] <= 2 * _LINES * max(letters, _SMALLEST_SIDE)
    ]
    if len(boxes) < _FEWEST_CELLS:
        return []
    cells, tables, row, lowest = [], [], None, -_SMALLEST_SIDE
    for box in sorted(boxes, key=lambda box: box[1]):
        if box[1] > lowest + _SMALLEST_SIDE:
            tables.append([])
        if row is None or box[1] > row + _SMALLEST_SIDE / 2:
            row = box[1]
        lowest = max(lowest, box[3])
        tables[-1].append((row, box))
    for table, members in enumerate(tables):
        columns = []
        for left in sorted({box[0] for _, box in members}):
            if not columns or left - columns[-1] > _SMALLEST_SIDE:
                columns.append(left)
        for row, box in sorted(members):
            darkest, lightest = gray.crop(box).getextrema()
            if lightest - darkest > _CONTRAST:
                cells.append(Cell(box, (table, bisect.bisect_right(columns, box[0]), row)))
    return cells


def stack(gray, cells):
    """
    Gives sheets with one cell below the other, which Tesseract reads without losing or mixing any: for each, the
    picture, and from where its cells come, by where they begin.
    """
    from PIL import Image

    groups, height = [], _SHEET_HEIGHT
    for cell in cells:
        if height >= _SHEET_HEIGHT:
            groups.append([])
            height = _MARGIN
        groups[-1].append((height, cell))
        height += cell.box[3] - cell.box[1] + _MARGIN
    for group in groups:
        last = group[-1][1].box
        size = max(cell.box[2] - cell.box[0] for _, cell in group) + 2 * _MARGIN, group[-1][0] + last[3] - last[1] + _MARGIN
        sheet = Image.new("L", size, 255)
        for top, cell in group:
            sheet.paste(gray.crop(cell.box), (_MARGIN, top))
        yield sheet, group


def cell_at(group, y):
    """Which cell stands there on a sheet, and by how much it was moved."""
    top, cell = group[max(0, bisect.bisect_right(group, y, key=lambda entry: entry[0]) - 1)]
    return cell, cell.box[0] - _MARGIN, cell.box[1] - top
