"""The pictures on a PDF's pages. They are read without the text and the clipping around them, and painted over."""

import io
import math

from .pictures import cover, find_legible, held_in, whole

_GAP = 3
_MAX_AREAS = 8
_MAX_SIDE = 5000
_UNIT_SQUARE = ((0, 0), (1, 0), (1, 1), (0, 1))
_MAX_ATTEMPTS = 3
SHEET_SCALE = 200 / 72
# As many shapes without any text may be letters that were turned into outlines.
_DRAWN_TEXT = 40
# More may be a text whose font doesn't tell which characters it draws, as printers' programs write it.
_MAX_UNKNOWN = 5


class Sheet:
    """A page of its own, to draw on and to look at."""

    def __init__(self, file):
        self._file = file
        self._number = None

    def clear(self, width, height, resources="", drawing=b""):
        file = self._file
        if self._number is None:
            file.new_page(-1)
            self._number = file.page_count - 1
        xref = file.page_xref(self._number)
        contents = file.get_new_xref()
        file.update_object(contents, "<<>>")
        file.update_stream(contents, drawing or b" ", new=True)
        area = f"[0 0 {width} {height}]"
        # Pages can get their cropping and direction from what they all belong to.
        entries = {"MediaBox": area, "CropBox": area, "Rotate": "0"}
        entries |= {"Resources": f"<<{resources}>>", "Contents": f"{contents} 0 R"}
        for key, value in entries.items():
            file.xref_set_key(xref, key, value)
        return file.reload_page(file[self._number])

    def close(self):
        if self._number is not None:
            self._file.delete_page(self._number)
            self._number = None


class _Placement:
    """A picture on a page. `matrix` leads there from the picture's unit square."""

    def __init__(self, order, xrefs, info, fitz):
        self.order = order
        self.xrefs = xrefs
        self.matrix = fitz.Matrix(info["transform"])
        self.area = fitz.Rect(info["bbox"])
        a, b, c, d, _, _ = self.matrix
        self.density = max(info["width"] / max(math.hypot(a, b), 1), info["height"] / max(math.hypot(c, d), 1))


class _Area:
    """Pictures that touch: scanners and office programs cut one into strips."""

    def __init__(self, placements, rectangle):
        self.placements = sorted(placements, key=lambda placement: placement.order)
        self.rectangle = rectangle
        density = max(placement.density for placement in placements)
        self.scale = min(density, _MAX_SIDE / max(rectangle.width, rectangle.height))
        self.reading = None

    def on_page(self, places):
        left, top = self.rectangle.tl
        return [[(x / self.scale + left, y / self.scale + top) for x, y in corners] for corners in places]

    def in_picture(self, places):
        left, top = self.rectangle.tl
        return [[((x - left) * self.scale, (y - top) * self.scale) for x, y in corners] for corners in places]


