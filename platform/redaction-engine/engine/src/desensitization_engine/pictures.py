"""Text in pictures: read by Tesseract, and painted over in the pixels themselves."""

import csv
import io
import os
import shutil
import subprocess
import time

from .documents import Fragment
from .errors import EngineError

_MAX_PIXELS = 100_000_000
_MAX_FRAMES = 200
_TIMEOUT_SECONDS = 180
_LOW_CONFIDENCE = 60
_FORMATS = {".png": "PNG", ".bmp": "BMP", ".webp": "WEBP", ".tif": "TIFF", ".tiff": "TIFF"}


class Word:
    __slots__ = ("start", "end", "box", "confidence")

    def __init__(self, start, end, box, confidence):
        self.start = start
        self.end = end
        self.box = box
        self.confidence = confidence


class TextReader:
    """Finds Tesseract with its languages in a component's folder, else on the search path."""

    def __init__(self, folder, performance):
        bundled = os.path.join(folder or "", "bin", "tesseract.exe" if os.name == "nt" else "tesseract")
        self._program = bundled if folder and os.path.isfile(bundled) else shutil.which("tesseract")
        self._data = os.path.join(folder, "tessdata") if folder and self._program == bundled else None
        self._performance = performance
        if not self._program:
            raise EngineError("OCR_MISSING")

    def read(self, picture):
        """Gives the text in lines, and the words with their place in it and in the picture."""
        started = time.perf_counter()
        command = [self._program, "stdin", "stdout", "-l", "chi_sim+eng", "--psm", "11", "tsv"]
        if self._data:
            command[3:3] = ["--tessdata-dir", self._data]
        content = io.BytesIO()
        picture.save(content, "PNG", compress_level=1)
        try:
            outcome = subprocess.run(
                command,
                input=content.getvalue(),
                capture_output=True,
                timeout=_TIMEOUT_SECONDS,
                env={**os.environ, "OMP_THREAD_LIMIT": "2"},
                check=False,
            )
        except subprocess.TimeoutExpired:
            raise EngineError("DOCUMENT_TOO_LARGE") from None
        self._performance.add("ocrMs", started)
        self._performance.count("ocrCalls")
        if outcome.returncode != 0:
            raise EngineError("PROCESSING_FAILED")
        return _read_words(outcome.stdout.decode("utf-8", "replace"))


def _read_words(table):
    text, words, last_line = "", [], None
    for row in csv.DictReader(io.StringIO(table), delimiter="\t", quoting=csv.QUOTE_NONE):
        word = (row.get("text") or "").strip()
        if not word:
            continue
        line = (row["block_num"], row["par_num"], row["line_num"])
        if last_line is not None:
            # Tesseract cuts Chinese into single characters.
            is_joined = line == last_line and not (text[-1].isascii() and word[0].isascii())
            text += "" if is_joined else " " if line == last_line else "\n"
        last_line = line
        left, top, width, height = (int(row[key]) for key in ("left", "top", "width", "height"))
        words.append(Word(len(text), len(text) + len(word), (left, top, left + width, top + height), float(row["conf"])))
        text += word
    return text, words


def boxes_of(words, edit):
    return [word.box for word in words if word.start < edit.end and word.end > edit.start]


class PictureDocument:
    def __init__(self, content, suffix, location, context):
        from PIL import Image, ImageOps, ImageSequence

        self._suffix = suffix
        try:
            picture = Image.open(io.BytesIO(content))
            if picture.width * picture.height > _MAX_PIXELS or getattr(picture, "n_frames", 1) > _MAX_FRAMES:
                raise EngineError("IMAGE_TOO_LARGE")
            self._frames = []
            for frame in ImageSequence.Iterator(picture):
                context.budget.take(frame.width * frame.height // 16)
                upright = ImageOps.exif_transpose(frame)
                self._frames.append(upright if upright is not frame else frame.copy())
        except EngineError:
            raise
        except Exception:
            raise EngineError("FILE_INVALID") from None
        if len(self._frames) > 1 and suffix not in (".tif", ".tiff"):
            raise EngineError("MULTIFRAME_IMAGE_UNSUPPORTED")
        self.fragments = []
        self._words = []
        for index, frame in enumerate(self._frames, 1):
            place = {**location, "index": index} if len(self._frames) > 1 else location
            text, words = context.text_reader().read(frame.convert("RGB"))
            self.fragments.append(Fragment(text, place))
            self._words.append(words)
            if any(word.confidence < _LOW_CONFIDENCE for word in words):
                context.report.warnings.add("ocr-low-confidence")

    def write(self, edits):
        from PIL import ImageDraw

        frames = []
        for index, frame in enumerate(self._frames):
            if frame.mode in ("P", "1", "I;16", "CMYK", "PA"):
                frame = frame.convert("RGBA" if "transparency" in frame.info else "RGB")
            draw = ImageDraw.Draw(frame)
            for edit in edits.get(index, ()):
                for left, top, right, bottom in boxes_of(self._words[index], edit):
                    margin = max(2, (bottom - top) // 8)
                    draw.rectangle((left - margin, top - margin, right + margin, bottom + margin), fill=_dark(frame))
            # What cameras and programs write beside the pixels stays behind.
            frame.info = {}
            if hasattr(frame, "_exif"):
                frame._exif = None
            frames.append(frame)
        output = io.BytesIO()
        if self._suffix in (".jpg", ".jpeg"):
            frames[0].convert("RGB").save(output, "JPEG", quality=92)
        else:
            more = {"save_all": True, "append_images": frames[1:]} if len(frames) > 1 else {}
            frames[0].save(output, _FORMATS[self._suffix], **more)
        return output.getvalue()


def _dark(frame):
    return {"L": 40, "LA": (40, 255), "RGBA": (40, 40, 40, 255), "F": 40, "I": 40}.get(frame.mode, (40, 40, 40))
