"""Pictures: what is found in them is painted over in the pixels themselves."""

import io
import re

from .documents import Fragment
from .errors import EngineError
from .notes import fragments_of, notes_of
from .readings import join_scans

_MAX_PIXELS = 100_000_000
_MAX_FRAMES = 200
# Each is read, which takes seconds.
_MAX_MOVING_FRAMES = 20
_MAX_ATTEMPTS = 3
_PRIVATE_SEGMENTS = {0xE1, *range(0xE3, 0xEE), 0xEF, 0xFE}
_ORIENTATION = 0x0112
# Anything but a byte of pixels that looks like a mark, and those between parts of the pixels.
_MARKER, _END = re.compile(rb"\xff[^\x00\xff\xd0-\xd7]", re.DOTALL), 0xD9
FORMATS = {
    ".png": "PNG", ".bmp": "BMP", ".webp": "WEBP", ".tif": "TIFF", ".tiff": "TIFF", ".jpg": "JPEG", ".jpeg": "JPEG", ".gif": "GIF",
}
PICTURES = tuple(FORMATS)


def held_in(text, holds_finding):
    """Where a finding stands in a text, by cutting that off from both ends."""
    start = 0
    while holds_finding(text[start:]):
        last, end = start, len(text)
        while end - last > 1:
            middle = (last + end) // 2
            last, end = (last, middle) if holds_finding(text[start:middle]) else (middle, end)
        first, after = start, end
        while after - first > 1:
            middle = (first + after) // 2
            first, after = (middle, after) if holds_finding(text[middle:end]) else (first, middle)
        yield first, end
        start = end


def cover(picture, places, fill=None):
    from PIL import ImageDraw

    draw = ImageDraw.Draw(picture)
    fill = fill or {"L": 40, "LA": (40, 255), "RGBA": (40, 40, 40, 255), "F": 40, "I": 40, "1": 0}.get(picture.mode, (40, 40, 40))
    for corners in places:
        draw.polygon(corners, fill=fill)


def whole(picture):
    """What still says too much after several attempts goes as a whole."""
    width, height = picture.size
    return (0, 0), (width, 0), (width, height), (0, height)


def find_legible(reader, picture, reading, places, holds_finding):
    """Reads a picture again where it was covered. Gives the places where a finding still stands."""
    again = reader.read_again(picture, reading, places)
    return again.places(picture, held_in(again.text, holds_finding))


def without_notes(content, orientation=1):
    """A JPEG file without what cameras and programs write beside the pixels and behind them; their colours stay."""
    position, parts = 2, [content[:2]]
    if orientation in range(2, 9):
        tag = _ORIENTATION.to_bytes(2, "big") + b"\0\3\0\0\0\1" + orientation.to_bytes(2, "big") + b"\0\0"
        note = b"Exif\0\0MM\0*\0\0\0\x08\0\1" + tag + b"\0\0\0\0"
        parts.append(b"\xff\xe1" + (len(note) + 2).to_bytes(2, "big") + note)
    while marker := _MARKER.search(content, position):
        kind = marker[0][1]
        if kind == _END:
            return b"".join([*parts, content[position : marker.end()]])
        end = marker.end() + int.from_bytes(content[marker.end() : marker.end() + 2], "big")
        # Several pictures in a file have their own notes.
        is_kept = kind not in _PRIVATE_SEGMENTS and content[marker.end() + 2 : marker.end() + 6] not in (b"MPF\0", b"JFXX")
        parts.append(content[position : end if is_kept else marker.start()])
        position = end
    return b"".join([*parts, content[position:]])


