"""Recognises what has a form of its own: numbers, addresses of mail and computers, names in Latin script."""

import bisect
import datetime
import re
import unicodedata

# Fonts have one glyph for a character and for the radical that looks like it, and PDFs name either. From U+2E80 on:
_RADICALS = (
    "⺀厂乛乚乙亻冂⺇刀刂卜㔾小小兀尣尢⺑巳幺彑⺕忄心扌攵⺚旡日月歺母民氵氺灬爫爫丬牛犭王⺫目示礻⺯糹纟罓罒㓁冗⺶羊⺸⺹耂"
    "肀聿肉⺾艹艹艹虎衤覀西见角⻇讠贝⻊车辶辶辶邑钅長镸长门⻕阝雨青韦页风飞食⻞飠饣⻡马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟"
)
_LOOK_ALIKES = dict(enumerate(_RADICALS, 0x2E80)) | {
    code: unicodedata.normalize("NFKC", chr(code)) for code in (*range(0x2F00, 0x2FD6), *range(0xF900, 0xFAFF))
}
# One radical stands for all three of these.
_LOOK_ALIKES |= dict.fromkeys(map(ord, "⼾戶戸"), "户")
# Rare characters stand outside of the usual block, and names are made of such.
HAN = "\u3007\u3400-\u9fff\U00020000-\U0003ffff"
LONG_SURNAMES = frozenset(
    "欧阳 上官 司马 诸葛 夏侯 东方 皇甫 尉迟 公孙 慕容 令狐 司徒 司空 端木 南宫 独孤 轩辕 宇文 长孙 闻人 申屠 钟离 "
    "呼延 赫连 澹台 淳于 濮阳 万俟 鲜于 宗政 闾丘 拓跋 公冶 太叔 仲孙 亓官 完颜 纳兰".split()
)
_FULL_WIDTH = {code: chr(code - 0xFEE0) for code in range(0xFF01, 0xFF5F)} | {0x3000: " "} | _LOOK_ALIKES

# Between the groups of a number. Characters without a width are used to hide one.
_ANY_GAP = r"[-\u2010-\u2015 \u00a0\u200b-\u200d\u2060\ufeff]"
_GAP = f"{_ANY_GAP}?"
_DASH = r"[-\u2010-\u2015]"


_LETTERS = {code: character for code, character in _FULL_WIDTH.items() if character.isalnum()}


def to_half_width(text):
    """Of the same length, so that positions stay."""
    return text if text.isascii() else text.translate(_FULL_WIDTH)


def to_usual_letters(text):
    """Of the same length, too, and with all other signs as they are, as an expression may name them."""
    return text if text.isascii() else text.translate(_LETTERS)


# Looked ahead, so that a number can follow others in a row.
_ID_CARD = re.compile(
    rf"(?<!\d)(?=([1-9](?:{_GAP}\d){{5}}{_GAP}(?:1{_GAP}[89]|2{_GAP}0)(?:{_GAP}\d){{9}}{_GAP}[\dXx])(?!\d))"
)
_ID_REGION = re.compile(r"1[1-5]|2[1-3]|3[1-7]|4[1-6]|5[0-4]|6[1-5]|71|8[1-3]|9")
# By region, date of birth and the rest, or in fours.
_ID_GROUPS = re.compile(
    rf"\d{{3}}{_GAP}\d{{3}}{_GAP}\d{{4}}{_GAP}\d\d{_GAP}\d\d{_GAP}\d{{3}}{_GAP}[\dXx]|(?:\d{{4}}{_GAP}){{4}}\d[\dXx]"
)
_ID_WEIGHTS = (7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2)
_SOCIAL_SECURITY = re.compile(r"(?<![\d-])(?!000|666|9)\d{3}-(?!00)\d{2}-(?!0000)\d{4}(?![\d-])")
_KOREAN_ID = re.compile(r"(?<![\d-])\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])-[1-8]\d{6}(?![\d-])")
_KOREAN_WEIGHTS = (2, 3, 4, 5, 6, 7, 8, 9, 2, 3, 4, 5)


def _passes_id_check(digits):
    total = sum(int(digit) * weight for digit, weight in zip(digits, _ID_WEIGHTS))
    return digits[-1].upper() == "10X98765432"[total % 11]


def _is_grouped_id(text, digits):
    """Rows of other numbers hold a date now and then."""
    return _ID_REGION.match(digits) is not None and (_passes_id_check(digits) or _ID_GROUPS.fullmatch(text) is not None)


