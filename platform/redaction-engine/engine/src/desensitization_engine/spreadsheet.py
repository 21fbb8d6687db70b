"""The cells of a workbook, and the values that its formulas leave behind."""

import bisect
import html
import re

from .markup import Node, attribute, escape
from .office_parts import Part, written_out
from .patterns import SHOWS_CURRENCY, is_rounded_card

_REFERENCE = re.compile(
    r"(?:(?:'((?:[^']|'')+)'|([\w.\u0080-\uffff]+))!)?"
    r"(?:\$?([A-Z]{1,3})\$?(\d{1,7})(?::\$?([A-Z]{1,3})\$?(\d{1,7}))?|\$?([A-Z]{1,3}):\$?([A-Z]{1,3})(?![A-Za-z(]))"
)
_CELL = re.compile(r"([A-Z]{1,3})(\d{1,7})")
_TEXT = re.compile(r'"(?:[^"]|"")*"')
_LAST_ROW = 1_048_576
# A longer chain of formulas is cleared as a whole.
_MAX_ROUNDS = 20


_STRING = re.compile(r"<(?:\w+:)?si\b(?:[^>]*/>|[^>]*>(.*?)</(?:\w+:)?si>)", re.DOTALL)
_NUMBER_FORMATS = r"<(?:\w+:)?numFmt\b[^>]*>"
_CELL_STYLES = re.compile(r"<(?:\w+:)?cellXfs\b.*?</(?:\w+:)?cellXfs>", re.DOTALL)
# These have no format of their own in the file.
_USUAL_CURRENCY_FORMATS = frozenset("5 6 7 8 42 44".split())


class SharedStrings(dict):
    """The first cell that shows each string that cells share, and what else they have in common."""

    def __init__(self, strings, styles):
        super().__init__()
        # In forms, each cell of a row has a character of its own, which stands in many of them.
        texts = (re.sub("<[^>]*>", "", match[1] or "") for match in _STRING.finditer(strings))
        characters = ((str(number), html.unescape(text).strip()) for number, text in enumerate(texts))
        self.characters = {number: text for number, text in characters if len(text) == 1}
        formats = {attribute(tag, "numFmtId"): attribute(tag, "formatCode") or "" for tag in re.findall(_NUMBER_FORMATS, styles)}
        self.currencies = {number for number, code in formats.items() if SHOWS_CURRENCY.search(code)}
        self.currencies |= _USUAL_CURRENCY_FORMATS - formats.keys()
        cells = _CELL_STYLES.search(styles)
        tags = re.findall(r"<(?:\w+:)?xf\b[^>]*>", cells[0]) if cells else ()
        self.amount_styles = {str(number) for number, tag in enumerate(tags) if attribute(tag, "numFmtId") in self.currencies}


def _column(letters):
    number = 0
    for letter in letters:
        number = number * 26 + ord(letter) - 64
    return number


class _Cell:
    __slots__ = ("name", "element", "formula", "value", "formula_tag", "value_fragment", "formula_fragment")

    def __init__(self, element):
        self.name = attribute(element.tag, "r")
        self.element = element
        self.formula = self.value = self.formula_tag = self.value_fragment = self.formula_fragment = None


