"""Tables without rules: only white space parts their cells."""

import re

from .labels import is_label
from .ruled_tables import Cell, DrawnTable

# In heights of letters: between columns, from one row to the next, and the highest line.
_GUTTER, _FURTHEST_ROW, _HIGHEST = 0.6, 4, 2.2
_LOWEST, _WIDEST_CHARACTER, _SPACE, _STAIN = 0.4, 1.3, 0.35, 0.2
# How much closer to each other than rows are the lines of one.
_CLOSER = 0.3
_FEWEST_ROWS, _FEWEST_COLUMNS = 4, 3
_CONTRAST = 40
# What lists have in most of their rows, and texts in columns don't.
_TELLING = re.compile(r"\d{6}|@|\d\.\d\d\b")


def _stretches(marks):
    """Gives from where to where there are some."""
    import numpy

    edges = numpy.flatnonzero(numpy.diff(numpy.concatenate(([0], marks, [0])).astype(numpy.int8))).tolist()
    return [*zip(edges[::2], edges[1::2])]


def _join(stretches, gap):
    joined = []
    for start, end in stretches:
        if joined and start - joined[-1][1] < gap:
            joined[-1] = joined[-1][0], end
        else:
            joined.append((start, end))
    return joined


def _parts_of(marks, letters):
    """Gives from where to where something stands in a line, but for stains."""
    words = _join(_stretches(marks), _SPACE * letters)
    return _join([(start, end) for start, end in words if end - start > _STAIN * letters], _GUTTER * letters)


def _unite(columns, parts, letters):
    """
    Gives the columns that hold another row's parts as well, or nothing if two of them would become one. Characters of
    a name with a wide space seem to be columns.
    """
    united = []
    for start, end, is_column in sorted([*((*each, True) for each in columns), *((*each, False) for each in parts)]):
        widths = [end - start] if is_column else []
        if united and start - united[-1][1] < _GUTTER * letters:
            first, last, others = united[-1]
            united[-1] = first, max(last, end), others + widths
        else:
            united.append((start, end, widths))
    is_joined = any(len(widths) > 1 and max(widths) > _WIDEST_CHARACTER * letters for *_, widths in united)
    return None if is_joined else [(start, end) for start, end, _ in united]


class Row:
    """A line across the page. `parts` tells from where to where something stands in it, and `signs` what was read where."""

    def __init__(self, top, bottom, parts, signs):
        self.top = top
        self.bottom = bottom
        self.parts = parts
        self.texts = ["".join(sign for sign, x in signs if start <= x < end) for start, end in parts]
        # Two characters may be set as wide as four.
        self.has_heading = any(map(is_label, [*self.texts, *map("".join, zip(self.texts, self.texts[1:]))]))
        self.is_telling = any(map(_TELLING.search, self.texts))


def _rows_of(page, lines, letters):
    import numpy
    from PIL import ImageFilter

    page = page.filter(ImageFilter.MedianFilter(3))
    ink = numpy.array(page.filter(ImageFilter.BoxBlur(12))).astype(numpy.int16) - numpy.array(page) > _CONTRAST
    signs = [(sign, (box[0] + box[2]) / 2, (box[1] + box[3]) / 2) for line in lines for sign, box in zip(line.text, line.boxes) if not sign.isspace()]
    for top, bottom in _stretches(ink.any(axis=1)):
        if bottom - top > _LOWEST * letters:
            parts = _parts_of(ink[top:bottom].any(axis=0), letters) if bottom - top < _HIGHEST * letters else []
            yield Row(top, bottom, parts, [(sign, x) for sign, x, y in signs if top <= y < bottom])


def find_open_cells(page, lines, letters):
    """Gives the cells with text, row by row. `lines` are what was read outside of tables with rules."""
    return cells_among([*_rows_of(page, lines, letters)], page.size, letters) if letters else []


def cells_among(rows, size, letters):
    """Texts in columns look like tables, too, but have neither a heading for names nor numbers in most lines."""
    cells, first = [], 0
    while first < len(rows):
        columns, last = rows[first].parts, first
        while len(columns) > 1 and last + 1 < len(rows) and rows[last + 1].top - rows[last].bottom < _FURTHEST_ROW * letters:
            united = rows[last + 1].parts and _unite(columns, rows[last + 1].parts, letters)
            if not united:
                break
            columns, last = united, last + 1
        found = rows[first : last + 1]
        is_list = len(columns) >= _FEWEST_COLUMNS and 2 * sum(row.is_telling for row in found) > len(found)
        if len(found) < _FEWEST_ROWS or not (is_list or found[0].has_heading):
            first += 1
            continue
        cells += _cells_of(size, found, columns, letters)
        first = last + 1
    return cells


def _join_lines(lines, columns, letters):
    """Gives the rows of a table, some of whose cells have several lines."""
    gaps = [after.top - before.bottom for before, after in zip(lines, lines[1:])]
    usual = sorted(gaps)[len(gaps) * 9 // 10]
    rows = [[lines[0]]]
    for gap, before, line in zip(gaps, lines, lines[1:]):
        is_full = len(before.parts) == len(line.parts) == len(columns)
        if gap < usual - _CLOSER * letters and not is_full:
            rows[-1].append(line)
        else:
            rows.append([line])
    return [(row[0].top, row[-1].bottom, [start for line in row for start, _ in line.parts]) for row in rows]


def _cells_of(size, lines, columns, letters):
    table = DrawnTable()
    rows = _join_lines(lines, columns, letters)
    margin = round(letters / 2)
    sides = [
        max(0, columns[0][0] - margin),
        *((end + start) // 2 for (_, end), (start, _) in zip(columns, columns[1:])),
        min(size[0], columns[-1][1] + margin),
    ]
    ends = [0, *((bottom + top) // 2 for (_, bottom, _), (top, _, _) in zip(rows, rows[1:])), size[1]]
    for (top, bottom, starts), above, below in zip(rows, ends, ends[1:]):
        top, bottom = max(above, top - margin), min(below, bottom + margin)
        for column, (left, right) in enumerate(zip(sides, sides[1:])):
            if any(left <= start < right for start in starts):
                yield Cell([(left, top, right, bottom)], (table, column, top))
