"""What cameras and programs note beside a picture or a document: whose it is, where and with what it was made."""

import html
import re

from .documents import Fragment
from .encoding import encoding_of
from .markup import Markup

# What programs write where nobody has given a name.
_NOBODY = frozenset(
    "admin administrator anonymous apache author default dell docx excel guest hewlett home hp inc lenovo libreoffice "
    "microsoft named none of office openoffice openpyxl org owner packard pc poi powerpoint pptx pptxgenjs public python "
    "root system test un unknown unnamed user username windows word wps xlsxwriter 中国 作者 佚名 匿名 微软 微软用户 未知 "
    "用户 管理员".split()
)

_DETAILS, _GPS = 0x8769, 0x8825
_EXIF_TYPES = {0x013B: "person", 0x8298: "person", 0x9C9D: "person", 0xA430: "person"}
_SOFTWARE, _USER_COMMENT, _WIDE_TAGS = 0x0131, 0x9286, range(0x9C9B, 0x9CA0)
_IPTC_TYPES = {(2, 80): "person", (2, 110): "person", (2, 118): "person", (2, 90): "address", (2, 92): "address"}
_XMP_TYPES = {
    **dict.fromkeys(
        "creator Author Artist OwnerName CameraOwnerName Credit CaptionWriter PersonInImage PersonDisplayName".split(), "person"
    ),
    **dict.fromkeys("City Location Sublocation CiAdrExtadr CiAdrCity GPSLatitude GPSLongitude".split(), "address"),
}
_XMP_PROGRAMS = frozenset("CreatorTool Producer Software softwareAgent xmptk".split())
_XMP_FIELD = re.compile(
    rf"<[\w.-]+:({'|'.join(_XMP_TYPES)})(?:\s[^>]*)?>(.*?)</[\w.-]+:\1>|[\w.-]+:({'|'.join(_XMP_TYPES)})=(?:\"([^\"]*)\"|'([^']*)')",
    re.DOTALL,
)


def name_program(text):
    """Its version may look like an address in a network."""
    return re.sub(r"(?<=\d)\.(?=\d)", " ", text)


def is_somebody(name):
    return any(word not in _NOBODY for word in re.findall(r"[^\W\d_]+", name.lower()))


def fragments_of(notes, location):
    """`notes` are texts with the types that their fields give them, if any. Most are noted several times."""
    types = {text.strip(): type for text, type in notes if type and (type != "person" or is_somebody(text))}
    rest = dict.fromkeys(text for text, _ in notes if text.strip() not in types)
    yield from (Fragment(text, location, "metadata", type=type) for text, type in types.items() if text)
    if any(rest):
        yield Fragment("\n".join(rest), location, "metadata")


def read_xmp(packet):
    for match in _XMP_FIELD.finditer(packet):
        type = _XMP_TYPES[match[1] or match[3]]
        for text in re.split(r"<[^>]*>", match[2] or match[4] or match[5] or ""):
            if text.strip():
                yield html.unescape(text.strip()), type
    for fragment in Markup(packet, None).fragments:
        field = re.split("@", fragment.source[0].of or "")[-1]
        yield name_program(fragment.text) if field in _XMP_PROGRAMS else fragment.text, None


def _decode(content):
    return content.decode(encoding_of(content), "replace")


def _read_exif(exif):
    for tag, value in [*exif.items(), *exif.get_ifd(_DETAILS).items()]:
        text = value
        if isinstance(value, bytes) and tag in _WIDE_TAGS:
            text = value.decode("utf-16-le", "ignore")
        elif isinstance(value, bytes) and tag == _USER_COMMENT:
            text = value[8:].decode("utf-16" if value.startswith(b"UNICODE") else "utf-8", "ignore")
        elif isinstance(value, str):
            # Read as if it were Latin.
            text = _decode(value.encode("latin-1", "ignore")) or value
        if isinstance(text, str):
            yield name_program(text) if tag == _SOFTWARE else text.strip("\0 "), _EXIF_TYPES.get(tag)
    yield from _read_place(exif.get_ifd(_GPS))


def _read_place(gps):
    try:
        degrees = [sum(float(part) / 60**index for index, part in enumerate(gps[key])) for key in (2, 4)]
    except (KeyError, TypeError, ValueError, ZeroDivisionError):
        return
    # Not a number, and the sea off Africa, stand for an unknown place.
    if any(value > 0 for value in degrees):
        latitude, longitude = (value * (-1 if gps.get(key) in ("S", "W") else 1) for value, key in zip(degrees, (1, 3)))
        yield f"{latitude:.6f}, {longitude:.6f}", "address"


def notes_of(picture):
    from PIL import IptcImagePlugin

    yield from _read_exif(picture.getexif())
    for field, value in (IptcImagePlugin.getiptcinfo(picture) or {}).items():
        for content in value if isinstance(value, list) else [value]:
            if field[0] == 2 and isinstance(content, bytes):
                yield _decode(content), _IPTC_TYPES.get(field)
    packets = [value for _, value in getattr(picture, "applist", ()) if value.startswith(b"http://ns.adobe.com/xap/")]
    for value in [*picture.info.values(), *packets, getattr(picture, "tag_v2", {}).get(700)]:
        text = value.decode("utf-8", "ignore") if isinstance(value, bytes) else value
        if not isinstance(text, str):
            continue
        if "<x:xmpmeta" in text:
            yield from read_xmp(text[text.index("<x:xmpmeta") :])
        elif text.isprintable():
            yield text, None
