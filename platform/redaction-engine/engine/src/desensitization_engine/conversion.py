"""LibreOffice, for the older binary formats and for previews."""

import os
import shutil
import subprocess
import tempfile

from .errors import EngineError

_TIMEOUT_SECONDS = 180


def convert(path, suffix, engine):
    """Gives the document in another format."""
    program = engine.office_program()
    if not program:
        raise EngineError("CONVERSION_UNAVAILABLE")
    with tempfile.TemporaryDirectory(prefix="convert-") as folder:
        profile = f"-env:UserInstallation=file://{os.path.join(folder, 'profile')}"
        command = [program, profile, "--headless", "--norestore", "--convert-to", suffix, "--outdir", folder, path]
        try:
            subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, timeout=_TIMEOUT_SECONDS, check=False)
            name = os.path.splitext(os.path.basename(path))[0]
            with open(os.path.join(folder, f"{name}.{suffix}"), "rb") as file:
                return file.read()
        except subprocess.TimeoutExpired:
            raise EngineError("DOCUMENT_TOO_LARGE") from None
        except FileNotFoundError:
            # It reports success for what it couldn't read.
            raise EngineError("CONVERSION_FAILED") from None


def find_office(folder):
    names = ("bin/soffice", "program/soffice.exe", "program/soffice")
    bundled = [os.path.join(folder, name) for name in names] if folder else []
    return next(filter(os.path.isfile, bundled), None) or shutil.which("soffice") or shutil.which("libreoffice")