def find_id_cards(text):
    for match in _ID_CARD.finditer(text):
        digits = re.sub(r"[^\dXx]", "", match[1])
        try:
            datetime.datetime.strptime(digits[6:14], "%Y%m%d")
        except ValueError:
            continue
        if digits == match[1] or _is_grouped_id(match[1], digits):
            yield match.span(1)
    for match in _SOCIAL_SECURITY.finditer(text):
        yield match.span()
    for match in _KOREAN_ID.finditer(text):
        *digits, last = map(int, match[0].replace("-", ""))
        if (11 - sum(map(int.__mul__, digits, _KOREAN_WEIGHTS)) % 11) % 10 == last:
            yield match.span()


def is_certain_id(digits):
    """Whether its last digit says so, too."""
    return len(digits) == 18 and _ID_REGION.match(digits) is not None and any(find_id_cards(digits)) and _passes_id_check(digits)


# The last are banks' own, from before UnionPay had numbers for all.
_ISSUER = r"(?:2[2-7]|[3-6]\d|955[89])"
_CARD_DIGITS = re.compile(rf"(?<!\d)(?<!\d\.)(?=\d{{13,19}}(?!\.?\d)){_ISSUER}\d+")
# Accounts have no form of their own, but in Europe. Their bank may stand before them.
_ACCOUNT = re.compile(
    rf"(?:[账帐](?:号|户)(?:号码)?|\b(?:Account|ACCOUNT|A/C|Acct)\.?(?: (?:No|NO|Number|number|#))?\.?) ?:? ?"
    rf"(?:[{HAN}()]{{2,40}}(?:[银分支]行|信用社|营业部|分理处)[ ,;:]{{0,2}})?(\d(?:{_GAP}\d){{11,21}})(?!{_GAP}?\d)"
)
# No country, but a carrier in China has "SF".
_IBAN = re.compile(r"(?<![A-Za-z0-9])(?!SF)[A-Z]{2}\d{2}(?: ?[A-Z0-9]{4}){2,7}(?: ?[A-Z0-9]{1,3})?(?![A-Za-z0-9])")
# A card's groups with their neighbours. A phone's may stand before them.
_GROUPS = re.compile(
    rf"(?<!\d)(?<!\d\.)(?:1[3-9]\d(?:{_ANY_GAP}\d{{4}}){{2}}{_ANY_GAP})?(\d{{4}}(?:{_ANY_GAP}\d{{4}}(?!\d)){{2,}}(?:{_ANY_GAP}\d{{1,3}}(?!\d))?)(?!\.\d)"
)
_GROUPS_OF_TABLES = 6
_SHORTEST_CARD, _LETTER = 13, re.compile("[A-Za-z]")
_AMERICAN_EXPRESS = re.compile(r"(?<!\d)3[47]\d\d([- ])\d{6}\1\d{5}(?!\d)")


def passes_luhn(digits):
    total = 0
    for position, digit in enumerate(reversed(digits)):
        value = int(digit) << (position & 1)
        total += value - 9 if value > 9 else value
    return total % 10 == 0


def _is_barcode(digits):
    """Of goods, every tenth of which passes for a card. So short ones are hardly in use any more."""
    return len(digits) == 13 and sum(int(digit) * (1 + 2 * (position & 1)) for position, digit in enumerate(digits)) % 10 == 0


def _card_length(groups):
    """How many of these groups are a card, which its last digit tells."""
    if not re.match(_ISSUER, groups[0]):
        return 0
    for count in (5, 4):
        digits = "".join(groups[:count])
        if len(groups) >= count and 13 <= len(digits) <= 19 and passes_luhn(digits):
            return count
    # Few other numbers look like UnionPay's, and a mistyped one still says too much.
    return 4 if groups[0].startswith("62") and len(groups) > 3 and len(groups[3]) == 4 else 0


def _is_iban(text):
    text = text.replace(" ", "")
    return 15 <= len(text) <= 34 and int("".join(str(int(sign, 36)) for sign in text[4:] + text[:4])) % 97 == 1


def _find_accounts(text):
    for match in _ACCOUNT.finditer(text):
        yield match.span(1)
    for match in _IBAN.finditer(text):
        if _is_iban(match[0]):
            yield match.span()


