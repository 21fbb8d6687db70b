"""
Collects names of people in Latin script, and ordinary words that look like them at the beginning of a sentence.

    latin_names.py ENGINE MODULES NAMES WORDS OUTPUT

MODULES holds Python's Faker, NAMES the lists of the JavaScript one, WORDS an English dictionary.
"""

import collections
import importlib
import json
import pkgutil
import re
import sys

engine, modules, names_file, words_file, output = sys.argv[1:]
sys.path += [engine, modules]

import faker.providers.person  # noqa: E402
from desensitization_engine.latin import COMMON, FAMILY, GIVEN, ORDINARY, UPPER, write_names  # noqa: E402
from unidecode import unidecode  # noqa: E402

# A given name of this many languages is a usual one. Any other that is a word as well counts as a word.
_COMMON = 3
_NOT_LATIN = re.compile(r"[\u0370-\u058f\u10a0-\u10ff]")
# How Greek and Cyrillic names are written by those who bear them.
_SPELLINGS = {
    "ii$": ("y", "iy", "i"), "ei$": ("ey",), "i$": ("y",), "y$": ("iy",), "ia$": ("ya",), "iu": ("yu",),
    "Ia": ("Ya",), "Iu": ("Yu",), "^E": ("Ye",), "ks": ("x",), "kh": ("h",), "shch": ("sch",),
}
# Words that begin sentences in other languages or follow names in titles, and brands. Some are names, too.
_NEVER = (
    "Der Die Das Den Dem Des Ein Eine Einen Einem Einer Er Sie Es Ich Wir Ihr Ihre Ihren Wenn Da Dies Diese Dieses Dieser Und Oder Aber "
    "Auf Im In Am An Bei Mit Von Vom Zu Zum Zur Als Wie Was Wer Man Nach Le La Les Un Une Du Au Aux En Et Ou Il Elle Ils Ce Cette Ces "
    "Dans Pour Par Sur Avec Si El Los Las Una Unos De Del Al Con Por Para Su Sus Lo Este Esta No Gli Uno Di Dei Delle Della Nella Nel "
    "Alla Allo Ai Che Ed Os As Um Uma Do Dos Nos Em Het Een Van Voor Op Te The And Of New San Santa Saint English January February "
    "March April May June July August September October November December Monday Tuesday Wednesday Thursday Friday Saturday Sunday "
    "Feb Apr Jul Aug Sep Sept Oct Nov Dec Mon Tue Tues Wed Thu Thurs Fri Sat "
    "Street Road Avenue Lane Drive Court Square Station University College School Institute Museum Park Bridge County City Island Lake "
    "River Mountain Hotel Hospital Company Group Brothers Foundation Society Center Centre Prize Award Day Law Theorem Office Desktop "
    "Cloud Server Linux Debian Windows Python Java Google Microsoft Apple Amazon Adobe Oracle"
).split()


def _spellings(name):
    if not _NOT_LATIN.match(name):
        return {name}
    found = {unidecode(name).replace("'", "").title()}
    for pattern, others in _SPELLINGS.items():
        found |= {re.sub(pattern, other, each) for each in found for other in others}
    return found


def _sources():
    """Given and family names, by language."""
    with open(names_file, encoding="utf-8") as file:
        yield from json.load(file)
    for module in pkgutil.iter_modules(faker.providers.person.__path__):
        provider = importlib.import_module(f"faker.providers.person.{module.name}").Provider
        lists = ([], [])
        for field, value in vars(provider).items():
            if match := re.match(r"(first|last)_(?:romanized_)?name", field):
                lists[match[1] == "last"].extend(map(str, value) if isinstance(value, (tuple, list, dict)) else ())
        yield lists


def _words_of(names):
    words = {word for name in names for spelling in _spellings(name) for word in spelling.split()}
    return {word for word in words if len(word) > 1 and re.match(f"[{UPPER}]", word)}


given, family = collections.Counter(), collections.Counter()
for first, last in _sources():
    given.update(_words_of(first))
    family.update(_words_of(last))
with open(words_file, encoding="utf-8") as file:
    dictionary = {word.strip() for word in file if "'" not in word}
ordinary = {word.capitalize() for word in dictionary if word.islower()}
words = dict.fromkeys((word for word in dictionary if word.istitle()), ORDINARY)
for word in {*given, *family, *ordinary}:
    is_common, is_ordinary = given[word] >= _COMMON, word in ordinary
    is_given = is_common or (given[word] > 0 and not is_ordinary)
    words[word] = GIVEN * is_given | COMMON * is_common | FAMILY * (family[word] > 0) | ORDINARY * is_ordinary
words.update(dict.fromkeys(_NEVER, 0))
write_names(words, output)
