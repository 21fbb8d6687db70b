"""The archives that office programs save their documents as."""

import io
import posixpath
import zipfile

from .errors import EngineError

COMPOUND_FILE = b"\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1"
_MAX_ENTRIES = 10_000
# Readers expect these first; the second one may not be packed.
_FIRST = ("[Content_Types].xml", "mimetype")


def suffix_of(name):
    # Also of "_rels/.rels", which is all suffix.
    _, dot, suffix = posixpath.basename(name).rpartition(".")
    return dot + suffix.lower() if dot else ""


def read_archive(content, budget):
    """The parts by name; refuses what unpacks to too much, before it is unpacked."""
    if content.startswith(COMPOUND_FILE):
        raise EngineError("DOCUMENT_ENCRYPTED")
    try:
        with zipfile.ZipFile(io.BytesIO(content)) as package:
            entries = package.infolist()
            if len(entries) > _MAX_ENTRIES:
                raise EngineError("DOCUMENT_TOO_LARGE")
            if any(entry.flag_bits & 1 for entry in entries):
                raise EngineError("DOCUMENT_ENCRYPTED")
            names = [entry.filename.lower() for entry in entries]
            if len(set(names)) < len(names):
                raise EngineError("FILE_INVALID")
            budget.take(sum(entry.file_size for entry in entries))
            return {entry.filename: package.read(entry) for entry in entries if not entry.is_dir()}
    except (zipfile.BadZipFile, NotImplementedError, EOFError, OSError, ValueError, RuntimeError):
        raise EngineError("FILE_INVALID") from None
    except Exception as error:
        # zlib has an exception of its own.
        raise error if isinstance(error, EngineError) else EngineError("FILE_INVALID") from None


def write_archive(parts):
    output = io.BytesIO()
    with zipfile.ZipFile(output, "w", zipfile.ZIP_DEFLATED, compresslevel=6) as package:
        for name in sorted(parts, key=lambda name: name not in _FIRST):
            kind = zipfile.ZIP_STORED if name == "mimetype" else zipfile.ZIP_DEFLATED
            package.writestr(zipfile.ZipInfo(name), parts[name], kind)
    return output.getvalue()
