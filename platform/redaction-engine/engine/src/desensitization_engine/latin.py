"""Recognises names of people in Latin script by lists of names and of ordinary words."""

import marshal
import os
import re

from .errors import EngineError

_FILE = "latin.marshal"

# What a word can be; some are more than one of these. A word that is known to be none of them is in no name.
GIVEN, COMMON, FAMILY, ORDINARY = 1, 2, 4, 8
_UNKNOWN, _INITIAL, _PARTICLE = 16, 32, 64

UPPER = "A-Z\u00c0-\u00d6\u00d8-\u00de\u0100-\u024f\u1e00-\u1eff"
_LETTER = "A-Za-z\u00c0-\u00d6\u00d8-\u00f6\u00f8-\u024f\u1e00-\u1eff"
_PARTICLES = frozenset("van von de der den del della di da dos das du la le lo bin ibn al el ter ten zu".split())
CAPITALISED_WORD = rf"(?:(?:[A-Z]\.)+|[{UPPER}](?:[{_LETTER}]|['’-](?=[{_LETTER}]))*)"
_NEXT_WORD = rf"[ \u00a0](?:(?:{'|'.join(sorted(_PARTICLES))})[ \u00a0]){{0,2}}{CAPITALISED_WORD}"
# Chinese puts no space around a name, and where changes are shown, a deleted phone number touches one.
_WORDS = re.compile(
    rf"(?<![{_LETTER}@_/-])(?:(?<!\d)|(?<=\d{{8}}))(?<![{_LETTER}0-9]['’]){CAPITALISED_WORD}(?:{_NEXT_WORD})+"
    rf"(?![{_LETTER}@_])(?:(?!\d)|(?=\d{{8}}))"
)
CAPITALISED = re.compile(rf"{CAPITALISED_WORD}(?:{_NEXT_WORD})*(?![{_LETTER}0-9@_])")
_TOKEN = re.compile(r"[^ \u00a0]+")
_POSSESSIVE = re.compile(r"['’]s$")
# Inside a word, a capital follows only these in names; programs and brands have it anywhere.
_PRODUCT = re.compile(r"(?!(?:Mc|Mac|De|Di|Da|Van|Von|Le|La|Fitz)[A-Z])[A-Z]+[a-z]+[A-Z]|.*n['’]t$")
# Many family names are on no list, but formed like others.
_FORMED = re.compile(
    r"(?:Mc|Mac|O['’])[A-Z].+"
    r"|.{3,}(?:sson|ssen|d[oó]ttir|poulos|idis|enko|[oe]vi[cć]h?|shvili|[ks]ov|[ktlrsn]ova|ski|sky|ska|mann|stein|yama|moto|mura|shita|walla)"
)
_MAX_WORDS = 5
# Their words are names of people as well.
_PLACES = frozenset(
    "North America|Latin America|Hong Kong|Hong Kong SAR|Puerto Rico|Costa Rica|Asia Pacific|Rio Grande|West Virginia|North Carolina|North Dakota"
    "|Nova Scotia|Sierra Leone|Solomon Islands|Viet Nam|Abu Dhabi|Addis Ababa|Rio de Janeiro|Sao Paulo|São Paulo|Santo Domingo|Monte Carlo"
    "|Tsim Sha Tsui|Chiang Mai|Virginia Beach|Marshall Islands|Tierra del Fuego|Belo Horizonte|Porto Alegre|Victoria Falls".split("|")
)


def write_names(words, folder):
    """`words` are numbers made of the flags above, by word."""
    with open(os.path.join(folder, _FILE), "wb") as file:
        marshal.dump(words, file)


class LatinNames:
    def __init__(self, folder):
        try:
            with open(os.path.join(folder, _FILE), "rb") as file:
                self._words = marshal.load(file)
        except (OSError, TypeError, ValueError, EOFError):
            raise EngineError("MODEL_MISSING") from None

    def _kind(self, word, is_first):
        if word[-1] == "." or (len(word) == 1 and not is_first):
            return _INITIAL
        if word[0].islower() or (not is_first and word.lower() in _PARTICLES):
            return _PARTICLE
        if word.isupper():
            # Many write their family name so, but abbreviations look alike.
            is_family = self._words.get(word.title(), 0) & FAMILY
            return _UNKNOWN if is_family or (len(word) > 2 and not is_first) else 0
        known = self._words.get(word)
        if known is None and not _PRODUCT.match(word):
            first = self._words.get(re.split("['’-]", word)[0], 0)
            known = first & (GIVEN | COMMON if first & ORDINARY else GIVEN | COMMON | FAMILY)
            known = known or (FAMILY if not is_first and _FORMED.fullmatch(word) else _UNKNOWN)
        return known or 0

    def is_name(self, text):
        """Of a text that stands where a name belongs, where one word is enough."""
        words = _TOKEN.findall(text)
        kinds = [self._kind(word, index == 0) for index, word in enumerate(words)]
        if len(words) == 1:
            return bool(kinds[0] & (GIVEN | FAMILY))
        return len(words) <= _MAX_WORDS and 0 not in kinds and (ORDINARY not in kinds or bool(kinds[0] & GIVEN))

    def find(self, text):
        for match in _WORDS.finditer(text):
            if match[0].isupper():
                if self._is_name_in_capitals(match[0]):
                    yield match.span()
                continue
            for start, end in self._names_in([(token.start(), token[0]) for token in _TOKEN.finditer(match[0])]):
                if match[0][start:end] not in _PLACES:
                    yield match.start() + start, match.start() + end

    def _is_name_in_capitals(self, text):
        first, *others = [self._words.get(word.title(), 0) for word in text.split()]
        return (
            len(others) < 3
            and first & COMMON
            and all(kind & (GIVEN | FAMILY) for kind in others)
            and not any(kind & ORDINARY for kind in (first, *others))
        )

    def _names_in(self, words):
        part = []
        for index, (start, word) in enumerate(words):
            possessive = _POSSESSIVE.search(word)
            word = word[: possessive.start()] if possessive else word
            kind = self._kind(word, not part)
            first = part[0][2] if part else 0
            if kind == ORDINARY:
                # Only at the end of a name that begins with a usual one: "John Cage".
                is_last = len(part) == 1 and first & COMMON and not first & ORDINARY and index == len(words) - 1
                kind = kind if is_last else 0
            elif kind == _PARTICLE and not first & (GIVEN | _INITIAL):
                kind = 0
            if kind:
                part.append((start, start + len(word), kind))
            if not kind or possessive or index == len(words) - 1:
                if _is_name(part):
                    yield part[0][0], part[-1][1]
                part = []


def _is_name(part):
    while part and part[-1][2] in (_PARTICLE, _INITIAL):
        part.pop()
    if not 2 <= len(part) <= _MAX_WORDS:
        return False
    kinds = [kind for *_, kind in part if kind not in (_PARTICLE, _INITIAL)]
    if kinds[0] & GIVEN and len(kinds) > 1:
        return True
    return any(kind & (GIVEN | FAMILY) and not kind & ORDINARY for kind in kinds)
