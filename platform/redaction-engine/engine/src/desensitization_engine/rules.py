"""Rules that administrators and members write: words, and expressions in Python's syntax."""

import contextlib
import faulthandler
import re
import signal
import threading

from .errors import EngineError
from .patterns import to_half_width, to_usual_letters

_TEST_SECONDS = 1.0
_SECONDS = 10.0
_SECONDS_PER_CHARACTER = 2e-6


def _on_alarm(_signal, _frame):
    raise EngineError("RULE_TIMEOUT")


@contextlib.contextmanager
def time_limit(seconds):
    """Ends an expression that goes on for ever. Where it can't be interrupted, the process ends."""
    if hasattr(signal, "setitimer") and threading.current_thread() is threading.main_thread():
        previous = signal.signal(signal.SIGALRM, _on_alarm)
        signal.setitimer(signal.ITIMER_REAL, seconds)
        try:
            yield
        finally:
            signal.setitimer(signal.ITIMER_REAL, 0)
            signal.signal(signal.SIGALRM, previous)
    else:
        faulthandler.dump_traceback_later(seconds, exit=True)
        try:
            yield
        finally:
            faulthandler.cancel_dump_traceback_later()


def any_of(texts):
    """An expression that finds any of many texts, the longest first, in one pass."""
    root = {}
    for text in texts:
        node = root
        for character in text:
            node = node.setdefault(character, {})
        node[""] = {}

    def build(node):
        # A chain without branches is written flat, so that long texts don't nest.
        prefix = ""
        while len(node) == 1 and "" not in node:
            ((character, node),) = node.items()
            prefix += re.escape(character)
        branches = [re.escape(character) + build(child) for character, child in node.items() if character]
        if not branches:
            return prefix
        return f"{prefix}(?:{'|'.join(branches)}){'?' if '' in node else ''}"

    return build(root)


def _compile(rule):
    try:
        with time_limit(_TEST_SECONDS):
            # Lines and cells are looked at together, and each is a text of its own.
            return re.compile(to_usual_letters(rule["pattern"]), re.MULTILINE)
    except (re.error, OverflowError, RecursionError, KeyError, TypeError):
        raise EngineError("RULE_REGEX_INVALID") from None


def _samples(pattern):
    """Texts on which an expression that backtracks without end shows it."""
    literals = "".join(dict.fromkeys(re.findall(r"\w", pattern)))[:40]
    for unit in [*literals, literals, "a", "0", " ", "a ", "a0", ".", "-", "中", "a@a."]:
        yield unit * 64 + "\x01"


def validate_rules(rules):
    for rule in rules:
        expression = _compile(rule)
        if expression.match(""):
            raise EngineError("RULE_EMPTY_MATCH")
        with time_limit(_TEST_SECONDS):
            for sample in _samples(rule["pattern"]):
                for _ in expression.finditer(sample):
                    pass


def _as_compared(text):
    return to_half_width(text).lower()


class RuleSet:
    def __init__(self, rules):
        enabled = [rule for rule in rules if rule.get("enabled") is not False]
        self._words = {}
        for rule in enabled:
            if rule.get("kind") != "regex":
                self._words.setdefault(_as_compared(rule["pattern"]), rule)
        self._any_word = re.compile(any_of(self._words), re.IGNORECASE) if self._words else None
        self._expressions = [(_compile(rule), rule) for rule in enabled if rule.get("kind") == "regex"]

    def find(self, text):
        """Gives (start, end, rule)."""
        if self._any_word:
            for match in self._any_word.finditer(to_half_width(text)):
                rule = self._words.get(_as_compared(match[0]))
                if rule:
                    yield (*match.span(), rule)
        text = to_usual_letters(text) if self._expressions else text
        for expression, rule in self._expressions:
            with time_limit(_SECONDS + len(text) * _SECONDS_PER_CHARACTER):
                spans = [match.span() for match in expression.finditer(text)]
            for start, end in spans:
                if end > start:
                    yield start, end, rule
