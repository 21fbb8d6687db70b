"""PDF files: the text itself is taken out of the pages, and so is everything that is not on one."""

import io
import re

from . import mupdf
from .documents import Fragment
from .errors import EngineError
from .pictures import boxes_of

_MAX_PAGES = 500
_SCALE = 2.0


class PdfDocument:
    def __init__(self, content, context):
        fitz = mupdf.load()
        self._fitz = fitz
        self._context = context
        try:
            self._file = fitz.open(stream=content, filetype="pdf")
        except Exception:
            raise EngineError("FILE_INVALID") from None
        if self._file.needs_pass:
            raise EngineError("DOCUMENT_ENCRYPTED")
        if self._file.page_count > _MAX_PAGES:
            raise EngineError("DOCUMENT_TOO_LARGE")
        if self._file.page_count == 0:
            raise EngineError("FILE_INVALID")
        self._show_hidden_layers()
        self.fragments = []
        # For each fragment: what it is, its page, and the boxes of its characters or of the words read there.
        self._places = []
        for number in range(self._file.page_count):
            self._read_page(number)
            context.progress("extract", completedPages=number + 1, totalPages=self._file.page_count)
        self._read_surroundings()

    def _show_hidden_layers(self):
        layers = self._file.get_ocgs() if hasattr(self._file, "get_ocgs") else {}
        if layers:
            self._file.set_layer(-1, basestate="ON", on=list(layers), off=[])

    def _add(self, text, location, place, kind="body"):
        if text.strip():
            self.fragments.append(Fragment(text, location, kind))
            self._places.append(place)

    def _read_page(self, number):
        page = self._file[number]
        location = {"part": "page", "index": number + 1}
        content = page.get_text("rawdict", flags=self._fitz.TEXT_PRESERVE_WHITESPACE)
        for block in content["blocks"]:
            text, boxes = [], []
            for line in block.get("lines", ()):
                characters = [character for span in line["spans"] for character in span["chars"]]
                if text and characters and text[-1].isascii() and characters[0]["c"].isascii() and not text[-1].isdigit():
                    text.append(" ")
                    boxes.append(None)
                for character in characters:
                    text.append(character["c"])
                    boxes.append(character["bbox"])
            self._add("".join(text), location, ("text", number, boxes))
        for annotation in page.annots() or ():
            said = "\n".join(value for value in annotation.info.values() if value)
            self._add(said, location, ("annotation", number, None), "comment")
        for field in page.widgets() or ():
            said = "\n".join(str(value) for value in (field.field_value, field.field_label, field.field_name) if value)
            self._add(said, location, ("field", number, None))
        for link in page.get_links():
            self._add(link.get("uri") or link.get("file") or "", location, ("link", number, None))
        pictures = [self._fitz.Rect(picture["bbox"]) for picture in page.get_image_info()]
        if pictures:
            self._read_pictures(page, number, location, pictures)

    def _read_pictures(self, page, number, location, areas):
        if not self._context.reads_pictures:
            self._context.skip_picture()
            return
        from PIL import Image

        pixels = page.get_pixmap(matrix=self._fitz.Matrix(_SCALE, _SCALE), alpha=False)
        self._context.budget.take(pixels.width * pixels.height // 16)
        picture = Image.frombytes("RGB", (pixels.width, pixels.height), pixels.samples)
        text, words = self._context.text_reader().read(picture)
        # The text between the pictures has been read from the page itself.
        words = [word for word in words if any(_center(word.box) in area for area in areas)]
        self._add(text, location, ("picture", number, words))

    def _read_surroundings(self):
        metadata = "\n".join(str(value) for key, value in (self._file.metadata or {}).items() if value and key in (
            "title", "author", "subject", "keywords", "creator"))
        self._add(metadata, {"part": "metadata", "index": 1}, ("metadata", None, None), "metadata")
        self._add("\n".join(entry[1] for entry in self._file.get_toc()), {"part": "document", "index": 1}, ("outline", None, None))
        if self._file.embfile_count():
            raise EngineError("EMBEDDED_OBJECT_UNSUPPORTED")

    def write(self, edits):
        fitz, file = self._fitz, self._file
        by_page, fields = {}, False
        for index, changes in edits.items():
            kind, number, place = self._places[index]
            if number is not None:
                by_page.setdefault(number, []).append((kind, place, changes))
            fields = fields or kind == "field"
        if edits:
            file.set_toc([])
        for number, places in by_page.items():
            page = file[number]
            texts = []
            for kind, place, changes in places:
                if kind == "text":
                    texts += [(rectangles, edit.text) for edit in changes if (rectangles := _lines_of(place, edit))]
                elif kind == "picture":
                    for edit in changes:
                        boxes = [tuple(side / _SCALE for side in box) for box in boxes_of(place, edit)]
                        texts += [([box], None) for box in boxes]
            self._remove_extras(page, {kind for kind, _, _ in places})
            self._replace(page, texts)
        # Also drops earlier versions of the file, which hold the original text.
        file.scrub(redact_images=1, remove_links=False, reset_responses=False)
        file.set_metadata({})
        file.del_xml_metadata()
        if edits:
            self._context.report.warnings.add("metadata-cleaned")
        if fields:
            self._context.report.warnings.add("fields-flattened")
            self._context.report.adjust("flattenedFieldCount")
        output = io.BytesIO()
        file.save(output, garbage=4, deflate=True, clean=True)
        return output.getvalue()

    def _remove_extras(self, page, kinds):
        if "annotation" in kinds:
            for annotation in list(page.annots() or ()):
                page.delete_annot(annotation)
        if "field" in kinds:
            for field in list(page.widgets() or ()):
                page.delete_widget(field)
        if "link" in kinds:
            for link in page.get_links():
                page.delete_link(link)

    def _replace(self, page, texts):
        fitz = self._fitz
        if not texts:
            return
        for rectangles, text in texts:
            for rectangle in rectangles:
                fill = (0.2, 0.2, 0.2) if text is None else False
                page.add_redact_annot(fitz.Rect(rectangle) + (0.2, 0.8, -0.2, -0.8), fill=fill, cross_out=False)
        page.apply_redactions(images=fitz.PDF_REDACT_IMAGE_PIXELS)
        for rectangles, text in texts:
            if not text:
                continue
            left, top, right, bottom = rectangles[0]
            size = 0.85 * (bottom - top)
            # The Chinese font has only wide letters.
            runs = [(run, "helv" if run.isascii() else "china-s") for run in re.findall(r"[\x20-\x7e]+|[^\x20-\x7e]+", text)]
            length = sum(fitz.get_text_length(run, fontname=font, fontsize=size) for run, font in runs)
            size = max(1, size * min(1, (right - left) / length))
            for run, font in runs:
                page.insert_text((left, bottom - 0.22 * (bottom - top)), run, fontname=font, fontsize=size)
                left += fitz.get_text_length(run, fontname=font, fontsize=size)


def _center(box):
    return (box[0] + box[2]) / 2 / _SCALE, (box[1] + box[3]) / 2 / _SCALE


def _lines_of(boxes, edit):
    """One rectangle for each line that a finding goes over."""
    lines = []
    for box in boxes[edit.start : edit.end]:
        if box is None:
            continue
        last = lines[-1] if lines else None
        if last and abs(last[1] - box[1]) < (box[3] - box[1]) / 2 and box[0] >= last[0]:
            lines[-1] = (last[0], min(last[1], box[1]), max(last[2], box[2]), max(last[3], box[3]))
        else:
            lines.append(tuple(box))
    return lines