class Sheet(Part):
    """`strings` are shared by all sheets."""

    def __init__(self, source, index, name, is_hidden, strings, people):
        self.name = name
        self.index = index
        self._is_hidden = is_hidden
        self._strings = strings
        self._cell = None
        self.formulas = []
        self._values = {}
        self._shared = None
        super().__init__(source, self.location(None), people=people)
        if is_hidden:
            for fragment in self.fragments:
                fragment.kind = "hidden"

    def location(self, cell):
        location = {"part": "sheet", "index": self.index}
        return {**location, "cell": cell} if cell and _CELL.fullmatch(cell) else location

    def _cells_of(self, cell):
        match = _CELL.fullmatch(cell.name or "")
        return [(self, match[1], int(match[2]))] if match else []

    def add(self, nodes, location=None, kind=None):
        fragment = super().add(nodes, location, kind)
        fragment.cells = self._cells_of(self._cell) if self._cell else ()
        return fragment

    def opened(self, element):
        if element.name == "c":
            self._cell = _Cell(element)
        elif element.name == "f" and self._cell:
            self._cell.formula_tag = element
            self.formulas.append(self._cell)

    def takes_text(self, stack, node):
        name = stack[-1].name if stack else None
        cell = self._cell
        if name not in ("v", "f") or not cell:
            return super().takes_text(stack, node)
        kind = attribute(cell.element.tag, "t")
        if name == "v" and kind == "s" and node.text in self._strings.characters:
            node = Node(node.start, node.end, self._strings.characters[node.text], of="v")
        elif name == "v" and kind == "s":
            shown = self._strings.setdefault(node.text, self.location(cell.name) | {"_hidden": self._is_hidden, "_cells": {}})
            for sheet, column, row in self._cells_of(cell):
                shown["_cells"].setdefault((sheet, column), row)
            return True
        if name == "v" and kind in ("b", "e"):
            return True
        is_number = name == "v" and kind in (None, "n")
        if is_number:
            node.text = written_out(node.text)
        fragment = self.add([node], self.location(cell.name))
        if name == "f":
            cell.formula, cell.formula_fragment = node, fragment
        else:
            cell.value, cell.value_fragment = node, fragment
            if is_number and attribute(cell.element.tag, "s") in self._strings.amount_styles:
                fragment.type = "amount"
            elif is_number and is_rounded_card(node.text):
                fragment.type = "bankCard"
            if cell.formula_tag is None:
                self._values[id(fragment)] = cell
        return True

    def changed_cells(self, edits):
        """Cells whose own value is replaced. A number's cell has to say that it holds text now."""
        for index in edits:
            cell = self._values.get(id(self.fragments[index]))
            if cell:
                self._set_text(cell)
                yield cell.name

    def _set_text(self, cell):
        element = cell.element
        tag = re.sub(r'\st="[^"]*"', "", element.tag)
        self.patch(element.start, element.end, re.sub(r"(/?>)$", r' t="str"\1', tag))

    def drop_formula(self, cell, message):
        """A formula that names what was found can't be kept."""
        self._set_text(cell)
        tag = cell.formula_tag
        end = self.source.index("</", cell.formula.end) if cell.formula else tag.end
        end = self.source.index(">", end) + 1 if cell.formula else end
        self.patch(tag.start, end, "" if cell.value else f"<v>{escape(message)}</v>")
        if cell.value:
            self.patch(cell.value.start, cell.value.end, escape(message))

    def depends(self, cell, changed):
        """Whether a formula was computed from a changed cell. A shared one is written in its first cell only."""
        shared = attribute(cell.formula_tag.tag, "si")
        if shared is None:
            return cell.formula is not None and _depends(cell.formula.text, self.name, changed, False)
        if self._shared is None:
            self._shared = {
                attribute(each.formula_tag.tag, "si"): each for each in reversed(self.formulas) if each.formula
            }
        first = self._shared.get(shared)
        if first is None:
            return True
        columns = set(re.findall(r"[A-Z]+", attribute(first.formula_tag.tag, "ref") or ""))
        return len(columns) > 1 or _depends(first.formula.text, self.name, changed, True)

    def clear_value(self, cell):
        if cell.value:
            self.patch(cell.value.start, cell.value.end, "")


class PivotCache(Part):
    """What a pivot table was computed from, which is a copy of cells. `definition` tells what its fields hold."""

    telling_tag = re.compile(rf"{Part.telling_tag.pattern}|\b(?:min|max)Value=")
    _NUMBERS = ("n@v", "sharedItems@minValue", "sharedItems@maxValue")

    def __init__(self, source, location, strings, people, definition):
        fields = re.findall(r"<(?:\w+:)?cacheField\b[^>]*>", definition)
        self._are_amounts = [attribute(tag, "numFmtId") in strings.currencies for tag in fields]
        self._has_records = source is not definition
        self._field = -1
        super().__init__(source, location, people=people)

    def opened(self, element):
        if element.name == "r":
            self._field = 0
        elif element.name == "cacheField" or (self._has_records and self._field >= 0):
            self._field += 1

    def _is_amount(self):
        return 0 <= self._field < len(self._are_amounts) and self._are_amounts[self._field]

    def is_text(self, element, name, value, tag):
        return (f"{element}@{name}" in self._NUMBERS and self._is_amount()) or super().is_text(element, name, value, tag)

    def takes_attribute(self, node):
        if node.of not in self._NUMBERS:
            return super().takes_attribute(node)
        # Excel takes nothing but numbers there, and each shared one only once.
        node.text = written_out(node.text)
        number = "0" if self._has_records or node.of != "n@v" else str(len(self.fragments))
        node.escape = lambda _: number
        self.add([node]).type = "amount" if self._is_amount() else None
        return True


