"""Which of the lines that Tesseract finds in a picture are one for a reader, and in which order they follow each other."""

# In heights of letters: the space behind a comma in a line, from one line to the next, and the least width of a line that can go on.
WIDEST_SPACE, _FURTHEST_LINE, _RUNNING_TEXT = 2.2, 2.6, 8


def _frame(line):
    """Where it stands in its view, and how high its letters are."""
    left, top = (min(box[side] for box in line.boxes) for side in (0, 1))
    right, bottom = (max(box[side] for box in line.boxes) for side in (2, 3))
    return left, (top + bottom) / 2, right, line.band()[1]


def join_rows(lines):
    """Tesseract ends a line at a wide space. It is none between columns, where the lines above or below begin as well."""
    frames = [(*_frame(line), line) for line in lines]
    order = {id(line): index for index, line in enumerate(lines)}
    joined = []
    for left, middle, right, height, line in sorted(frames, key=lambda frame: frame[0]):
        before = next(
            (
                index
                for index, (_, other, end, size, _) in enumerate(joined)
                if joined[index][4].view is line.view and abs(middle - other) < height / 2 and -height / 2 < left - end < WIDEST_SPACE * min(height, size) and size < 2 * height < 4 * size
            ),
            None,
        )
        if before is None or any(
            abs(left - start) < height / 2 < abs(middle - other) < _FURTHEST_LINE * height for start, other, *_ in frames
        ):
            joined.append((left, middle, right, height, line))
            continue
        start, other, _, size, first = joined[before]
        order[id(first)] = min(order[id(first)], order[id(line)])
        first.extend(line)
        joined[before] = start, other, right, size, first
    return sorted((line for *_, line in joined), key=lambda line: order[id(line)])


def in_reading_order(lines):
    """Tesseract goes from column to column at each line, but a text goes on below."""
    rest = [(line.place(), line) for line in lines]
    ordered = []
    while rest:
        place, line = rest.pop(0)
        ordered.append(line)
        while (following := next((index for index, (other, _) in enumerate(rest) if _goes_on(place, other)), None)) is not None:
            place, line = rest.pop(following)
            ordered.append(line)
    return ordered


def _goes_on(place, other):
    (left, top, right, bottom), (start, upper, end, lower) = place, other
    height = bottom - top
    if right - left < _RUNNING_TEXT * height or not height / 2 < upper - top < _FURTHEST_LINE * height:
        return False
    return abs(left - start) < 3 * height and min(right, end) > max(left, start) and lower - upper < 2 * height
