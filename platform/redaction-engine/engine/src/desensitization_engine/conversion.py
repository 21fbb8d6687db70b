"""LibreOffice, for the older binary formats and for previews."""

import os
import pathlib
import shutil
import subprocess
import tempfile

from .errors import EngineError

_TIMEOUT_SECONDS = 180

# A document may fetch nothing: all requests go to a proxy that doesn't exist. `officeProgram.ts` has the same.
_SETTINGS = """<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
  <item oor:path="/org.openoffice.Office.Common/Security/Scripting">
    <prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop>
  </item>
  <item oor:path="/org.openoffice.Inet/Settings">
    <prop oor:name="ooInetProxyType" oor:op="fuse"><value>2</value></prop>
    <prop oor:name="ooInetNoProxy" oor:op="fuse"><value></value></prop>
    <prop oor:name="ooInetHTTPProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPProxyPort" oor:op="fuse"><value>1</value></prop>
    <prop oor:name="ooInetHTTPSProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetHTTPSProxyPort" oor:op="fuse"><value>1</value></prop>
    <prop oor:name="ooInetFTPProxyName" oor:op="fuse"><value>127.0.0.1</value></prop>
    <prop oor:name="ooInetFTPProxyPort" oor:op="fuse"><value>1</value></prop>
  </item>
</oor:items>
"""

# Opened as a page, one that is named .doc can't be stored as a Word document.
_PAGE_AS_DOCUMENT = ("--infilter=HTML (StarWriter)",)


def _is_page(path):
    """The desktop writes every page anew, with this beginning."""
    with open(path, "rb") as file:
        return file.read(15) == b"<!DOCTYPE html>"


def convert(path, suffix, engine):
    """Gives the document in another format."""
    program = engine.office_program()
    if not program:
        raise EngineError("CONVERSION_UNAVAILABLE")
    with tempfile.TemporaryDirectory(prefix="convert-") as folder:
        profile = os.path.join(folder, "profile")
        _write_settings(profile)
        installation = f"-env:UserInstallation={pathlib.Path(profile).as_uri()}"
        options = [installation, "--headless", "--norestore", *(_PAGE_AS_DOCUMENT if suffix == "docx" and _is_page(path) else ())]
        command = [program, *options, "--convert-to", suffix, "--outdir", folder, path]
        try:
            subprocess.run(
                command,
                env=_without_network(os.environ),
                stdin=subprocess.DEVNULL,
                capture_output=True,
                timeout=_TIMEOUT_SECONDS,
                check=False,
            )
            name = os.path.splitext(os.path.basename(path))[0]
            with open(os.path.join(folder, f"{name}.{suffix}"), "rb") as file:
                return file.read()
        except subprocess.TimeoutExpired:
            raise EngineError("DOCUMENT_TOO_LARGE") from None
        except FileNotFoundError:
            # It reports success for what it couldn't read.
            raise EngineError("CONVERSION_FAILED") from None


def _without_network(environment):
    """Films are loaded by a library that has no part in the program's settings."""
    kept = {name: value for name, value in environment.items() if not name.lower().endswith("_proxy")}
    return kept | dict.fromkeys(("http_proxy", "https_proxy", "ftp_proxy", "all_proxy"), "http://127.0.0.1:1")


def _write_settings(profile):
    folder = os.path.join(profile, "user")
    os.makedirs(folder, mode=0o700)
    with open(os.path.join(folder, "registrymodifications.xcu"), "w", encoding="utf-8") as file:
        file.write(_SETTINGS)


def find_office(folder):
    names = ("bin/soffice", "program/soffice.exe", "program/soffice")
    bundled = [os.path.join(folder, name) for name in names] if folder else []
    return next(filter(os.path.isfile, bundled), None) or shutil.which("soffice") or shutil.which("libreoffice")
