"""One file from its original to a copy without findings, and the receipt for it."""

import hashlib
import json
import os
import posixpath
import re

from .conversion import convert
from .documents import Budget, Edit, Fragment, Report, apply_edits
from .embedded import TextWithPictures
from .errors import EngineError
from .markup import MarkupDocument
from .office import PICTURES, OfficeDocument
from .pictures import PictureDocument
from .recognition import NAME_TYPES, Finding, merge
from .rules import any_of
from .text_files import JsonDocument, TextDocument, decode

_CONVERTED = {".doc": ".docx", ".xls": ".xlsx", ".ppt": ".pptx"}
_PACKAGES = (".docx", ".xlsx", ".pptx", ".docm", ".xlsm", ".pptm")
_MAX_BYTES = 25 * 1024 * 1024
_MAX_DETAILS = 50_000
_MAX_DETAIL_BYTES = 15 * 1024 * 1024
_REVIEW_WARNINGS = {
    "document-coverage-unverified",
    "metadata-review-needed",
    "ocr-coverage-unverified",
    "ocr-low-confidence",
    "recognition-review-needed",
}
_NAME = {"part": "metadata", "index": 1}
_FORBIDDEN_IN_NAMES = re.compile(r'[\x00-\x1f\x7f/\\:*?"<>|\u202a-\u202e\u2066-\u2069]')


class Context:
    """What the parts of one file's work share."""

    def __init__(self, engine, recognizer, request):
        self._engine = engine
        self.budget = Budget()
        self.report = Report()
        self.messages = request.get("messages") or {}
        self.reads_pictures = (request.get("policy") or {}).get("ocrEnabled") is not False
        self.cleans_authors = recognizer.strategy("person") is not None
        self.progress = engine.progress
        # Tells whether a text holds anything that must be gone, as soon as that is known.
        self.holds_finding = None
        self._reader = None

    def text_reader(self):
        self._reader = self._reader or self._engine.text_reader()
        return self._reader

    def skip_picture(self):
        self.report.skipped += 1
        self.report.warnings.add("ocr-disabled")

    def leave_unread(self):
        self.report.skipped += 1
        self.report.warnings.add("document-coverage-unverified")

    def open_picture(self, content, suffix, location):
        """A picture inside a document, which may hold some that nothing here can read."""
        try:
            return PictureDocument(content, suffix, {**location, "part": "image"}, self)
        except EngineError as error:
            if error.reason not in ("FILE_INVALID", "IMAGE_TOO_LARGE", "MULTIFRAME_IMAGE_UNSUPPORTED"):
                raise
            self.leave_unread()
            return None


def _open(content, suffix, context):
    if suffix == ".pdf":
        from .pdf import PdfDocument

        return PdfDocument(content, context)
    if suffix in PICTURES:
        return PictureDocument(content, suffix, {"part": "image", "index": 1}, context)
    if suffix in _PACKAGES:
        return OfficeDocument(content, suffix, context)
    text = decode(content)
    if "data:image/" in text:
        return TextWithPictures(text, lambda rest: _open_text(rest, suffix), context)
    return _open_text(text, suffix)


def _open_text(text, suffix):
    if suffix in (".json", ".jsonl"):
        return JsonDocument(text, suffix)
    if suffix in (".xml", ".html", ".htm", ".vue"):
        return MarkupDocument(text, is_html=suffix != ".xml")
    return TextDocument(text, suffix)


_LETTER = "[0-9A-Za-z]"
# No number inside a longer one.
_START = rf"(?:(?<!{_LETTER})|(?!{_LETTER}))"
_END = rf"(?:(?!{_LETTER})|(?<!{_LETTER}))"
_GRAM = 6


def _is_apart(text, start, end):
    """Whether what stands there is no part of a longer number or word."""
    return not any(0 < at < len(text) and re.fullmatch(f"{_LETTER}{{2}}", text[at - 1 : at + 1]) for at in (start, end))


