"""Reads the text in pictures with Tesseract, whichever way it runs, and tells where each part of it stands."""

import hashlib
import io
import os
import re
import shutil
import subprocess
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from xml.etree import ElementTree

from .errors import EngineError
from .open_tables import find_open_cells
from .picture_lines import FEW_CHINESE, text_of
from .readings import Reading
from .ruled_tables import Cell, find_cells, find_forms, sheets_of, without_rules
from .views import View, back, box_of, has_ink, prepare, skew

_TIMEOUT_SECONDS = 180
_MOST_THREADS = 4
# With fewer, the text may run another way.
_FEW_CHARACTERS = 12
_SMALL_SIDE, _LARGE_SIDE = 1600, 5000
_TRIAL_SIDE = 2000
# Tesseract knows letters of some 30 pixels best.
_BEST_LETTERS, _LARGE_LETTERS = 32, 46
# With both at once, it takes rare Chinese characters for Latin letters, and names are made of such.
_CHINESE, _ENGLISH = "chi_sim", "eng"
_LATIN_SHARE = 0.1
# The lightest part of what was painted over.
_COVERED = 80
_SOFTNESS = 0.9, 1.2
# Between characters from boxes of their own, if they weren't read well without one.
_SPACES = 4, 8
# What is read better without Chinese.
_LATIN_WORD = re.compile(r"[A-Za-z]{3}")
_LATIN = re.compile(rf"{_LATIN_WORD.pattern}|\d{{4}}|\d,\d{{3}}")


def _weight(text):
    """How much a reading of a number tells."""
    return sum(sign.isdigit() for sign in text), "¥" in text


def _is_even(cell, lines):
    """Whether there is a character for each box, where a form has these."""
    return len(cell.boxes) in (1, sum(not sign.isspace() for sign in text_of(lines)))


