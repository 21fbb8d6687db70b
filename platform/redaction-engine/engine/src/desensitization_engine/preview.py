"""A PDF of an office document. Without LibreOffice it shows the text in its order, without the layout."""

import html
import io
import os
import re
import zipfile
from xml.etree import ElementTree

from . import mupdf
from .conversion import convert
from .errors import EngineError

_STYLE = "body { font-family: sans-serif; font-size: 10pt } h2 { font-size: 12pt }"
_WIDE = re.compile(r"[\u1100-\uffff]+")
_MAX_LINES = 10_000


def _named(element, name):
    return (each for each in element.iter() if each.tag.rpartition("}")[2] == name)


def _text(element):
    return "".join(each.text or "" for each in _named(element, "t"))


def _rows(sheet, strings):
    for row in _named(sheet, "row"):
        cells = []
        for cell in _named(row, "c"):
            value = next(_named(cell, "v"), None)
            text = _text(cell) if value is None else value.text or ""
            cells.append(strings[int(text)] if cell.get("t") == "s" and text else text)
        if any(cells):
            yield " | ".join(cells)


def _lines(package):
    """Gives (line, whether it is a heading) in the order of the pages, slides or sheets."""
    names = sorted(package.namelist(), key=lambda name: (len(name), name))

    def read(pattern):
        return [ElementTree.fromstring(package.read(name)) for name in names if re.fullmatch(pattern, name)]

    strings = [_text(item) for table in read(r"xl/sharedStrings\.xml") for item in _named(table, "si")]
    for number, sheet in enumerate(read(r"xl/worksheets/[^/]+\.xml"), 1):
        yield str(number), True
        yield from ((row, False) for row in _rows(sheet, strings))
    for number, slide in enumerate(read(r"ppt/slides/[^/]+\.xml"), 1):
        yield str(number), True
        yield from ((_text(paragraph), False) for paragraph in _named(slide, "p"))
    for document in read(r"word/(?:document|footnotes|comments)\.xml"):
        yield from ((_text(paragraph), False) for paragraph in _named(document, "p"))


def _as_html(line, is_heading):
    text = _WIDE.sub(lambda match: f'<span class="wide">{match[0]}</span>', html.escape(line))
    return f"<h2>{text}</h2>" if is_heading else f"<p>{text}</p>"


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
    with zipfile.ZipFile(source) as package:
        lines = [(line, is_heading) for line, is_heading in _lines(package) if line.strip()][:_MAX_LINES]
    style, archive = _STYLE, None
    if fonts and (names := [name for name in sorted(os.listdir(fonts)) if name.endswith(".ttf")]):
        style += f"@font-face {{ font-family: wide; src: url({names[0]}) }} .wide {{ font-family: wide }}"
        archive = fitz.Archive(fonts)
    content = "".join(_as_html(*line) for line in lines) or "<p></p>"
    story = fitz.Story(html=content, user_css=style, archive=archive)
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