class Found:
    """The values that were found in a file, which must be gone from everywhere in it."""

    def __init__(self, by_value):
        # Recognised by their surroundings, these may be missed elsewhere.
        names = [value for value, finding in by_value.items() if finding.type in NAME_TYPES]
        self.names = re.compile(f"{_START}(?:{any_of(names)}){_END}") if names else None
        # By how they begin: the lengths of the others, of which there may be tens of thousands.
        self._lengths = {}
        self._values = set()
        for value, finding in by_value.items():
            if finding.type not in NAME_TYPES and len(value) >= _GRAM:
                self._values.add(value)
                self._lengths.setdefault(value[:_GRAM], set()).add(len(value))

    def is_in(self, text):
        if self.names and self.names.search(text):
            return True
        lengths = self._lengths
        if not lengths:
            return False
        # The text's own pieces are looked up, since many values begin alike.
        return any(
            text[start : start + length] in self._values and _is_apart(text, start, start + length)
            for start in range(len(text) - _GRAM + 1)
            if (gram := text[start : start + _GRAM]) in lengths
            for length in lengths[gram]
        )


def _find_all(fragments, recognizer):
    found = recognizer.find_all([(fragment.text, fragment.cells) for fragment in fragments])
    by_value = {}
    for fragment, findings in zip(fragments, found):
        for finding in findings:
            value = fragment.text[finding.start : finding.end]
            if len(value.strip()) > 1:
                by_value.setdefault(value, finding)
    values = Found(by_value)
    if values.names:
        for index, fragment in enumerate(fragments):
            known = {(finding.start, finding.end) for finding in found[index]}
            more = [
                by_value[match[0]]._replace(start=match.start(), end=match.end(), review=True)
                for match in values.names.finditer(fragment.text)
                if match.span() not in known
            ]
            if more:
                found[index] = merge([*found[index], *more])
    for index, fragment in enumerate(fragments):
        if fragment.type and (strategy := recognizer.strategy(fragment.type)):
            # Elsewhere, such a word may mean something else.
            found[index] = [Finding(0, len(fragment.text), fragment.type, strategy)]
    return found, values