class PictureDocument:
    def __init__(self, content, suffix, location, context):
        from PIL import Image, ImageOps, ImageSequence

        self._suffix = suffix
        self._content = content
        self._context = context
        notes = []
        try:
            picture = Image.open(io.BytesIO(content))
            self._orientation = picture.getexif().get(_ORIENTATION, 1)
            frames = getattr(picture, "n_frames", 1)
            if picture.width * picture.height > _MAX_PIXELS or frames > _MAX_FRAMES:
                raise EngineError("IMAGE_TOO_LARGE")
            if frames > _MAX_MOVING_FRAMES and picture.format != "TIFF":
                raise EngineError("MULTIFRAME_IMAGE_UNSUPPORTED")
            self._frames, self._durations = [], []
            for frame in ImageSequence.Iterator(picture):
                context.budget.take(frame.width * frame.height // 16)
                self._durations.append(frame.info.get("duration", 0))
                upright = ImageOps.exif_transpose(frame)
                self._frames.append(upright if upright is not frame else frame.copy())
                notes += notes_of(frame)
        except EngineError:
            raise
        except Exception:
            raise EngineError("FILE_INVALID") from None
        self.fragments = []
        self._readings = []
        # For each piece of text, its frame and where it begins in what was read there.
        self._places = []
        if context.reads_pictures:
            self._read_frames(location)
        else:
            context.skip_picture()
        self.fragments += fragments_of(notes, location)

    def _read_frames(self, location):
        context = self._context
        self._readings = [started.result() for started in [context.text_reader().start(frame) for frame in self._frames]]
        pieces = []
        for index, reading in enumerate(self._readings, 1):
            place = {**location, "index": index} if len(self._frames) > 1 else location
            fragments = [(start, Fragment(text, place, cells=cells, boxes=boxes)) for start, text, cells, boxes in reading.parts]
            pieces.append(reading.add_columns(fragments))
            for start, fragment in fragments:
                fragment.columns.append([(fragment, 0, len(fragment.text))])
                self.fragments.append(fragment)
                self._places.append((index - 1, start))
            if reading.is_uncertain:
                context.report.warnings.add("ocr-low-confidence")
        if self._suffix in (".tif", ".tiff"):
            join_scans(pieces)

    def write(self, edits):
        is_jpeg = FORMATS[self._suffix] == "JPEG"
        if is_jpeg and self._content.startswith(b"\xff\xd8") and not any(index < len(self._places) for index in edits):
            return without_notes(self._content, self._orientation)
        spans = {}
        for (index, start), changes in ((self._places[each], edits[each]) for each in edits if each < len(self._places)):
            spans.setdefault(index, []).extend((start + edit.start, start + edit.end) for edit in changes)
        frames = []
        for index, frame in enumerate(self._frames):
            colors = frame.info.get("icc_profile")
            if frame.mode in ("P", "I;16", "CMYK", "PA"):
                frame = frame.convert("RGBA" if "transparency" in frame.info else "RGB")
                colors = None
            if index in spans:
                self._cover(frame, self._readings[index], spans[index])
            # What cameras and programs write beside the pixels stays behind.
            frame.info = {"icc_profile": colors} if colors else {}
            if hasattr(frame, "_exif"):
                frame._exif = None
            frames.append(frame)
        more = {"quality": 92} if is_jpeg else {}
        if FORMATS[self._suffix] == "TIFF":
            # Unpacked, a fax of a few pages would be too large to send.
            more["compression"] = "tiff_adobe_deflate"
        if len(frames) > 1 and not is_jpeg:
            more |= {"save_all": True, "append_images": frames[1:]}
            if any(self._durations):
                more |= {"duration": self._durations, "loop": 0}
        first = frames[0]
        if first.info:
            more["icc_profile"] = first.info["icc_profile"]
        output = io.BytesIO()
        first = first.convert("RGB") if is_jpeg and first.mode != "L" else first
        first.save(output, FORMATS[self._suffix], **more)
        return output.getvalue()

    def _cover(self, frame, reading, spans):
        reader = self._context.text_reader()
        places = reading.places(frame.convert("RGB"), spans)
        for _ in range(_MAX_ATTEMPTS):
            cover(frame, places)
            places = find_legible(reader, frame.convert("RGB"), reading, places, self._context.holds_finding)
            if not places:
                return
        cover(frame, [whole(frame)])