def find_bank_cards(text):
    yield from _find_accounts(text)
    for match in _CARD_DIGITS.finditer(text):
        if len(match[0]) == _SHORTEST_CARD and _LETTER.match(text, match.start() - 1):
            # A parcel's number.
            continue
        if (match[0].startswith("62") and len(match[0]) >= 16) or (passes_luhn(match[0]) and not _is_barcode(match[0])):
            yield match.span()
    for match in _AMERICAN_EXPRESS.finditer(text):
        if passes_luhn(re.sub(r"\D", "", match[0])):
            yield match.span()
    for row in _GROUPS.finditer(text):
        groups = re.findall(r"\d+", row[1])
        if sum(len(group) == 4 for group in groups) >= _GROUPS_OF_TABLES:
            continue
        index = 0
        while index < len(groups):
            count = _card_length(groups[index:])
            if count:
                start = row.start(1) + 5 * index
                yield start, start + sum(map(len, groups[index : index + count])) + count - 1
            index += count or 1


# Its security code, if nothing else follows that it could belong to.
CODE_OF_CARD = re.compile(rf"{_ANY_GAP}\d{{3}}(?=\s*(?:$|[,;，。；、)）]))", re.MULTILINE)
# What stands in a row of boxes with a card's number, and without a gap: its security code and its last month.
_CODE, _MONTH = r"\d{3}", r"(?:0[1-9]|1[0-2])/?(?:20)?[1-4]\d"
_BESIDE_CARD = rf"(?:{_CODE}(?:{_MONTH})?|{_MONTH}(?:{_CODE})?)"
_USUAL_CARD = r"(?:2[2-7]|35|[45]\d|6[0245])\d{14}"
# Every tenth number passes for a card, so these are only as long as their issuers make them.
_BOXED_CARDS = [
    re.compile(form)
    for form in (
        rf"((?:4\d|6[02])\d{{17}}){_BESIDE_CARD}",
        rf"({_USUAL_CARD}){_BESIDE_CARD}",
        rf"{_BESIDE_CARD}({_USUAL_CARD})",
        rf"(3[47]\d{{13}})(?:{_BESIDE_CARD}|\d{{4}}(?:{_MONTH})?|{_MONTH}\d{{4}})",
    )
]
_BOXED_DIGITS = re.compile(r"(?<!\d)\d[\d/]{15,}(?!\d)")


def is_rounded_card(number):
    """Excel keeps 15 digits of a number, so that the last one of a card can't be checked."""
    return number.endswith("0") and re.fullmatch(_USUAL_CARD, number) is not None


def find_boxed_cards(row):
    """Gives where a card stands in a row of boxes, with what belongs to it, and the card's own number."""
    for match in _BOXED_DIGITS.finditer(row):
        digits = match[0]
        if digits[0] in "46" and _CARD_DIGITS.fullmatch(digits) and passes_luhn(digits):
            continue
        forms = (form.fullmatch(digits) for form in _BOXED_CARDS)
        card = next((form[1] for form in forms if form and passes_luhn(form[1])), None)
        if card:
            yield *match.span(), card


