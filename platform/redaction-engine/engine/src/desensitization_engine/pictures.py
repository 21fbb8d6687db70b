"""Pictures: what is found in them is painted over in the pixels themselves."""

import io

from .documents import Fragment
from .errors import EngineError
from .markup import Markup

_MAX_PIXELS = 100_000_000
_MAX_FRAMES = 200
# Each is read, which takes seconds.
_MAX_MOVING_FRAMES = 20
_MAX_ATTEMPTS = 3
_PRIVATE_SEGMENTS = {0xE1, *range(0xE3, 0xEE), 0xEF, 0xFE}
_EXIF_DETAILS, _USER_COMMENT, _WIDE_TAGS = 0x8769, 0x9286, range(0x9C9B, 0x9CA0)
FORMATS = {
    ".png": "PNG", ".bmp": "BMP", ".webp": "WEBP", ".tif": "TIFF", ".tiff": "TIFF", ".jpg": "JPEG", ".jpeg": "JPEG", ".gif": "GIF",
}


def _held_in(text, holds_finding):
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


def find_legible(reader, picture, degrees, holds_finding):
    """Reads a changed picture again. Gives the places where a finding still stands."""
    reading = reader.read(picture, degrees)
    return reading.places(picture, _held_in(reading.text, holds_finding))


def without_segments(content):
    """A JPEG file without what cameras and programs write beside the pixels; their colours stay."""
    position, parts = 2, [content[:2]]
    while content[position : position + 1] == b"\xff" and content[position + 1] != 0xDA:
        end = position + 2 + int.from_bytes(content[position + 2 : position + 4], "big")
        if content[position + 1] not in _PRIVATE_SEGMENTS:
            parts.append(content[position:end])
        position = end
    return b"".join([*parts, content[position:]])


def said_beside(picture):
    """Gives what cameras and programs have written beside the pixels."""
    exif = picture.getexif()
    for tag, value in [*exif.items(), *exif.get_ifd(_EXIF_DETAILS).items()]:
        if isinstance(value, bytes) and tag in _WIDE_TAGS:
            yield value.decode("utf-16-le", "ignore").rstrip("\0")
        elif isinstance(value, bytes) and tag == _USER_COMMENT:
            yield value[8:].decode("utf-16" if value.startswith(b"UNICODE") else "utf-8", "ignore")
        elif isinstance(value, str):
            # Read as if they were Latin.
            yield value.encode("latin-1", "ignore").decode("utf-8", "ignore") or value
    packets = [value for _, value in getattr(picture, "applist", ()) if value.startswith(b"http://ns.adobe.com/xap/")]
    for value in [*picture.info.values(), *packets]:
        text = value.decode("utf-8", "ignore") if isinstance(value, bytes) else value
        if not isinstance(text, str):
            continue
        if "<x:xmpmeta" in text:
            yield from (fragment.text for fragment in Markup(text[text.index("<x:xmpmeta") :], None).fragments)
        elif text.isprintable():
            yield text


class PictureDocument:
    def __init__(self, content, suffix, location, context):
        from PIL import Image, ImageOps, ImageSequence

        self._suffix = suffix
        self._context = context
        try:
            picture = Image.open(io.BytesIO(content))
            frames = getattr(picture, "n_frames", 1)
            if picture.width * picture.height > _MAX_PIXELS or frames > _MAX_FRAMES:
                raise EngineError("IMAGE_TOO_LARGE")
            if frames > _MAX_MOVING_FRAMES and picture.format != "TIFF":
                raise EngineError("MULTIFRAME_IMAGE_UNSUPPORTED")
            said = "\n".join(said_beside(picture))
            self._frames, self._durations = [], []
            for frame in ImageSequence.Iterator(picture):
                context.budget.take(frame.width * frame.height // 16)
                self._durations.append(frame.info.get("duration", 0))
                upright = ImageOps.exif_transpose(frame)
                self._frames.append(upright if upright is not frame else frame.copy())
        except EngineError:
            raise
        except Exception:
            raise EngineError("FILE_INVALID") from None
        self.fragments = []
        self._readings = []
        for index, frame in enumerate(self._frames, 1):
            place = {**location, "index": index} if len(self._frames) > 1 else location
            reading = context.text_reader().read(frame.convert("RGB"))
            self.fragments.append(Fragment(reading.text, place))
            self._readings.append(reading)
            if reading.is_uncertain:
                context.report.warnings.add("ocr-low-confidence")
        self.fragments.append(Fragment(said, location, "metadata"))

    def write(self, edits):
        frames = []
        for index, frame in enumerate(self._frames):
            if frame.mode in ("P", "1", "I;16", "CMYK", "PA"):
                frame = frame.convert("RGBA" if "transparency" in frame.info else "RGB")
            if index in edits:
                self._cover(frame, self._readings[index], edits[index])
            # What cameras and programs write beside the pixels stays behind.
            frame.info = {}
            if hasattr(frame, "_exif"):
                frame._exif = None
            frames.append(frame)
        more = {"quality": 92} if FORMATS[self._suffix] == "JPEG" else {}
        if len(frames) > 1:
            more = {"save_all": True, "append_images": frames[1:]}
            if any(self._durations):
                more |= {"duration": self._durations, "loop": 0}
        output = io.BytesIO()
        first = frames[0].convert("RGB") if FORMATS[self._suffix] == "JPEG" else frames[0]
        first.save(output, FORMATS[self._suffix], **more)
        return output.getvalue()

    def _cover(self, frame, reading, edits):
        reader = self._context.text_reader()
        places = reading.places(frame.convert("RGB"), [(edit.start, edit.end) for edit in edits])
        for _ in range(_MAX_ATTEMPTS):
            cover(frame, places)
            places = find_legible(reader, frame.convert("RGB"), reading.view.degrees, self._context.holds_finding)
            if not places:
                return
        raise EngineError("OUTPUT_VERIFICATION_FAILED")
