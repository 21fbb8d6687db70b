"""How a picture is turned and enlarged to be read, and where what was read there is in the picture itself."""

import math

_SKETCH_SIDE = 1000
_LEAST_SKEW, _MAX_SKEW = 0.3, 12
MARGIN = 20
# Between text and paper, and what part of that the edges of letters have.
_CONTRAST = 96
_FAINT = 0.15


def median(values):
    ordered = sorted(values)
    return ordered[len(ordered) // 2]


def ink_of(picture, share=0.4):
    """White where a picture differs from its background by this share of the most, be it light or dark."""
    gray = picture.convert("L")
    histogram = gray.histogram()
    background = max(range(256), key=lambda value: sum(histogram[max(0, value - 4) : value + 5]))
    contrast = max((abs(value - background) for value, count in enumerate(histogram) if count), default=0)
    limit = max(24, contrast * share)
    return gray.point([255 if abs(value - background) > limit else 0 for value in range(256)])


def ink_in(picture, box):
    """The part of a box in which something stands, with its soft edges."""
    left, top, right, bottom = box
    ink = ink_of(picture.crop(box), _FAINT).getbbox()
    return ink and (left + ink[0] - 1, top + ink[1] - 1, left + ink[2] + 1, top + ink[3] + 1)


def turn(picture, degrees, scale):
    """
    Gives the picture with text upright that ran down by `degrees`, with a margin, without which letters at its edge
    aren't read, and the matrix that leads back.
    """
    from PIL import Image

    if scale != 1:
        size = [max(1, round(side * scale)) for side in picture.size]
        picture = picture.resize(size, Image.LANCZOS)
    cosine, sine = round(math.cos(math.radians(degrees)), 9), round(math.sin(math.radians(degrees)), 9)
    width = math.ceil(abs(picture.width * cosine) + abs(picture.height * sine)) + 2 * MARGIN
    height = math.ceil(abs(picture.width * sine) + abs(picture.height * cosine)) + 2 * MARGIN
    left = (picture.width - cosine * width + sine * height) / 2
    top = (picture.height - sine * width - cosine * height) / 2
    matrix = (cosine, -sine, left, sine, cosine, top)
    fill = tuple(median(band.resize((16, 16)).tobytes()) for band in picture.split())
    turned = picture.transform((width, height), Image.AFFINE, matrix, Image.BICUBIC, fillcolor=fill)
    return turned, tuple(value / scale for value in matrix)


def skew(picture):
    """By how many degrees lines run down, or up if it is negative."""
    from PIL import Image, ImageChops, ImageFilter

    sketch = picture.convert("L")
    sketch.thumbnail((_SKETCH_SIDE, _SKETCH_SIDE))
    # Photos are lit unevenly.
    paper = sketch.filter(ImageFilter.BoxBlur(12))
    ink = ImageChops.difference(sketch, paper).point([0] * 24 + [255] * 232)

    def contrast(degrees):
        turned = ink.rotate(degrees, Image.BILINEAR) if degrees else ink
        profiles = (turned.resize(size, Image.BOX).tobytes() for size in ((1, ink.height), (ink.width, 1)))
        # Both, as the boxes of forms form rows that lie askew, too.
        return sum((after - before) ** 2 for profile in profiles for before, after in zip(profile, profile[1:]))

    straight = contrast(0)
    best = max((step / 2 for step in range(-2 * _MAX_SKEW, 2 * _MAX_SKEW + 1)), key=contrast)
    best = max((best + step / 8 for step in range(-3, 4)), key=contrast)
    return best if abs(best) >= _LEAST_SKEW and contrast(best) > 1.15 * straight else 0


class View:
    """How a picture is turned and enlarged to be read."""

    def __init__(self, degrees, scale):
        self.degrees = degrees
        self.scale = scale


def apply(matrix, point):
    a, b, c, d, e, f = matrix
    return a * point[0] + b * point[1] + c, d * point[0] + e * point[1] + f


def prepare(picture, view):
    """Upright and dark on light, as Tesseract takes the lighter part for paper, and the matrix that leads back."""
    from PIL import ImageOps

    gray, matrix = turn(picture.convert("L"), view.degrees, view.scale)
    return ImageOps.invert(gray) if median(gray.resize((64, 64)).tobytes()) < 110 else gray, matrix


def back(matrix, point):
    """Where a point of the picture is in a view, from which the matrix leads to it."""
    a, b, c, d, e, f = matrix
    x, y = point[0] - c, point[1] - f
    return (e * x - b * y) / (a * e - b * d), (a * y - d * x) / (a * e - b * d)


def box_of(corners):
    xs, ys = zip(*corners)
    return max(0, round(min(xs))), max(0, round(min(ys))), round(max(xs)), round(max(ys))


def box_of_all(boxes):
    return box_of([corner for box in boxes for corner in (box[:2], box[2:])])


def has_ink(page, box):
    left, top, right, bottom = box
    if right - left < 2:
        return False
    darkest, lightest = page.crop(box).getextrema()
    return lightest - darkest > _CONTRAST
