"""A PDF of an office document. Without LibreOffice it shows the text in its order, without the layout."""

import html
import io
import os
import re

from . import mupdf
from .conversion import convert
from .documents import Budget, Report
from .errors import EngineError
from .office import OfficeDocument

_STYLE = "body { font-family: sans-serif; font-size: 10pt } h2 { font-size: 12pt }"
_WIDE = re.compile(r"[\u1100-\uffff]+")
_MAX_PARAGRAPHS = 20_000


class _Context:
    cleans_authors = False
    author_label = ""
    messages = {}

    def __init__(self):
        self.budget = Budget()
        self.report = Report()

    @staticmethod
    def open_picture(*_):
        return None


def _in_wide_font(match):
    return f'<span class="wide">{match[0]}</span>'


def _heading(location):
    return f"<h2>{location['index']}</h2>" if location["part"] in ("sheet", "slide") else ""


def _as_html(document):
    parts, last = [], None
    readable = [
        fragment
        for fragment in document.fragments
        if fragment.kind != "metadata" and (fragment.source and len(fragment.source[0].text) > 0)
    ]
    for fragment in readable[:_MAX_PARAGRAPHS]:
        place = (fragment.location["part"], fragment.location["index"])
        if place != last:
            parts.append(_heading(fragment.location))
            last = place
        cell = fragment.location.get("cell")
        parts.append(f"<p>{f'<b>{cell}</b> ' if cell else ''}{_WIDE.sub(_in_wide_font, html.escape(fragment.text))}</p>")
    return "".join(parts) or "<p></p>"


def write_preview(source, target, engine):
    if engine.office_program():
        content = convert(source, "pdf", engine)
    else:
        content = _lay_out(source, engine.fonts_folder())
    with open(target, "wb") as file:
        file.write(content)


def _lay_out(source, fonts):
    try:
        fitz = mupdf.load()
    except ImportError:
        raise EngineError("CONVERSION_UNAVAILABLE") from None
    with open(source, "rb") as file:
        document = OfficeDocument(file.read(), os.path.splitext(source)[1].lower(), _Context())
    style, archive = _STYLE, None
    if fonts and (names := [name for name in sorted(os.listdir(fonts)) if name.endswith(".ttf")]):
        style += f"@font-face {{ font-family: wide; src: url({names[0]}) }} .wide {{ font-family: wide }}"
        archive = fitz.Archive(fonts)
    story = fitz.Story(html=_as_html(document), user_css=style, archive=archive)
    output = io.BytesIO()
    writer = fitz.DocumentWriter(output)
    page, has_more = fitz.paper_rect("a4"), True
    while has_more:
        device = writer.begin_page(page)
        has_more, _ = story.place(page + (50, 50, -50, -50))
        story.draw(device)
        writer.end_page()
    writer.close()
    return output.getvalue()
