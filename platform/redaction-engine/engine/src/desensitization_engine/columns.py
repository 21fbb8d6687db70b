"""
What lines say only together. In a cell, a paragraph or a column of a page they end for want of room, and no width tells
where a value ends: all that they may say is read, and a value's own form tells it from chance.
"""

import bisect
import itertools
import re

from .lines import Joined, in_one, lines_of, readings_in_one
from .recognition import merge

_NUMBERS = re.compile(r"[\d \-()+Xx@.]{1,24}")
_MOST_NUMBERS = 40
_MOST_LINES, _LONGEST_VALUE = 5, 40
# What belongs to the same number or code.
_BEFORE, _BEHIND = re.compile(r"(?:\d[-.]?|[A-Za-z])\Z"), re.compile(r"[-.]?\d|[A-Za-z]")


def _values_below(text, recognizer):
    """Where several numbers stand below each other, each in one line or more, and nothing is left over."""
    lines = [(match.span(), _NUMBERS.fullmatch(match[0]) is not None) for match in re.finditer(r"[^\n]+", text)]
    for is_number, group in itertools.groupby(lines, key=lambda line: line[1]):
        places = [place for place, _ in group]
        if not is_number or not 2 < len(places) <= _MOST_NUMBERS:
            continue
        # From the last line up: the values that the lines from there on consist of.
        values = {len(places): []}
        for first in reversed(range(len(places))):
            for last in range(first, min(first + _MOST_LINES, len(places))):
                start, end = places[first][0], places[last][1]
                if last + 1 not in values or end - start > _LONGEST_VALUE:
                    continue
                found = next((each for each in _find(text[start:end], recognizer) if (each.start, each.end) == (0, end - start)), None)
                if found:
                    values[first] = [found._replace(start=start, end=end), *values[last + 1]]
                    break
        if len(values.get(0, ())) > 1:
            yield from values[0]


def _find(text, recognizer):
    for joined, has_gaps in readings_in_one(text):
        for finding in recognizer.find_in_one(joined):
            # Two numbers with a space between them look like one.
            if finding.type != "phone" or not has_gaps:
                yield finding


def _line_at(text, start, end):
    """The whole line, with where that place is in it."""
    first, last = text.rfind("\n", 0, start) + 1, text.find("\n", end)
    return text[first : last if last >= 0 else len(text)], start - first, end - first


def _is_apart(line, start, end, recognizer):
    """Whether what stands there is no part of a longer number or of another value in its line."""
    if line[start].isdigit() and _BEFORE.search(line, 0, start):
        return False
    if line[end - 1].isdigit() and _BEHIND.match(line, end):
        return False
    return not any(each.start <= start and each.end >= end and each.end - each.start > end - start for each in recognizer.find_forms(Joined(line)))


def _find_together(text, recognizer):
    found = [each for each in _find(text, recognizer) if "\n" in text[each.start : each.end].strip()]
    found += (each for each in _values_below(text, recognizer) if "\n" in text[each.start : each.end])
    for finding in merge(found):
        lines = _line_at(text, finding.start, finding.end)[0].split("\n")
        # Two that are whole stand below each other.
        if sum(any(each.type == finding.type for each in recognizer.find_forms(Joined(line))) for line in lines) < 2:
            yield finding._replace(whole=finding.whole or in_one(text[finding.start : finding.end]))


def find_in_columns(fragments, recognizer):
    """Gives findings with their places: a fragment's index, and from where to where, for each line."""
    indexes = {id(fragment): index for index, fragment in enumerate(fragments)}
    for parts in (parts for fragment in fragments for parts in fragment.columns):
        parts = [(indexes[id(fragment)], start, end) for fragment, start, end in parts if id(fragment) in indexes]
        text = "\n".join(fragments[index].text[start:end] for index, start, end in parts)
        if "\n" not in text.strip():
            continue
        starts = [0, *itertools.accumulate(end - start + 1 for _, start, end in parts)]
        for finding in _find_together(text, recognizer):
            places = []
            for start, end in lines_of(text, finding.start, finding.end):
                at = bisect.bisect_right(starts, start) - 1
                index, first, _ = parts[at]
                places.append((index, start - starts[at] + first, end - starts[at] + first))
            if all(_is_apart(*_line_at(fragments[index].text, start, end), recognizer) for index, start, end in places):
                yield finding, places