class _Changed:
    """The cells that no longer hold what formulas were computed from."""

    def __init__(self):
        self._rows = {}

    def add(self, sheet, cell):
        match = _CELL.fullmatch(cell or "")
        if match:
            bisect.insort(self._rows.setdefault(sheet, {}).setdefault(_column(match[1]), []), int(match[2]))

    @property
    def any(self):
        return bool(self._rows)

    def reaches(self, sheet, first, last, top, bottom):
        for column, rows in self._rows.get(sheet, {}).items():
            if first <= column <= last:
                index = bisect.bisect_left(rows, top)
                if index < len(rows) and rows[index] <= bottom:
                    return True
        return False


def _depends(formula, sheet, changed, any_row):
    text = _TEXT.sub('""', formula)
    if "[" in text:
        return True
    for quoted, plain, left, top, right, bottom, first, last in _REFERENCE.findall(text):
        target = quoted.replace("''", "'") or plain or sheet
        if first:
            area = (_column(first), _column(last), 1, _LAST_ROW)
        else:
            area = (_column(left), _column(right or left), int(top), int(bottom or top))
            if any_row:
                area = (*area[:2], 1, _LAST_ROW)
        if changed.reaches(target, *area):
            return True
    # Names and functions such as INDIRECT may lead anywhere.
    return bool(re.search(r"\b(?:INDIRECT|OFFSET)\(", text, re.IGNORECASE))


def settle_formulas(sheets, edits_of, changed_strings, message, report):
    """
    Removes formulas that name a finding, and the stored results of those that were computed from one.
    Gives whether any formula was removed.
    """
    changed = _Changed()
    for sheet in sheets:
        for cell in sheet.changed_cells(edits_of(sheet)):
            changed.add(sheet.name, cell)
    for sheet_name, cell in changed_strings:
        changed.add(sheet_name, cell)

    def forget(sheet, cell):
        edits = edits_of(sheet)
        for index in [each for each in edits if sheet.fragments[each] in (cell.formula_fragment, cell.value_fragment)]:
            del edits[index]
        changed.add(sheet.name, cell.name)

    waiting, dropped, cleared = [], 0, 0
    for sheet in sheets:
        edited = {id(sheet.fragments[index]) for index in edits_of(sheet)}
        named = [cell for cell in sheet.formulas if id(cell.formula_fragment) in edited]
        shared = {attribute(cell.formula_tag.tag, "si") for cell in named} - {None}
        for cell in sheet.formulas:
            if cell in named or attribute(cell.formula_tag.tag, "si") in shared:
                forget(sheet, cell)
                sheet.drop_formula(cell, message)
                report.add_issue("formula-removed", sheet.location(cell.name))
                dropped += 1
            elif id(cell.value_fragment) in edited:
                forget(sheet, cell)
                sheet.clear_value(cell)
                cleared += 1
            else:
                waiting.append((sheet, cell))

    rounds = 0
    while waiting and changed.any:
        rounds += 1
        reached, kept = [], []
        for sheet, cell in waiting:
            is_reached = rounds > _MAX_ROUNDS or sheet.depends(cell, changed)
            (reached if is_reached else kept).append((sheet, cell))
        if not reached:
            break
        waiting = kept
        for sheet, cell in reached:
            sheet.clear_value(cell)
            changed.add(sheet.name, cell.name)
        cleared += len(reached)
    if cleared or dropped:
        report.warnings.add("formula-cache-cleared")
        report.adjust("clearedFormulaCount", cleared + dropped)
    return dropped > 0
