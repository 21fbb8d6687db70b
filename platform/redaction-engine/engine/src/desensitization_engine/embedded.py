"""Web pages and other texts that have their pictures written into them."""

import base64
import re

from .markup import MarkupDocument
from .office import PICTURES

_PICTURE = re.compile(r"data:image/([\w.+-]+)(?:;[\w=.+-]+)*;base64,((?:[A-Za-z0-9+/=\s]|\\/|\\n|%[0-9A-Fa-f]{2})+)")
# No text uses these characters, which have no meaning of their own.
_FIRST_MARK, _LAST_MARK = 0xF0000, 0xFFFFD
_SUFFIXES = {"jpeg": ".jpg", "svg+xml": ".svg", "x-ms-bmp": ".bmp"}


class TextWithPictures:
    """The pictures are read on their own; in the text, names stand for them meanwhile."""

    def __init__(self, text, open_text, context):
        self._pictures = []
        self._context = context
        text = _PICTURE.sub(self._take, text)
        self._text = open_text(text)
        self.fragments = [*self._text.fragments]
        for _, document in self._pictures:
            self.fragments += document.fragments if document else []

    def _take(self, match):
        suffix = _SUFFIXES.get(match[1], f".{match[1]}")
        index = len(self._pictures) + 1
        encoded = re.sub(r"%2B", "+", re.sub(r"%2F", "/", match[2], flags=re.IGNORECASE), flags=re.IGNORECASE)
        content = base64.b64decode(re.sub(r"%..|\\n|[^A-Za-z0-9+/]", "", encoded) + "==")
        if suffix == ".svg":
            document = MarkupDocument(content.decode("utf-8", "replace"), is_html=False)
        elif suffix in PICTURES:
            document = self._context.open_picture(content, suffix, {"part": "image", "index": index})
        else:
            self._context.leave_unread()
            document = None
        self._pictures.append((match[0], document))
        return chr(_FIRST_MARK + index)

    def write(self, edits):
        start = len(self._text.fragments)
        text = self._text.write({index: changes for index, changes in edits.items() if index < start}).decode()
        written = []
        for source, document in self._pictures:
            end = start + len(document.fragments if document else ())
            changes = {index - start: edits[index] for index in range(start, end) if index in edits}
            if changes:
                source = source[: source.index(",") + 1] + base64.b64encode(document.write(changes)).decode()
            written.append(source)
            start = end
        return re.sub(f"[{chr(_FIRST_MARK)}-{chr(_LAST_MARK)}]", lambda match: written[ord(match[0]) - _FIRST_MARK - 1], text).encode()
