"""
What stands below each other on a page, which says of no text where it belongs: lines that are far apart, those of
neighbours that were run together, and what goes on at the top of the next page.
"""

import itertools
import math
import re

from .patterns import HAN

# Where a neighbour may begin: at a word, or at an address of mail that touches what is beside it.
_START = re.compile(rf"(?<!\S)\S|(?<=[\d{HAN}])[A-Za-z](?=[\w.+-]*(?:[@\s]|\Z))", re.ASCII)
# A number with its groups, or a word.
_FIRST = re.compile(r"[\d+(][\d+() -]*(?!\S)|\S+")
_PAGE_NUMBER = re.compile(r"(?<!\d)\d{1,4}(?!\d)")
# In heights of letters.
_FURTHEST_LINE = 3
_MAX_REPEATED = 4
# How much further apart than its lines a cell is from the next one, differs.
_TOLERANCES = 1, 3


class Piece:
    """A line from one of its words on."""

    __slots__ = ("fragment", "start", "end", "cut", "left", "foot", "size", "above", "below")

    def __init__(self, fragment, start, end, left, foot, size):
        self.fragment = fragment
        self.start = start
        self.end = end
        # Where its neighbour may begin.
        self.cut = end
        self.left = left
        self.foot = foot
        self.size = size
        self.above = self.below = None

    @property
    def text(self):
        return self.fragment.text[self.start : self.end]

    @property
    def gap(self):
        return self.below.foot - self.foot if self.below else math.inf


class _Edges:
    """The last piece that begins at each place across a page."""

    def __init__(self, slack):
        self._slack = slack
        self._pieces = {}

    def add(self, piece):
        self._pieces[round(piece.left / self._slack)] = piece

    def at(self, piece):
        """Where there are any at the same place."""
        key = round(piece.left / self._slack)
        return [each for each in (key - 1, key, key + 1) if each in self._pieces]

    def take(self, piece):
        """The lowest one at the same place."""
        found = self.at(piece)
        return self._pieces.pop(max(found, key=lambda at: self._pieces[at].foot)) if found else None


def pieces_of(fragment, start, end, look):
    """`look` tells of a place in the fragment's text where that begins, its foot and its size, if it runs across."""
    for match in _START.finditer(fragment.text, start, end):
        if place := look(match.start()):
            yield Piece(fragment, match.start(), end, *place)


def _link(pieces, across, down):
    """Links each with the next one below that begins at the same place, and tells it where its neighbours begin."""
    edges, lines = _Edges(across), {}
    for piece in sorted(pieces, key=lambda piece: piece.foot):
        above = edges.take(piece)
        if above and down < piece.foot - above.foot < _FURTHEST_LINE * piece.size:
            above.below, piece.above = piece, above
            if above.fragment is piece.fragment:
                piece.fragment.below[above.start] = piece.start
        edges.add(piece)
    for piece in pieces:
        lines.setdefault((id(piece.fragment), piece.end), []).append(piece)
    for line in lines.values():
        cut = line[0].end
        for piece in reversed(line):
            piece.cut = cut
            if piece.above or piece.below:
                cut = piece.start


def _run(piece, slack):
    """The lines that may be one text with this one: they are as near as any around them, while cells are further apart."""

    def goes_on(piece):
        return piece.below and piece.gap <= min(piece.below.gap, piece.above.gap if piece.above else math.inf) + slack

    while piece.above and goes_on(piece.above):
        piece = piece.above
    run = [piece]
    while goes_on(run[-1]):
        run.append(run[-1].below)
    return run


def _outermost(pieces, others, across, down, is_end):
    """
    Gives what stands last or first on a page at each place across it. Lines that stand on the other page as well are its
    heads and feet, or the last words of cells that are the same: those next to the page's own lines count, too.
    """
    known = {_PAGE_NUMBER.sub("", piece.text).strip() for piece in others}
    rows, foot = [], -math.inf
    for piece in sorted(pieces, key=lambda piece: piece.foot):
        if piece.foot - foot > down:
            rows.append([])
        rows[-1].append(piece)
        foot = piece.foot
    if is_end:
        rows.reverse()
    edges, repeated, found = _Edges(across), [], []
    for row in rows:
        texts = [_PAGE_NUMBER.sub("", piece.text).strip() for piece in row]
        if all(text and text in known for text in texts):
            repeated.append(row)
            continue
        if not found:
            found += itertools.chain(*repeated[-_MAX_REPEATED:])
        for piece in row:
            if not edges.at(piece):
                edges.add(piece)
                found.append(piece)
    return found


def _go_on(before, following, across, down):
    """Gives what stands last on a page, with what stands first on the next one at the same place."""
    ends = {}
    for piece in _outermost(before, following, across, 2 * down, True):
        ends.setdefault(round(piece.left / across), []).append(piece)
    for piece in _outermost(following, before, across, 2 * down, False):
        key = round(piece.left / across)
        for end in itertools.chain(*(ends.get(at, ()) for at in (key - 1, key, key + 1))):
            for slack in (down, 2 * down):
                above, run = _run(end, slack), _run(piece, slack)
                # Above it stands what each page has.
                yield [*above[: above.index(end) + 1], *run[run.index(piece) :]]


def _readings(run):
    """
    Places of its lines: as a whole, without neighbours that have lines of their own, and without any. What is a whole
    fragment is read anyway.
    """
    fragment = run[0].fragment
    is_known = all(piece.fragment is fragment and (piece.start == 0 or fragment.text[piece.start - 1] == "\n") for piece in run)
    known = [[piece.end for piece in run]] if is_known else []
    for ends in ([piece.end for piece in run], [piece.cut for piece in run], [piece.start + _FIRST.match(piece.text).end() for piece in run]):
        if ends not in known:
            known.append(ends)
            yield [(piece.fragment, piece.start, end) for piece, end in zip(run, ends)]


def _add(runs):
    for run in runs:
        # Each in a box of its own, they are read in their rows.
        if len(run) > 1 and any(len(piece.text) > 1 for piece in run):
            run[0].fragment.columns += _readings(run)


def add_columns(pieces, across, down):
    """
    Has a page's fragments know what may be one text with them. So far apart `across` a page may texts begin that are
    meant to begin at the same place, and so much may the distances of a text's lines differ.
    """
    _link(pieces, across, down)
    runs = (_run(piece, times * down) for times in _TOLERANCES for piece in pieces if piece.below)
    _add({(id(run[0]), len(run)): run for run in runs}.values())


def join_pages(pages, across, down):
    """Has them know what may go on from one page to the next. `pages` are lists of pieces with their columns."""
    for before, following in itertools.pairwise(pages):
        runs = _go_on(before, following, across, down)
        _add({tuple(map(id, run)): run for run in runs}.values())
