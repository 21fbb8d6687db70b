"""Which kind of document a content is: of a file by its name, of what is embedded in one by what it holds."""

import re

from .archive import COMPOUND_FILE, read_archive
from .embedded import TextWithFiles
from .encoding import decode
from .errors import EngineError
from .markup import MarkupDocument
from .metafiles import Metafile, is_metafile
from .office import MAIN_PARTS, OfficeDocument
from .packages import CompoundFile, Package
from .pictures import PICTURES, PictureDocument
from .text_files import JsonDocument, TextDocument

_SIGNATURES = (
    (rb"\x89PNG", ".png"),
    (rb"\xff\xd8\xff", ".jpg"),
    (rb"GIF8", ".gif"),
    (rb"BM....\0\0\0\0", ".bmp"),
    (rb"II\*\0|MM\0\*", ".tif"),
    (rb"RIFF....WEBP", ".webp"),
    (rb"PK\x03\x04", ".zip"),
    (rb"wOF[F2]|OTTO|ttcf|\0\x01\0\0\0", ".ttf"),
    (rb"(?:\xef\xbb\xbf)?\s*<\?xml", ".xml"),
    (rb".{0,1000}?%PDF-", ".pdf"),
)
_SIGNATURES = [(re.compile(signature, re.DOTALL), suffix) for signature, suffix in _SIGNATURES]
PACKAGES = (".docx", ".xlsx", ".pptx", ".docm", ".xlsm", ".pptm")
_FONTS = frozenset(".odttf .ttf .ttc .otf .fntdata .eot .fontobject .woff .woff2".split())
_CONTROL = re.compile(rb"[\x00-\x08\x0e-\x1f]")
_DECLARATION = re.compile(r"(<(?:meta|\?xml)\b[^<>]*?(?:charset|encoding)\s*=\s*[\"']?)[\w.:-]+", re.IGNORECASE)


def open_file(content, suffix, context):
    if suffix == ".pdf":
        from .pdf import PdfDocument

        return PdfDocument(content, context)
    if suffix in PICTURES:
        return PictureDocument(content, suffix, {"part": "image", "index": 1}, context)
    if suffix in PACKAGES:
        return OfficeDocument(read_archive(content, context.budget), suffix, context)
    return _open_text(content, suffix, context)


def _open_text(content, suffix, context):
    text, encoding = decode(content)

    def open_text(text):
        if suffix in (".json", ".jsonl"):
            return JsonDocument(text)
        if suffix in (".xml", ".svg", ".html", ".htm", ".vue"):
            return MarkupDocument(text, is_html=suffix not in (".xml", ".svg"))
        return TextDocument(text, suffix, encoding)

    if not encoding.startswith("utf-8"):
        # It goes on in UTF-8.
        text = _DECLARATION.sub(r"\1utf-8", text)
    return TextWithFiles(text, open_text, context) if ";base64," in text else open_text(text)


def open_part(content, suffix, location, context):
    """Gives nothing for what has no text for people."""
    suffix = next((kind for signature, kind in _SIGNATURES if signature.match(content)), suffix)
    if suffix in _FONTS:
        return None
    if suffix in PICTURES:
        return PictureDocument(content, suffix, {**location, "part": "image"}, context)
    if suffix == ".zip":
        parts = read_archive(content, context.budget)
        kind = next((kind for kind, part in MAIN_PARTS.items() if part in parts), None)
        return OfficeDocument(parts, kind, context) if kind else Package(parts, location, context)
    if content.startswith(COMPOUND_FILE):
        return CompoundFile(content, location, context)
    if is_metafile(content):
        return Metafile(content, location, context)
    if suffix != ".pdf" and _CONTROL.search(content[:10_000]) and not content.startswith((b"\xff\xfe", b"\xfe\xff")):
        raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED")
    if content.startswith(b"{\\rtf"):
        # Its other characters are written as codes.
        context.leave_unread()
    return open_file(content, suffix, context)