# Order and part numbers look like these, but letters stand before them, or they count what a year has brought ("03-2024-0012").
_NO_CODE = r"(?:(?<![A-Za-z\d./-])|(?<=TEL|Tel|FAX|Fax))"
_PHONE = re.compile(
    rf"(?<!\d)(?<!\d\.)(?:(?:\+|00)?86{_GAP})?1[3-9]\d(?:{_GAP}\d{{4}}{_GAP}|\.\d{{4}}\.)\d{{4}}(?!\d)"
    # Where changes are shown, the old number touches the new one.
    r"|(?<!\d)(?<!\d\.)1[3-9]\d{9}(?=1[3-9]\d{9}(?!\d))|(?<=(?<!\d)1[3-9]\d{9})1[3-9]\d{9}(?!\d)"
    rf"|(?<![\d.-])(?:\(0\d{{2,3}}\)|0\d{{2,3}}){_GAP}[2-9]\d{{2,3}}{_GAP}\d{{4}}(?!\.?\d)"
    rf"|(?<![\d.-])[48]00{_GAP}\d{{3}}{_GAP}\d{{4}}(?!\d)"
    # In America, ten digits follow the country's, and "+12 345 678" is a growth.
    rf"|(?<!\d)(?!\+1(?!(?:[^\d\n]{{0,2}}\d){{10}}))\+\d{{1,3}}{_GAP}(?:\(\d{{1,4}}\){_GAP})?\d{{2,4}}(?:{_GAP}\d{{2,4}}){{1,3}}(?!\d)"
    # Areas such as Tokyo, Seoul and Paris have a code of one digit.
    rf"|(?<!\d)\+\d{{1,3}}{_ANY_GAP}(?:\(0\){_GAP})?\d{_ANY_GAP}(?:\d{{3,4}}{_ANY_GAP}\d{{4}}|\d\d(?:{_ANY_GAP}\d\d){{3}})(?!\d)"
    rf"|{_NO_CODE}(?:\(0[2-9]\) ?|0[2-9]{_DASH})(?!20\d\d{_DASH}00)[1-9]\d{{2,3}}{_DASH}\d{{4}}(?![-.]?\d)"
    r"|(?<!\d)(?:\(\d{3}\) ?|\d{3}-)\d{3}-\d{4}(?!\d)"
    r"|(?<![\d.])(?:\+1\.)?[2-9]\d\d\.[2-9]\d\d\.\d{4}(?!\.?\d)"
    # Mobile ones of Japan and Korea, of Taiwan, and of Britain; Japan's free ones and those of its smaller towns.
    r"|(?<![\d.-])0[1789]0([- ])\d{4}\1\d{4}(?![\d-])"
    rf"|{_NO_CODE}0(?:(?:120|570|9\d\d){_DASH}\d{{3}}{_DASH}\d{{3}}|[1-9]\d\d{_DASH}[1-9]\d{_DASH}(?!00)\d{{4}})(?![-.]?\d)"
    r"|(?<![\d.-])07\d{3} \d{3} ?\d{3}(?!\.?\d)"
)
# Chinese puts no space around an address or a name in Latin script. With re.ASCII, a word ends where it begins.
_MAIL_NAME = r"A-Za-z0-9_.+\u00c0-\u052f-"
_EMAIL = re.compile(
    rf"(?:(?<![{_MAIL_NAME}])[{_MAIL_NAME}]{{1,64}}|(?<![\w.+-])[\w.+-]{{0,63}}[\u3400-\u9fff])"
    r"@(?:[\w-]{1,63}\.)+(?:[A-Za-z]{2,24}|[\u4e00-\u9fff]{2,24})(?![A-Za-z0-9])"
)
# In links, where "%40" stands for "@" and what is before the address may end in such a code as well.
_LINKED_EMAIL = re.compile(
    rf"(?:(?<![{_MAIL_NAME}%])|(?<=%[0-9A-Fa-f]{{2}}))(?:[{_MAIL_NAME}]|%2[Bb]){{1,64}}"
    r"%(?:25)*40(?:[\w-]{1,63}\.)+[A-Za-z]{2,24}(?![A-Za-z0-9])"
)
_CODED_AT = re.compile("%(?:25)*40")
_OCTET = r"(?:25[0-5]|2[0-4]\d|1?\d?\d)"
_IP = re.compile(
    rf"(?<![\d.])(?:{_OCTET}\.){{3}}{_OCTET}(?!\.?\d)"
    r"|(?<![\w:])(?:[0-9A-Fa-f]{1,4}:){7}[0-9A-Fa-f]{1,4}(?![\w:])"
    r"|(?<![\w:])(?:[0-9A-Fa-f]{1,4}:){1,6}(?::[0-9A-Fa-f]{1,4}){1,6}(?![\w:])",
    re.ASCII,
)
_UNIT = r"(?:万亿|[十百千]?[万亿]|[百千]|(?:[kKmM]|million|billion)(?![a-z]))"
_CURRENCY = r"(?:元|圆|块钱|美元|美金|港元|港币|欧元|日元|英镑|韩元|人民币|円|원|RMB|CNY|USD|EUR|HKD|JPY|GBP|KRW)"
# In a number's format, "[$-804]" names only a language.
SHOWS_CURRENCY = re.compile(rf"\[\$[^\]-]|(?<!\[)[¥￥$€£₩]|{_CURRENCY}")
# Without a cell's neighbour in a table with commas.
_NUMBER = r"(?:\d{1,3}(?:,\d{3})+(?!\d)(?:\.\d+)?|\d{1,3}(?:\.\d{3})*,\d\d(?= ?(?:€|EUR))|\d+(?:\.\d+)?)"
_AMOUNT = re.compile(
    rf"(?:(?:RMB|CNY|USD|EUR|HKD|JPY|GBP|KRW|人民币) ?|[¥￥$€£₩]) ?{_NUMBER}(?: ?{_UNIT})?(?: ?{_CURRENCY}(?![A-Za-z]))?"
    rf"|(?<!\d)(?<!\d[.,]){_NUMBER}(?: ?{_UNIT})? ?(?:{_CURRENCY}(?![A-Za-z])|[€£₩](?! ?\d))"
    r"|(?<![零壹贰叁肆伍陆柒捌玖拾佰仟万亿])[零壹贰叁肆伍陆柒捌玖拾佰仟万亿]{2,}+[元圆](?:整|正|[零壹贰叁肆伍陆柒捌玖]角?分?)*"
)

