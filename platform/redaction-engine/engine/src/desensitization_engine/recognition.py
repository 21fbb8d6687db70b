"""What is to be replaced in a text, by the workspace's policy and rules."""

import re
import time
import urllib.parse
from typing import NamedTuple

from .labels import find_accounts
from .lines import Joined
from .patterns import CODE_OF_CARD, PATTERNS, find_boxed_cards, to_half_width
from .rules import RuleSet

NAME_TYPES = ("person", "address", "organization")
# Logs and the like are read without loading what finds names.
_MAY_NAME = re.compile(r"[^\x00-\x7f]|[A-Z][^ \n]{0,40} (?:[a-z]+ ){0,2}[A-Z]|[Nn]ame|NAME")


class Finding(NamedTuple):
    start: int
    end: int
    type: str
    strategy: str
    replacement: str | None = None
    # Found only because the same text was recognised elsewhere.
    review: bool = False
    # What it says, if that is known; in the end, nothing in all but the first of the lines or cells over which it goes.
    whole: str = ""


def merge(findings):
    """Findings that overlap become one, of the longest one's type, so that nothing between them stays."""
    merged = []
    for finding in sorted(findings, key=lambda each: (each.start, -each.end)):
        last = merged[-1] if merged else None
        if last is None or finding.start >= last.end:
            merged.append(finding)
        elif finding.end > last.end:
            longest = max(last, finding, key=lambda each: each.end - each.start)
            merged[-1] = longest._replace(start=last.start, end=finding.end, whole="")
    return merged


class Recognizer:
    def __init__(self, policy, rules, load_names, performance):
        started = time.perf_counter()
        self._strategy = policy.get("strategy") or "mask"
        self._strategies = {
            name: strategy for name, strategy in (policy.get("types") or {}).items() if strategy != "off"
        }
        self._rules = RuleSet(rules)
        self._load_names = load_names if any(name in self._strategies for name in NAME_TYPES) else None
        self._performance = performance
        performance.add("ruleBuildMs", started)

    def strategy(self, name):
        """Nothing for a type that is switched off."""
        return self._strategies.get(name)

    def is_apart(self, text, start, end):
        """Whether what stands there may be a name of its own, and is no part of other words."""
        return text[start:end].isascii() or self._load_names is None or self._load_names().is_apart(text, start, end)

    def _find_names(self, fragments):
        names = self._load_names()
        started = time.perf_counter()
        found = names.find_all(fragments)
        self._performance.add("nerMs", started)
        self._performance.count("nerCalls")
        self._performance.count("nerCharacters", sum(len(text) for text, _ in fragments))
        return found

    def find(self, text):
        return self.find_all([(Joined(text), ())])[0]

    def find_all(self, fragments):
        """Gives the findings of each of many joined texts, which come with their cells in tables."""
        plain = [(text.plain, cells) for text, cells in fragments]
        has_names = self._load_names and any(_MAY_NAME.search(text) for text, _ in plain)
        names = self._find_names(plain) if has_names else [()] * len(plain)
        found = [self._find(text, places) for (text, _), places in zip(fragments, names)]
        if strategy := self._strategies.get("bankCard"):
            # Joined cells would move the others away from their headings.
            for index, start, end in find_accounts([(to_half_width(text.original), cells) for text, cells in fragments]):
                found[index] = merge([*found[index], Finding(start, end, "bankCard", strategy)])
        return found

    def find_parted_names(self, fragments):
        """Gives findings with the fragments in which they are. Alone, first names are words as well."""
        strategy = self._strategies.get("person")
        if strategy and any("姓" in text for text, _ in fragments):
            for index, start, end in self._load_names().find_parted(fragments):
                yield index, Finding(start, end, "person", strategy, whole=fragments[index][0][start:end].strip())

    def _find(self, text, names):
        found = self.find_forms(text)
        for start, end, name in names:
            strategy = self._strategies.get(name)
            place = text.place(start, end)
            if strategy and text.is_whole(*place):
                found.append(Finding(*place, name, strategy))
        return merge(found)

    def find_forms(self, text):
        """Gives numbers and whatever rules say, which are sought in each line and cell, and in what they form together."""
        apart = text.apart
        # What is the same is only translated once.
        found = [*self._find_forms(apart, text.plain if apart == text.text else to_half_width(apart))]
        if text.is_changed:
            for finding in self._find_forms(text.text, text.plain):
                start, end = text.place(finding.start, finding.end)
                found.append(finding._replace(start=start, end=end))
        return [*self._find_boxed_cards(text, found), *found]

    def find_in_one(self, text):
        """What a joined text says as a whole, with where that stands in the original; without people's names."""
        found = [*self._find_forms(text.text, text.plain)]
        if self._load_names and _MAY_NAME.search(text.plain):
            strategies = self._strategies
            found += (Finding(*place, name, strategies[name]) for *place, name in self._load_names().find_places(text.plain) if name in strategies)
        for finding in found:
            start, end = text.place(finding.start, finding.end)
            yield finding._replace(start=start, end=end, whole=finding.whole or text.plain[finding.start : finding.end])

    def _find_boxed_cards(self, text, found):
        strategy = self._strategies.get("bankCard")
        for row, places in text.rows_of_boxes() if strategy else ():
            for first, last, card in find_boxed_cards(row):
                start, end = places[first], places[last - 1] + 1
                if not any(other.start <= start and other.end >= end and other.type != "bankCard" for other in found):
                    # Its code goes with it, and a mask would show that in place of the last digits.
                    yield Finding(start, end, "bankCard", strategy, whole=card)

    def _find_forms(self, text, plain):
        for start, end, rule in self._rules.find(text):
            strategy = self._strategy if rule.get("strategy") in (None, "inherit") else rule["strategy"]
            yield Finding(start, end, rule.get("type") or "custom", strategy, rule.get("replacement"))
        for name, recognize in PATTERNS.items():
            strategy = self._strategies.get(name)
            if strategy:
                for start, end in recognize(plain):
                    code = CODE_OF_CARD.match(plain, end) if name == "bankCard" else None
                    whole = plain[start:end] if code else ""
                    if name == "email" and "%" in plain[start:end]:
                        # The same as outside of a link.
                        whole = urllib.parse.unquote(plain[start:end].replace("%25", "%"))
                    yield Finding(start, code.end() if code else end, name, strategy, whole=whole)