class PagePictures:
    def __init__(self, file, fitz, context, sheet):
        self._file = file
        self._fitz = fitz
        self._context = context
        self._sheet = sheet
        self._digests = {}

    @staticmethod
    def digests(page):
        return {info["digest"] for info in page.get_image_info(hashes=True)}

    def find(self, page):
        """Gives the areas with pictures, and whether there are others, which have no object of their own."""
        shown = [info for info in page.get_image_info(hashes=True) if not self._fitz.Rect(info["bbox"]).is_empty]
        by_digest = {}
        for xref in {image[0] for image in page.get_images(full=True)} if shown else ():
            if xref not in self._digests:
                self._digests[xref] = self._fitz.Pixmap(self._file, xref).digest
            by_digest.setdefault(self._digests[xref], []).append(xref)
        placements = [
            _Placement(order, by_digest[info["digest"]], info, self._fitz)
            for order, info in enumerate(shown)
            if info["digest"] in by_digest
        ]
        return self._join(placements), len(placements) < len(shown)

    def _join(self, placements):
        groups = []
        for placement in placements:
            rectangle, members = placement.area, [placement]
            while touching := [group for group in groups if (rectangle + (-_GAP, -_GAP, _GAP, _GAP)).intersects(group[0])]:
                for group in touching:
                    groups.remove(group)
                    rectangle, members = rectangle | group[0], members + group[1]
            groups.append((rectangle, members))
        while len(groups) > _MAX_AREAS:
            (first, some), (second, others) = groups.pop(), groups.pop()
            groups.append((first | second, some + others))
        return [_Area(members, rectangle) for rectangle, members in groups]

    def _look_at(self, page, scale):
        from PIL import Image

        pixels = page.get_pixmap(matrix=self._fitz.Matrix(scale, scale), alpha=False)
        return Image.frombytes("RGB", (pixels.width, pixels.height), pixels.samples)

    def _compose(self, area):
        """Shows the pictures of an area whole, with nothing else."""
        left, top, right, bottom = area.rectangle
        names = {placement.xrefs[0] for placement in area.placements}
        drawing = []
        for placement in area.placements:
            a, b, c, d, e, f = placement.matrix
            matrix = " ".join(f"{value:.5f}" for value in (a, -b, -c, d, e + c - left, bottom - d - f))
            drawing.append(f"q {matrix} cm /P{placement.xrefs[0]} Do Q")
        resources = "/XObject<<" + "".join(f"/P{xref} {xref} 0 R" for xref in names) + ">>"
        return self._look_at(self._sheet.clear(right - left, bottom - top, resources, "\n".join(drawing).encode()), area.scale)

    def start(self, area, degrees):
        return self._context.text_reader().start(self._compose(area), degrees)

    def cover(self, area, spans, places):
        """Paints over parts of what was read, and over other places on the page. Tells whether nothing is left."""
        places = places + area.on_page(area.reading.places(self._compose(area), spans))
        for _ in range(_MAX_ATTEMPTS):
            for placement in area.placements:
                back = ~placement.matrix
                inside = [[tuple(self._fitz.Point(corner) * back) for corner in corners] for corners in places]
                inside = [corners for corners in inside if _touches_unit(corners)]
                for xref in placement.xrefs if inside else ():
                    self._paint(xref, inside)
            # It holds the pictures as they were.
            self._fitz.TOOLS.store_shrink(100)
            legible = self._find_legible(self._compose(area), area.reading, area.in_picture(places))
            if not legible:
                return True
            places = area.on_page(legible)
        return False

    def cover_whole(self, area):
        for placement in area.placements:
            for xref in placement.xrefs:
                self._paint(xref, [_UNIT_SQUARE])
        self._fitz.TOOLS.store_shrink(100)

    def _find_legible(self, picture, reading, places):
        return find_legible(self._context.text_reader(), picture, reading, places, self._context.holds_finding)

    def _paint(self, xref, places, is_mask=False):
        """`places` are parts of the picture's width and height. What is painted has to be seen through its mask."""
        from PIL import Image

        file, fitz = self._file, self._fitz
        entry = {key: file.xref_get_key(xref, key) for key in ("ImageMask", "Filter", "SMask", "Mask", "BitsPerComponent")}
        pixels = fitz.Pixmap(file, xref)
        size = pixels.width, pixels.height
        is_stencil = entry["ImageMask"][1] == "true"
        if not is_stencil:
            pixels = fitz.Pixmap(pixels, 0) if pixels.alpha else pixels
            if pixels.colorspace.name not in ("DeviceGray", "DeviceRGB"):
                pixels = fitz.Pixmap(fitz.csRGB, pixels)
        is_gray = is_stencil or pixels.n == 1
        picture = Image.frombytes("L" if is_gray else "RGB", size, pixels.samples)
        corners = [[(x * size[0], y * size[1]) for x, y in place] for place in places]
        cover(picture, corners, 255 if is_mask or is_stencil else None)

        changes = {"DecodeParms": "null", "Decode": "null", "SMaskInData": "null", "BitsPerComponent": "8"}
        changes["ColorSpace"] = "null" if is_stencil else "/DeviceGray" if is_gray else "/DeviceRGB"
        if is_stencil or (is_gray and entry["BitsPerComponent"][1] == "1"):
            changes |= {"BitsPerComponent": "1", "Decode": "[1 0]" if is_stencil else "null"}
            content = picture.point([0] * 128 + [255] * 128).convert("1").tobytes()
        elif not is_mask and any(name in entry["Filter"][1] for name in ("DCT", "JPX")):
            changes["Filter"] = "/DCTDecode"
            content = _as_jpeg(picture)
        else:
            content = picture.tobytes()
        if entry["Mask"][0] == "array":
            changes["Mask"] = "null"
        file.update_stream(xref, content, compress="Filter" not in changes)
        for key, value in changes.items():
            file.xref_set_key(xref, key, value)
        for key in ("SMask", "Mask"):
            if entry[key][0] == "xref":
                self._paint(int(entry[key][1].split()[0]), places, is_mask=True)

    def is_drawn(self, page, text_length):
        """Whether much of a page's text may be nothing but shapes."""
        characters = (sign for span in page.get_texttrace() for sign, *_ in span["chars"])
        if sum(sign == 0xFFFD or sign < 0x20 for sign in characters) > _MAX_UNKNOWN:
            return True
        shapes = sum(kind == "fill-path" for kind, _ in page.get_bboxlog())
        return shapes >= max(_DRAWN_TEXT, 4 * text_length)

    def start_page(self, page, degrees):
        return self._context.text_reader().start(self._look_at(page, SHEET_SCALE), degrees)

    def flatten(self, page, degrees, reading, spans):
        """
        What can't be changed on a page is changed in a picture of it, which then takes its place. `spans` were found in
        what was read there.
        """
        picture = self._look_at(page, SHEET_SCALE)
        reading = reading or self._context.text_reader().read(picture, degrees)
        places = reading.places(picture, [*spans, *held_in(reading.text, self._context.holds_finding)])
        cover(picture, places)
        for _ in range(_MAX_ATTEMPTS):
            if not (places := self._find_legible(picture, reading, places)):
                break
            cover(picture, places)
        else:
            cover(picture, [whole(picture)])
        for key, value in (("Contents", "[]"), ("Resources", "<<>>")):
            self._file.xref_set_key(page.xref, key, value)
        page = self._file.reload_page(page)
        page.insert_image(page.rect, stream=_as_jpeg(picture))


def _as_jpeg(picture):
    output = io.BytesIO()
    picture.save(output, "JPEG", quality=88)
    return output.getvalue()


def _touches_unit(corners):
    xs, ys = zip(*corners)
    return max(xs) > 0 and min(xs) < 1 and max(ys) > 0 and min(ys) < 1
