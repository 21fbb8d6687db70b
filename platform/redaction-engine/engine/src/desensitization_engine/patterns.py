"""Recognises what has a form of its own: numbers, addresses of mail and computers, names in Latin script."""

import bisect
import datetime
import re

_FULL_WIDTH = {code: code - 0xFEE0 for code in range(0xFF01, 0xFF5F)} | {0x3000: 0x20}

# Between the groups of a number. Characters without a width are used to hide one.
_GAP = r"[-\u2010-\u2015 \u00a0\u200b-\u200d\u2060\ufeff]?"


def to_half_width(text):
    """Of the same length, so that positions stay."""
    return text if text.isascii() else text.translate(_FULL_WIDTH)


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


def _is_grouped_id(text, digits):
    """Rows of other numbers hold a date now and then."""
    if not _ID_REGION.match(digits):
        return False
    total = sum(int(digit) * weight for digit, weight in zip(digits, _ID_WEIGHTS))
    return digits[-1].upper() == "10X98765432"[total % 11] or _ID_GROUPS.fullmatch(text) is not None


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


_BANK_CARD = re.compile(rf"(?<!\d)(?<!\d\.)[2-6]\d{{3}}(?:{_GAP}\d{{4}}){{2,3}}(?:{_GAP}\d{{1,4}})?(?![\d.]\d|\d)")


def _passes_luhn(digits):
    total = 0
    for position, digit in enumerate(reversed(digits)):
        value = int(digit) << (position & 1)
        total += value - 9 if value > 9 else value
    return total % 10 == 0


def find_bank_cards(text):
    for match in _BANK_CARD.finditer(text):
        digits = re.sub(r"\D", "", match[0])
        # Few other numbers look like UnionPay's, and a mistyped one still says too much.
        is_union_pay = digits.startswith("62") and 16 <= len(digits) <= 19
        if is_union_pay or (13 <= len(digits) <= 19 and _passes_luhn(digits)):
            yield match.span()


_PHONE = re.compile(
    rf"(?<!\d)(?<!\d\.)(?:(?:\+|00)?86{_GAP})?1[3-9]\d(?:{_GAP}\d{{4}}{_GAP}|\.\d{{4}}\.)\d{{4}}(?!\d)"
    rf"|(?<![\d.-])(?:\(0\d{{2,3}}\)|0\d{{2,3}}){_GAP}[2-9]\d{{2,3}}{_GAP}\d{{4}}(?![\d.])"
    rf"|(?<![\d.-])[48]00{_GAP}\d{{3}}{_GAP}\d{{4}}(?!\d)"
    rf"|(?<!\d)\+\d{{1,3}}{_GAP}(?:\(\d{{1,4}}\){_GAP})?\d{{2,4}}(?:{_GAP}\d{{2,4}}){{1,3}}(?!\d)"
    r"|(?<!\d)(?:\(\d{3}\) ?|\d{3}-)\d{3}-\d{4}(?!\d)"
)
# Chinese puts no space around an address or a name in Latin script. With re.ASCII, a word ends where it begins.
_MAIL_NAME = r"A-Za-z0-9_.+\u00c0-\u052f-"
_EMAIL = re.compile(
    rf"(?:(?<![{_MAIL_NAME}])[{_MAIL_NAME}]{{1,64}}|(?<![\w.+-])[\w.+-]{{0,63}}[\u3400-\u9fff])"
    r"@(?:[\w-]{1,63}\.)+(?:[A-Za-z]{2,24}|[\u4e00-\u9fff]{2,24})(?![A-Za-z0-9])"
)
_OCTET = r"(?:25[0-5]|2[0-4]\d|1?\d?\d)"
_IP = re.compile(
    rf"(?<![\d.])(?:{_OCTET}\.){{3}}{_OCTET}(?!\.?\d)"
    r"|(?<![\w:])(?:[0-9A-Fa-f]{1,4}:){7}[0-9A-Fa-f]{1,4}(?![\w:])"
    r"|(?<![\w:])(?:[0-9A-Fa-f]{1,4}:){1,6}(?::[0-9A-Fa-f]{1,4}){1,6}(?![\w:])",
    re.ASCII,
)
_UNIT = r"(?:万亿|[十百千]?[万亿]|[百千]|k|K|m|M|million|billion)?"
_CURRENCY = r"(?:元|圆|块钱|美元|美金|港元|港币|欧元|日元|英镑|韩元|人民币|円|원|RMB|CNY|USD|EUR|HKD|JPY|GBP|KRW)"
_AMOUNT = re.compile(
    rf"(?:(?:RMB|CNY|USD|EUR|HKD|JPY|GBP|KRW|人民币) ?|[¥￥$€£₩]) ?\d[\d,]*(?:\.\d+)? ?{_UNIT}{_CURRENCY}?"
    rf"|(?<![\d.,])\d[\d,]*(?:\.\d+)? ?{_UNIT} ?{_CURRENCY}(?![A-Za-z])"
    r"|(?<![零壹贰叁肆伍陆柒捌玖拾佰仟万亿])[零壹贰叁肆伍陆柒捌玖拾佰仟万亿]{2,}+[元圆](?:整|正|[零壹贰叁肆伍陆柒捌玖]角?分?)*"
)

_WORD = r"[A-Z][A-Za-z&'’-]*"
_LATIN_ADDRESS = re.compile(
    rf"(?<![\w-])\d{{1,6}}[A-Z]? (?:{_WORD} ){{1,4}}"
    r"(?:Street|St|Road|Rd|Avenue|Ave|Boulevard|Blvd|Lane|Ln|Drive|Dr|Court|Ct|Square|Sq|Highway|Hwy|Way)\b\.?"
    rf"(?:,? (?:Suite|Apt|Unit|Floor|Room|#) ?\w{{1,6}})?(?:, {_WORD}(?: {_WORD}){{0,2}})?(?:, [A-Z]{{2}} \d{{5}})?",
    re.ASCII,
)
_LATIN_ORGANIZATION = re.compile(
    rf"(?<![\w-]){_WORD}(?: (?:{_WORD}|&|of)){{0,5}},? "
    r"(?:Inc|Ltd|LLC|LLP|Corp|Corporation|GmbH|AG|PLC|Limited|Co\., ?Ltd|Holdings|University|Bank)\b\.?",
    re.ASCII,
)
_PERSON_SURNAME = r"[A-Z][a-z'’]+(?:-[A-Z][a-z]+)?"
_LATIN_PERSON = re.compile(
    rf"\b(?:Mr|Mrs|Ms|Dr|Prof)\.? {_PERSON_SURNAME}(?: {_PERSON_SURNAME}){{0,2}}",
    re.ASCII,
)


def _spans(pattern):
    return lambda text: (match.span() for match in pattern.finditer(text))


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
    "email": _spans(_EMAIL),
    "phone": _outside_codes(_spans(_PHONE)),
    "ip": _spans(_IP),
    "amount": _outside_codes(_spans(_AMOUNT)),
    "address": _spans(_LATIN_ADDRESS),
    "organization": _spans(_LATIN_ORGANIZATION),
    "person": _spans(_LATIN_PERSON),
}
