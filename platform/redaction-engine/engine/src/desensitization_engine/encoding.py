"""The encoding of a text that doesn't say it: the one in which its characters are the most usual ones."""

import codecs
import functools
import itertools

from .errors import EngineError

# Four of five characters of Chinese texts, and what people are called.
_CHINESE = frozenset(
    "一是人了不在有大中国和为这上他个地年来我会以到时要出的生学说道民家子也成行下们于后就发自之对得主长可过天作分方用多你着部能市等业"
    "全里工公经本都而高政法面门动日进区事代那去心小同北定开产前其军还然起种所如现理机体表力好外与文当两实重新三么只山水关明从化平建又制"
    "南内西没此将员名手最东头者月间无安看见各城十相但已些正口通想度加第她合院物性战由位常点海意场武使次二向治因立数样身情入原问把路被并"
    "利石老教万知级量任江及应省资委务元美特期世湖回系比气汉总展电科金先声提品设或义王社很统处四首共马形己儿司太目基领队直计别女权话少流命"
    "至报米给打变果书清活几州姓址编号码李张刘陈杨黄赵吴周徐孙朱胡郭何林罗郑梁谢宋唐许邓冯韩曹曾彭萧蔡潘田董袁余叶蒋杜苏魏程吕丁沈姚卢"
    "伟芳娜敏静秀英丽强磊军洋勇艳杰娟涛超兰霞刚桂"
)
_PUNCTUATION = frozenset("，。、：；！？（）“”《》「」・￥«»„’–…\xa0°§€")
# Each standard begins with the characters in daily use: their first bytes, and how rare one of them is.
_IN_DAILY_USE = {
    "gb18030": ("gb2312", 0xB0, 0xD7, 8.5),
    "cp950": ("cp950", 0xA4, 0xC6, 8),
    "cp932": ("cp932", 0x88, 0x97, 8),
    "euc_jp": ("cp932", 0x88, 0x97, 8),
    "cp949": ("euc_kr", 0xB0, 0xC8, 7.2),
}
_LETTERS = {
    "cp1252": frozenset("äöüßéèêàâçôîûëïñáíóúãõåøæ¿¡"),
    "cp1250": frozenset("ąćęłńóśźżáčďéěíňřšťúůýžäöüßőű"),
    "cp1251": frozenset("абвгдежзийклмнопрстуфхцчшщъыьэюяё"),
}
_LIKELY = ("utf-8", "gb18030", "cp1252")
_ASCII, _RARE, _BROKEN = 3, 14, 30
_SAMPLE_LINES, _SAMPLE_BYTES = 1000, 20_000


@functools.lru_cache(maxsize=20_000)
def _rarity(character, encoding):
    if character in _PUNCTUATION:
        return 5
    if encoding == "gb18030" and character in _CHINESE:
        return 6.5
    if encoding in ("cp932", "euc_jp") and "\u3040" <= character < "\u3100":
        return 4.5
    standard, first, last, rarity = _IN_DAILY_USE[encoding]
    code = character.encode(standard, "ignore")
    return rarity if len(code) == 2 and first <= code[0] <= last else _RARE


def _surprise(text, encoding):
    """How improbable a text is, in any unit that is the same for all encodings."""
    total, before = 0 if encoding in _LIKELY else 2, " "
    letters = _LETTERS.get(encoding)
    for character in text:
        is_ascii = character < "\x80"
        if character == "\ufffd":
            total += _BROKEN
        elif is_ascii:
            total += _ASCII
        elif encoding == "utf-8":
            total += 7
        elif letters:
            is_usual = character.lower() in letters or character in _PUNCTUATION
            total += 5 if is_usual and (character.isalpha() or not before.isalpha()) else 9
        else:
            total += _rarity(character, encoding)
        if letters and character.isalpha() and before.isalpha():
            # Western letters with accents stand alone, Cyrillic ones among themselves.
            is_odd = is_ascii != (before < "\x80") if encoding == "cp1251" else not is_ascii and before >= "\x80"
            total += 5 if is_odd else 0
        before = character
    return total


def encoding_of(content):
    """Looks at the lines with other characters than ASCII's."""
    try:
        content.decode()
        return "utf-8"
    except UnicodeDecodeError:
        pass
    lines = (line for line in content.split(b"\n") if not line.isascii())
    sample = b"\n".join(itertools.islice(lines, _SAMPLE_LINES))[:_SAMPLE_BYTES]

    def surprise(encoding):
        # The last character may be cut off.
        decoder = codecs.getincrementaldecoder(encoding)("replace")
        return _surprise(decoder.decode(sample, final=len(sample) < _SAMPLE_BYTES), encoding)

    # Of two that are equally good, the first.
    return min(("utf-8", *_IN_DAILY_USE, *_LETTERS), key=surprise)


def decode(content):
    """Gives a text with its encoding. A damaged byte costs no more than its own character."""
    for mark, encoding in ((codecs.BOM_UTF8, "utf-8-sig"), (codecs.BOM_UTF16_LE, "utf-16"), (codecs.BOM_UTF16_BE, "utf-16")):
        if content.startswith(mark):
            break
    else:
        encoding = encoding_of(content)
    text = content.decode(encoding, "replace")
    if "\0" in text or text.count("\ufffd") > len(text) // 100 + 1:
        raise EngineError("TEXT_ENCODING_UNSUPPORTED")
    return text, encoding