_WORD = r"[A-Z][A-Za-z&'’-]*"
_LATIN_ADDRESS = re.compile(
    rf"(?<![\w-])\d{{1,6}}[A-Z]? (?:{_WORD} ){{1,4}}"
    r"(?:Street|St|Road|Rd|Avenue|Ave|Boulevard|Blvd|Lane|Ln|Drive|Dr|Court|Ct|Square|Sq|Highway|Hwy|Parkway|Pkwy|Terrace|Way)\b\.?"
    rf"(?:,? (?:Suite|Apt|Unit|Floor|Room|#) ?\w{{1,6}})?(?:, {_WORD}(?: {_WORD}){{0,2}}(?!\w))?(?:, [A-Z]{{2}} \d{{5}}|,? [A-Z]{{1,2}}\d[A-Z\d]? \d[A-Z]{{2}}\b)?",
    re.ASCII,
)
_LATIN_ORGANIZATION = re.compile(
    rf"(?<![\w-]){_WORD}(?: (?:{_WORD}|&|of)){{0,5}},? "
    r"(?:Inc|Ltd|LLC|LLP|Corp|Corporation|GmbH|AG|PLC|Limited|Co\., ?Ltd|Holdings|University|Bank)\b\.?",
    re.ASCII,
)
_PERSON_SURNAME = r"(?:[A-Z]['’])?[A-Z][a-z'’]+(?:-?[A-Z][a-z]+)?"
_LATIN_PERSON = re.compile(
    rf"\b(?:Mr|Mrs|Ms|Dr|Prof)\.? {_PERSON_SURNAME}(?: {_PERSON_SURNAME}){{0,2}}",
    re.ASCII,
)


def _spans(pattern):
    return lambda text: (match.span() for match in pattern.finditer(text))


def find_emails(text):
    yield from (match.span() for match in _EMAIL.finditer(text))
    if _CODED_AT.search(text):
        yield from (match.span() for match in _LINKED_EMAIL.finditer(text))


_ENCODED = re.compile(r"(?=[0-9+/=]*[A-Za-z])[0-9A-Za-z+/=]{32,}")


_LONGEST_PATH = 1000
_DIGEST = re.compile(r"[0-9a-f]+|[0-9A-F]+")


def _is_part_of_code(text, start, end, code):
    """A path or a run of words is as long as a code, but sets a number apart or holds no other digit."""
    if code[1] - code[0] > _LONGEST_PATH or _DIGEST.fullmatch(text, *code):
        return True
    is_enclosed = all(text[at : at + 1].isalnum() for at in (start - 1, end))
    return is_enclosed and re.search(r"\d", text[code[0] : start] + text[end : code[1]]) is not None


def _outside_codes(find):
    """Digests and encoded files hold digits that only look like a number."""

    def find_outside(text):
        codes = None
        for start, end in find(text):
            if codes is None:
                codes = [match.span() for match in _ENCODED.finditer(text)]
            at = bisect.bisect_right(codes, (start, len(text))) - 1
            if at < 0 or end > codes[at][1] or not _is_part_of_code(text, start, end, codes[at]):
                yield start, end

    return find_outside


# By type, in the order in which they win over one another.
PATTERNS = {
    "idCard": _outside_codes(find_id_cards),
    "bankCard": _outside_codes(find_bank_cards),
    "email": find_emails,
    "phone": _outside_codes(_spans(_PHONE)),
    "ip": _spans(_IP),
    "amount": _outside_codes(_spans(_AMOUNT)),
    "address": _spans(_LATIN_ADDRESS),
    "organization": _spans(_LATIN_ORGANIZATION),
    "person": _spans(_LATIN_PERSON),
}