class Redactor:
    def __init__(self, engine, recognizer, replacer, request):
        self._engine = engine
        self._recognizer = recognizer
        self._replacer = replacer
        self._request = request

    def process(self, entry):
        """Writes the copy and gives its receipt."""
        source_suffix = posixpath.splitext(entry["input"].replace("\\", "/"))[1].lower()
        suffix = _CONVERTED.get(source_suffix, source_suffix)
        # Its copy would be too large as well, which is known only after minutes.
        if os.path.getsize(entry["input"]) > _MAX_BYTES:
            raise EngineError("DOCUMENT_TOO_LARGE")
        with open(entry["input"], "rb") as file:
            original = file.read()
        context = Context(self._engine, self._recognizer, self._request)
        content = original
        if suffix != source_suffix:
            content = convert(entry["input"], suffix[1:], self._engine)
            context.report.warnings.add("office-format-converted")

        document = _open(content, suffix, context)
        name = Fragment(posixpath.splitext(entry["fileName"])[0], _NAME, "metadata")
        fragments = [*document.fragments, name]
        self._engine.progress("recognize")
        found, values = _find_all(fragments, self._recognizer)
        context.holds_finding = values.is_in
        self._engine.progress("generate")
        edits, details = self._replace(fragments, found, values, context.report)
        if not edits and context.report.skipped == 0:
            return {
                "ok": True,
                "outcome": "no-match",
                "version": self._engine.version,
                "protocolVersion": 2,
                "artifactProtocolVersion": 1,
                "matchedCount": 0,
                "skippedCount": 0,
                "sourceFormat": source_suffix,
                "sourceSha256": hashlib.sha256(original).hexdigest(),
                "warnings": ["office-format-converted"] if suffix != source_suffix else [],
            }
        file_name = _name_copy(name.text, edits.pop(len(fragments) - 1, ()), suffix)
        copy = document.write(edits) if edits else content
        self._engine.progress("verifying")
        if edits:
            self._verify(copy, suffix, values)
        return self._finish(entry["output"], file_name, source_suffix, suffix, copy, context.report, details)

    def _replace(self, fragments, found, values, report):
        edits, details = {}, []

        kinds = {"comment": "redactedCommentCount", "hidden": "redactedHiddenCount", "metadata": "redactedMetadataCount"}
        for index, (fragment, findings) in enumerate(zip(fragments, found)):
            if not findings:
                continue
            changes = []
            for finding in findings:
                value = fragment.text[finding.start : finding.end]
                text = self._replacer.replace(value, finding, values.is_in)
                changes.append(Edit(finding.start, finding.end, text))
                details.append((value, text, finding.review, fragment.location))
            edits[index] = changes
            if fragment.kind in kinds:
                report.adjust(kinds[fragment.kind], len(findings))
        return edits, details

    def _verify(self, copy, suffix, values):
        """Reads the copy again: nothing that was found may be in it."""
        if suffix in PICTURES:
            return
        context = Context(self._engine, self._recognizer, self._request)
        context.reads_pictures = False
        context.progress = lambda *_, **__: None
        document = _open(copy, suffix, context)
        is_left = any(values.is_in(fragment.text) for fragment in document.fragments)
        if is_left or (isinstance(document, OfficeDocument) and document.shows(values.is_in)):
            raise EngineError("OUTPUT_VERIFICATION_FAILED")

    def _finish(self, output, file_name, source_suffix, suffix, copy, report, details):
        if not copy:
            raise EngineError("FILE_INVALID")
        if len(copy) > _MAX_BYTES:
            raise EngineError("DOCUMENT_TOO_LARGE")
        with open(output, "wb") as file:
            file.write(copy)
        digest = hashlib.sha256(copy).hexdigest()
        review = [location for _, _, needs_review, location in details if needs_review]
        if review:
            report.warnings.add("recognition-review-needed")
        _write_details(output, digest, details)
        media_type = self._engine.media_types[suffix]
        if suffix != source_suffix:
            mode = "office-editable-copy"
        elif suffix == ".pdf":
            mode = "pdf-text-replaced"
        elif suffix in PICTURES and details:
            mode = "pixel-redacted"
        else:
            mode = "preserved"
        coverage = "processed"
        if report.warnings & _REVIEW_WARNINGS:
            coverage = "needs-review"
        elif report.skipped:
            coverage = "partial"
        return {
            "ok": True,
            "outcome": "redacted",
            "version": self._engine.version,
            "protocolVersion": 2,
            "artifactProtocolVersion": 1,
            "verified": True,
            "sourceFormat": source_suffix,
            "outputFormat": suffix,
            "mediaType": media_type,
            "mode": mode,
            "size": len(copy),
            "sha256": digest,
            "fileName": file_name,
            "warnings": sorted(report.warnings),
            "issues": report.issues,
            "matchedCount": len(details),
            "skippedCount": report.skipped,
            "recognitionReview": {"count": len(review), "samples": review[:20]},
            "verificationScope": "file-integrity",
            "recognitionCoverage": coverage,
            **report.adjustments,
        }


def _name_copy(stem, edits, suffix):
    """Gives a name that any system can store."""
    for edit in edits:
        edit.text = edit.text.replace("*", "＊")
    stem = _FORBIDDEN_IN_NAMES.sub("", apply_edits(stem, edits)).strip(" .") or "file"
    limit = 160 - len(suffix)
    return stem.encode("utf-16-le", "replace")[: limit * 2].decode("utf-16-le", "ignore") + suffix


def _write_details(output, digest, details):
    """What was replaced where, for the member's eyes only: it stays beside the copy."""
    entries, size = [], 0
    for value, text, review, location in details[:_MAX_DETAILS]:
        entry = {"original": value, "replacement": text, "review": review, "location": location}
        size += len(json.dumps(entry, ensure_ascii=False).encode("utf-8", "replace")) + 1
        if size > _MAX_DETAIL_BYTES or not value or max(len(value), len(text)) > 50_000:
            break
        entries.append(entry)
    content = {"version": 1, "sha256": digest, "complete": len(entries) == len(details), "entries": entries}
    with open(f"{output}.details.json", "w", encoding="utf-8", errors="replace") as file:
        json.dump(content, file, ensure_ascii=False)
