"""Web pages and other texts that have their pictures and other files written into them."""

import base64
import re

_FILE = re.compile(r"data:\w+/(?:[\w.+-]+[.+-])?(\w+)(?:;[\w=.+-]+)*;base64,((?:[A-Za-z0-9+/=\s]|\\/|\\n|%[0-9A-Fa-f]{2})+)")
# No text uses these characters, which have no meaning of their own.
_FIRST_MARK, _LAST_MARK = 0xF0000, 0xFFFFD


class TextWithFiles:
    """The files are read on their own; in the text, marks stand for them meanwhile."""

    def __init__(self, text, open_text, context):
        self._files = []
        self._context = context
        text = _FILE.sub(self._take, text)
        self._text = open_text(text)
        self.fragments = [*self._text.fragments]
        for _, document in self._files:
            self.fragments += document.fragments if document else []

    def _take(self, match):
        index = len(self._files) + 1
        encoded = re.sub(r"%2B", "+", re.sub(r"%2F", "/", match[2], flags=re.IGNORECASE), flags=re.IGNORECASE)
        content = base64.b64decode(re.sub(r"%..|\\n|[^A-Za-z0-9+/]", "", encoded) + "==")
        document = self._context.open_part(content, f".{match[1]}", {"part": "document", "index": index})
        self._files.append((match[0], document))
        return chr(_FIRST_MARK + index)

    def write(self, edits):
        start = len(self._text.fragments)
        text = self._text.write({index: changes for index, changes in edits.items() if index < start}).decode()
        written = []
        for source, document in self._files:
            end = start + len(document.fragments if document else ())
            changes = {index - start: edits[index] for index in range(start, end) if index in edits}
            if changes:
                source = source[: source.index(",") + 1] + base64.b64encode(self._context.write_part(document, changes)).decode()
            written.append(source)
            start = end
        return re.sub(f"[{chr(_FIRST_MARK)}-{chr(_LAST_MARK)}]", lambda match: written[ord(match[0]) - _FIRST_MARK - 1], text).encode()
