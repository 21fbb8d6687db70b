"""What stands in a copy in place of what was found."""

import hashlib
import hmac
import re

from .patterns import passes_luhn

_KEEP = {"phone": (3, 4), "idCard": (3, 4), "bankCard": (4, 4), "address": (3, 0), "organization": (2, 0)}
_USUAL_CARD = 16
_SURNAMES = "赵钱孙李周吴郑王冯陈"
_GIVEN = "安宁明远文博思源佳怡子涵雨桐"
# All of them are passed from file to file.
_MAX_NUMBERED = 100_000


def _mask(value, kind):
    """Keeps the usual few characters of a number, and the domain of an address of mail."""
    if kind == "email" and "@" in value:
        name, domain = value.rsplit("@", 1)
        return f"{name[0]}***@{domain}"
    if kind == "ip":
        separator = ":" if ":" in value else "."
        parts = value.split(separator)
        return separator.join([*parts[:2], *["*"] * (len(parts) - 2)])
    if kind == "amount":
        return re.sub(r"[\d零壹贰叁肆伍陆柒捌玖拾佰仟]", "*", value)
    first, last = _KEEP.get(kind, (1, 0))
    digits = re.sub(r"\D", "", value) if kind == "bankCard" else ""
    if len(digits) > _USUAL_CARD and passes_luhn(digits[:_USUAL_CARD]):
        # These may be the card's security code.
        last = 0
    if len(value) < first + last + 4:
        first, last = (1 if len(value) > 1 else 0), 0
    return value[:first] + "*" * (len(value) - first - last) + (value[-last:] if last else "")


def _range(value, kind):
    if kind != "amount" and not re.fullmatch(r"[\d.,]+", value):
        return None
    number = re.search(r"\d[\d,]*(?:\.\d+)?", value)
    if not number:
        return None
    digits = number[0].split(".")[0].replace(",", "")
    step = 10 ** max(0, len(digits) - 1)
    low = int(digits) // step * step
    return f"{value[:number.start()]}{low}-{low + step}{value[number.end():]}"


class Replacer:
    """Gives the same value the same replacement, in one request and, with its key and state, in a batch."""

    def __init__(self, labels, key, state):
        self._labels = labels
        self._key = bytes.fromhex(key)
        self._known = {}
        self._indexes = {(entry["type"], entry["digest"]): entry["index"] for entry in state}
        self._last = {}
        for (kind, _), index in self._indexes.items():
            self._last[kind] = max(self._last.get(kind, 0), index)

    @property
    def texts(self):
        """All that stands in place of something."""
        return {text for text in self._known.values() if text}

    @property
    def state(self):
        return [{"type": kind, "digest": digest, "index": index} for (kind, digest), index in self._indexes.items()]

    def _digest(self, kind, value):
        return hmac.new(self._key, f"{kind}\0{value}".encode("utf-8", "surrogatepass"), hashlib.sha256).hexdigest()

    def _label(self, kind):
        return self._labels.get(kind) or self._labels.get("custom") or kind

    def leave_numbers_of(self, texts):
        """What already has a number there, as in a copy that is redacted again, is somebody else."""
        kinds = {}
        for kind in (*self._labels, "custom"):
            kinds.setdefault(self._label(kind), []).append(kind)
        given = re.compile(rf"\[({'|'.join(map(re.escape, kinds))})([1-9]\d{{0,4}})\]", re.ASCII)
        for text in texts:
            for label, number in given.findall(text):
                for kind in kinds[label]:
                    self._last[kind] = max(self._last.get(kind, 0), int(number))

    def _numbered(self, kind, value):
        entry = (kind, self._digest(kind, value))
        index = self._indexes.get(entry)
        if index is None:
            if len(self._indexes) >= _MAX_NUMBERED:
                return f"[{self._label(kind)}]"
            index = self._last.get(kind, 0) + 1
            self._indexes[entry] = self._last[kind] = index
        return f"[{self._label(kind)}{index}]"

    def _fake(self, kind, value):
        seed = int(self._digest(kind, value)[:15], 16)
        if kind == "person" and not value.isascii():
            return _SURNAMES[seed % 10] + _GIVEN[seed // 10 % 14] + _GIVEN[seed // 140 % 14]
        if kind == "email":
            return f"user{seed % 10**8}@example.com"
        if kind == "ip":
            return f"192.0.2.{seed % 254 + 1}"
        if kind in ("phone", "idCard", "bankCard", "amount"):
            digits = iter(f"{seed % 10**18:018d}" * (len(value) // 18 + 1))
            return re.sub(r"\d", lambda _: next(digits), value)
        return self._numbered(kind, value)

    def _shuffled(self, kind, value):
        order = sorted(range(len(value)), key=lambda index: self._digest(str(index), value))
        return "".join(value[index] for index in order)

    def _make(self, value, finding):
        kind, strategy = finding.type, finding.strategy
        if strategy == "replace":
            return finding.replacement if finding.replacement is not None else f"[{self._label(kind)}]"
        if strategy == "consistent":
            return self._numbered(kind, value)
        if strategy == "hash":
            return f"[{self._label(kind)}-{self._digest(kind, value)[:12]}]"
        if strategy == "fake":
            return self._fake(kind, value)
        if strategy == "shuffle":
            return self._shuffled(kind, value)
        if strategy == "range":
            return _range(value, kind) or _mask(value, kind)
        return _mask(value, kind)

    def replace(self, value, finding, is_found):
        """`is_found` tells whether a text holds anything that must be gone."""
        known = (value, finding.type, finding.strategy, finding.replacement)
        text = self._known.get(known)
        if text is None:
            candidates = (self._make(value, finding), f"[{self._label(finding.type)}]", "*" * min(len(value), 8), "█", "")
            text = next(each for each in candidates if each == "" or (each != value and not is_found(each)))
            self._known[known] = text
        return text
