"""
What lines say only together. In a cell, a paragraph or a column of a page they end for want of room, and no width tells
where a value ends: all that they may say is read, and a value's own form tells it from chance.
"""

import bisect
import itertools
import re

from .lines import Joined, are_full, in_one, lines_of, readings_in_one, width_of
from .patterns import HAN, to_half_width
from .recognition import merge

_NUMBERS = re.compile(r"[\d \-()+Xx@.]{1,24}")
_DIGITS = re.compile(r"[\d\s\-()+Xx]+")
_MOST_NUMBERS = 40
_HAN = re.compile(f"[{HAN}]")
_INSTITUTIONS = tuple("集团 银行 大学 学院 医院 中学 小学 协会".split())
_MOST_LINES, _LONGEST_VALUE = 5, 40
_MAIL_BREAKS, _UNIT = frozenset("-._+@"), re.compile(r".[^\w\n]*")
# How much of a column's width a full line takes: letters are of different widths, which not all formats tell.
_FULL, _FULL_IN_LETTERS = 0.98, 0.7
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


def _is_beside(fragments, places):
    """Whether it begins in another column than it goes on in."""
    for (index, start, _), (other, following, _) in itertools.pairwise(places):
        text = fragments[index].text
        begins = [at for at in fragments[index].below if text.rfind("\n", 0, start) + 1 < at <= start]
        if begins and index == other:
            below = fragments[index].below[max(begins)]
            if following < below and "\n" not in text[following:below]:
                return True
    return False


def _line_at(text, start, end):
    """The whole line, with where that place is in it."""
    first, last = text.rfind("\n", 0, start) + 1, text.find("\n", end)
    return text[first : last if last >= 0 else len(text)], start - first, end - first


def _is_among_numbers(text, start, end):
    """Whether it is one of several numbers below each other, which only say something where nothing is left over."""
    if not _DIGITS.fullmatch(text, start, end):
        return False
    first, last = text.rfind("\n", 0, start), text.find("\n", end)
    before = text[text.rfind("\n", 0, max(0, first)) + 1 : max(0, first)]
    after = re.match("[^\n]*", text[last + 1 :])[0] if last >= 0 else ""
    return any(map(_NUMBERS.fullmatch, (before, after)))


def _is_apart(line, start, end, recognizer):
    """Whether what stands there is no part of a longer number or of another value in its line."""
    if line[start].isdigit() and _BEFORE.search(line, 0, start):
        return False
    if line[end - 1].isdigit() and _BEHIND.match(line, end):
        return False
    return not any(each.start <= start and each.end >= end and each.end - each.start > end - start for each in recognizer.find_forms(Joined(line)))


def _is_institution(text, finding):
    """Words below each other may seem to be one, as those of a timetable with "大学英语" in it."""
    is_part = _HAN.match(to_half_width(text[finding.end : finding.end + 1]))
    return not is_part and are_full(_line_at(text, finding.start, finding.end)[0])


def _own_lines(text, finding, recognizer, measure, full):
    """
    An address of mail may stand below a word such as "Staff 980" or above one, which would pass for a part of it. Where it
    really goes on in the next line, it ends in a sign like "-", or no letter more would fit.
    """
    at = text.find("@", finding.start, finding.end)
    if finding.type != "email" or at < 0:
        return finding
    room = max(measure(*line.span()) for line in re.finditer(r"[^\n]+", text)) * full

    def is_end(position):
        if text[position - 1].islower() and text[position + 1].isupper():
            return True
        # No line begins with a point.
        following = _UNIT.match(text, position + 1)
        is_full = following and measure(text.rfind("\n", 0, position) + 1, position) + measure(*following.span()) >= room
        return not is_full and text[position - 1] not in _MAIL_BREAKS

    ends = [match.start() for match in re.finditer("\n", text[: finding.end]) if match.start() >= finding.start and is_end(match.start())]
    start = max((each + 1 for each in ends if each < at), default=finding.start)
    end = min((each for each in ends if each > at), default=finding.end)
    is_whole = any(each.type == "email" and each.end - each.start == end - start for each in _find(text[start:end], recognizer))
    return finding._replace(start=start, end=end, whole="") if is_whole else finding


def _find_together(text, recognizer, measure, full):
    found = [
        each
        for each in _find(text, recognizer)
        if "\n" in text[each.start : each.end].strip() and not _is_among_numbers(text, each.start, each.end)
    ]
    found += (each for each in _values_below(text, recognizer) if "\n" in text[each.start : each.end])
    found = [each for each in found if each.type != "organization" or not each.whole.endswith(_INSTITUTIONS) or _is_institution(text, each)]
    for finding in (_own_lines(text, each, recognizer, measure, full) for each in merge(found)):
        lines = _line_at(text, finding.start, finding.end)[0].split("\n")
        # Two that are whole stand below each other.
        if sum(any(each.type == finding.type for each in recognizer.find_forms(Joined(line))) for line in lines) < 2:
            said = text[finding.start : finding.end]
            yield finding._replace(whole=finding.whole or (re.sub(r"\s", "", said) if finding.type == "email" else in_one(said)))


def find_in_columns(fragments, recognizer):
    """Gives findings with their places: a fragment's index, and from where to where, for each line."""
    indexes = {id(fragment): index for index, fragment in enumerate(fragments)}
    for parts in (parts for fragment in fragments for parts in fragment.columns):
        parts = [(indexes[id(fragment)], start, end) for fragment, start, end in parts if id(fragment) in indexes]
        text = "\n".join(fragments[index].text[start:end] for index, start, end in parts)
        if "\n" not in text.strip():
            continue
        starts = [0, *itertools.accumulate(end - start + 1 for _, start, end in parts)]

        def place(start, end, parts=parts, starts=starts):
            at = bisect.bisect_right(starts, start) - 1
            index, first, _ = parts[at]
            return index, start - starts[at] + first, end - starts[at] + first

        def measure(start, end, text=text, place=place):
            index, first, last = place(start, end)
            return fragments[index].measure(first, last)

        is_measured = all(fragments[index].measure for index, _, _ in parts)
        look = (measure, _FULL) if is_measured else (lambda start, end, text=text: width_of(text[start:end]), _FULL_IN_LETTERS)
        for finding in _find_together(text, recognizer, *look):
            places = [place(*line) for line in lines_of(text, finding.start, finding.end)]
            if not _is_beside(fragments, places) and all(_is_apart(*_line_at(fragments[index].text, start, end), recognizer) for index, start, end in places):
                yield finding, places
