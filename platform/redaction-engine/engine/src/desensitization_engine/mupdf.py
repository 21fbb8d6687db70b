"""Loads PyMuPDF, which would lose its types after a few objects."""

import ctypes
import sys


def load():
    import fitz

    runtime = sys.modules.get("swig_runtime_data4")
    if runtime and not hasattr(fitz, "keeps_types"):
        # SWIG 4.1.0 releases this once for each object that goes, and with it all types. A count that is
        # far too high keeps it.
        references = ctypes.c_ssize_t.from_address(id(runtime.type_pointer_capsule))
        references.value += 1 << 40
    fitz.keeps_types = True
    fitz.TOOLS.mupdf_display_errors(False)
    return fitz