class TextReader:
    """Finds Tesseract with its languages in a component's folder, else on the search path."""

    def __init__(self, folder, performance):
        bundled = os.path.join(folder or "", "bin", "tesseract.exe" if os.name == "nt" else "tesseract")
        self._program = bundled if folder and os.path.isfile(bundled) else shutil.which("tesseract")
        self._data = os.path.join(folder, "tessdata") if folder and self._program == bundled else None
        self._performance = performance
        # The same logo stands on each page.
        self._known = {}
        # Each thread reads another picture.
        self._last = threading.local()
        self._threads = ThreadPoolExecutor(min(_MOST_THREADS, max(1, (os.cpu_count() or 1) // 2)))
        if not self._program:
            raise EngineError("OCR_MISSING")

    def start(self, picture, degrees=0):
        """Reads one picture beside others. Gives what will hold its reading."""
        return self._threads.submit(self.read, picture, degrees)

    def read(self, picture, degrees=0):
        """`degrees` tells how far its text is turned, as far as that is known."""
        picture = picture if picture.mode == "RGB" else picture.convert("RGB")
        key = picture.size, degrees, hashlib.blake2b(picture.tobytes()).digest()
        if key not in self._known:
            self._known[key] = self._read(picture, degrees)
            self._last.page = None
        else:
            self._performance.count("ocrCacheHits")
        return self._known[key]

    def read_again(self, picture, reading, places):
        """Reads what is left of the lines and cells that were covered at these places."""
        if not reading.is_alike():
            return self.read(picture, reading.view.degrees)
        page, matrix = prepare(picture, reading.view)
        boxes = [box_of(back(matrix, corner) for corner in corners) for corners in places]
        page = without_rules(page)[0]
        for box in boxes:
            # What is covered indeed needs no reading.
            if (inside := (box[0] + 2, box[1] + 2, box[2] - 2, box[3] - 2))[0] < inside[2] and inside[1] < inside[3]:
                if page.crop(inside).getextrema()[1] < _COVERED:
                    page.paste(255, box)
        cells = [cell for cell in reading.cells_at(boxes) if any(has_ink(page, box) for box in cell.boxes)]
        read = self._read_cells(page, cells, reading, _CHINESE if reading.has_chinese() else _ENGLISH)
        again = Reading(reading.view)
        again.take_lines([line for lines in read.values() for line in lines])
        return again

    def _read(self, picture, degrees):
        longest = max(picture.size)
        scale = 2 if longest < _SMALL_SIDE else min(1, _LARGE_SIDE / longest)
        degrees += skew(picture)
        reading = self._read_turned(picture, View(degrees, scale))
        if reading.turned:
            reading = self._read_turned(picture, View(degrees + reading.turned, scale))
        if (height := reading.letters()) > _LARGE_LETTERS:
            smaller = View(reading.view.degrees, reading.view.scale * _BEST_LETTERS / height)
            large, reading = reading, self._read_turned(picture, smaller)
            reading.improve(large)
        if reading.latin_share() > _LATIN_SHARE:
            chinese, reading = reading, self._read_turned(picture, reading.view, language=_ENGLISH)
            reading.improve(chinese)
        self._read_tables(picture, reading)
        self._read_gaps(picture, reading)
        if reading.seen and reading.certain < _FEW_CHARACTERS:
            # Too few to tell how they run.
            for turn in (0, 90, 180, 270):
                view = View(degrees + turn, min(scale, _TRIAL_SIDE / longest))
                reading.join(self._read_turned(picture, view, finds_direction=False))
        return reading

    def _read_turned(self, picture, view, finds_direction=True, language=_CHINESE):
        reading = Reading(view)
        reading.take(self._run(self._page(picture, view)[0], language, "12" if finds_direction else "11"))
        return reading

    def _page(self, picture, view):
        """The picture without a table's lines, and where they were. One is read several times in a row."""
        last = getattr(self._last, "page", None)
        if last is None or last[0] is not picture or last[1] is not view:
            last = self._last.page = picture, view, without_rules(prepare(picture, view)[0])
        return last[2]

    def _read_gaps(self, picture, reading):
        """On a whole page, Tesseract loses some characters at a line's beginning, or a few words."""
        page, _ = self._page(picture, reading.view)
        gaps = {Cell([tuple(box)], None): line for line, box in reading.find_gaps(page)}
        if gaps:
            for cell, lines in self._read_cells(page, [*gaps], reading, _CHINESE).items():
                gaps[cell].complete(lines)
            reading.arrange()

    def _read_tables(self, picture, reading):
        """On a whole page, Tesseract loses cells, or takes them apart."""
        from PIL import ImageFilter

        page, rules = self._page(picture, reading.view)
        forms = find_forms(page, rules, reading.letters())
        cells = [cell for cell in find_cells(page, rules, reading.letters()) if not any(form.touches(cell) for form in forms)]
        cells = sorted([*forms, *cells], key=lambda cell: cell.boxes[0][1])
        others = find_open_cells(page, reading.lines_outside(cells), reading.letters())
        cells += [cell for cell in others if not any(cell.touches(other) for other in cells)]
        read = self._read_cells(page, cells, reading, _CHINESE)
        for softness in _SOFTNESS:
            # Some words that are perfectly clear are only seen when they are less so.
            missing = [cell for cell in cells if cell not in read]
            read |= self._read_cells(page.filter(ImageFilter.GaussianBlur(softness)), missing, reading, _CHINESE)
        others = [cell for cell, lines in read.items() if sum(line.chinese for line in lines) < FEW_CHINESE and _LATIN.search(text_of(lines))]
        for cell, lines in self._read_cells(page, others, reading, _ENGLISH).items():
            before, text = text_of(read[cell]), text_of(lines)
            if _is_even(cell, lines) and (_LATIN_WORD.search(before) or _weight(text) > _weight(before)):
                read[cell] = lines
        for space in _SPACES:
            # Where they stand close to each other, some characters are read twice. Each box has one.
            uneven = [cell for cell, lines in read.items() if not _is_even(cell, lines)]
            again = self._read_cells(page, uneven, reading, _CHINESE, space)
            read |= {cell: lines for cell, lines in again.items() if _is_even(cell, lines)}
        read |= reading.unread(page, [cell for cell in cells if cell not in read])
        reading.take_cells({cell: read[cell] for cell in cells if cell in read})

    def _read_cells(self, page, cells, reading, language, space=0):
        read = {}
        for sheet in sheets_of(page, cells, space):
            for line in reading.lines_of_cells(self._run(sheet.picture, language, "6"), sheet):
                read.setdefault(line.cell, []).append(line)
        return read

    def _run(self, page, language, segmentation):
        started = time.perf_counter()
        content = io.BytesIO()
        page.save(content, "PNG", compress_level=1)
        command = [self._program, "stdin", "stdout", "-l", language, "--psm", segmentation]
        # The last tells letters from paper by what is around them, as photos are lit unevenly.
        for setting in ("tessedit_create_hocr=1", "hocr_char_boxes=1", "thresholding_method=2"):
            command += ["-c", setting]
        if self._data:
            command[3:3] = ["--tessdata-dir", self._data]
        try:
            outcome = subprocess.run(
                command,
                input=content.getvalue(),
                capture_output=True,
                timeout=_TIMEOUT_SECONDS,
                # More threads wait for each other on a busy computer, and take longer than one.
                env={**os.environ, "OMP_THREAD_LIMIT": "1"},
                check=False,
            )
        except subprocess.TimeoutExpired:
            raise EngineError("DOCUMENT_TOO_LARGE") from None
        self._performance.add("ocrMs", started)
        self._performance.count("ocrCalls")
        if outcome.returncode != 0:
            raise EngineError("PROCESSING_FAILED")
        return ElementTree.fromstring(outcome.stdout)
