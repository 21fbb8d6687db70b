"""The engine's commands. It prints JSON objects, one a line, and nothing about a document's content."""

import json
import os
import queue
import re
import secrets
import signal
import sys
import threading
import time

from .conversion import find_office
from .errors import EngineError
from .recognition import Recognizer
from .replacement import Replacer
from .rules import validate_rules

_MAX_RECOGNIZERS = 4
_PROGRESS_SECONDS = 0.1


class Performance:
    def __init__(self):
        self.figures = {}

    def count(self, name, by=1):
        self.figures[name] = self.figures.get(name, 0) + by

    def add(self, name, started):
        self.count(name, (time.perf_counter() - started) * 1000)


class Engine:
    """What stays loaded from request to request."""

    def __init__(self, resources, emit):
        self._resources = resources
        self._emit = emit
        self._names = None
        self._recognizers = {}
        self._office = None
        self._files = {}
        self._last_stage, self._last_progress = None, 0.0
        self.performance = Performance()
        folder = os.path.dirname(os.path.abspath(sys.argv[0]))
        with open(os.path.join(folder, "release.json"), encoding="utf-8") as file:
            release = json.load(file)
        self.version = release["version"]
        # By the suffixes of copies, as the desktop knows them.
        self.media_types = release["mediaTypes"]

    def progress(self, stage, **counters):
        now = time.monotonic()
        is_news = stage != self._last_stage and not self._files.get("completedFiles")
        # Thousands of small files go through the same stages.
        if not is_news and now - self._last_progress < _PROGRESS_SECONDS:
            return
        self._last_stage, self._last_progress = stage, now
        self._emit({"event": "progress", "stage": stage, **self._files, **counters})

    def office_program(self):
        if self._office is None:
            self._office = find_office(self._resources.get("office")) or ""
        return self._office

    def fonts_folder(self):
        return self._resources.get("fonts")

    def text_reader(self):
        from .ocr import TextReader

        return TextReader(self._resources.get("ocr"), self.performance)

    def names(self):
        if self._names is None:
            from .names import NameRecognizer

            started = time.perf_counter()
            self._names = NameRecognizer(self._resources.get("hanlp") or "")
            self.performance.add("modelLoadMs", started)
            self.performance.count("modelLoads")
        return self._names

    def _recognizer(self, request):
        policy, rules = request.get("policy") or {}, request.get("rules") or []
        key = json.dumps([policy, rules])
        recognizer = self._recognizers.pop(key, None)
        if recognizer is None:
            recognizer = Recognizer(policy, rules, self.names, self)
        self._recognizers[key] = recognizer
        if len(self._recognizers) > _MAX_RECOGNIZERS:
            del self._recognizers[next(iter(self._recognizers))]
        return recognizer

    # Recognisers outlive a request, its figures don't.
    def count(self, name, by=1):
        self.performance.count(name, by)

    def add(self, name, started):
        self.performance.add(name, started)

    def run(self, request):
        """Works on a batch of files; one that fails leaves the others as they are."""
        from .files import Redactor

        self.performance = Performance()
        started = time.perf_counter()
        if request.get("warmup"):
            self.names()
            return {"failedCount": 0}
        recognizer = self._recognizer(request)
        replacer = Replacer(
            request.get("labels") or {},
            request.get("consistencyKey") or secrets.token_hex(32),
            request.get("consistencyState") or [],
        )
        redactor = Redactor(self, recognizer, replacer, request)
        files = request["files"]
        receipts = []
        for index, entry in enumerate(files):
            self._files = {"completedFiles": index, "totalFiles": len(files)}
            self.progress("extract")
            receipts.append(_attempt(redactor, entry))
        self._files = {"completedFiles": len(files), "totalFiles": len(files)}
        self.progress("verifying")
        self.performance.add("totalMs", started)
        return {
            "artifactProtocolVersion": 1,
            "files": receipts,
            "failedCount": sum(not receipt["ok"] for receipt in receipts),
            "performance": {name: round(value, 3) for name, value in self.performance.figures.items()},
            **({"consistencyState": replacer.state} if request.get("consistencyKey") else {}),
        }


def _reason_of(error):
    """Documents fail in subclasses of these; the classes themselves mean that files of the engine are damaged."""
    if isinstance(error, ImportError) or type(error) is SyntaxError:
        return "RUNTIME_IMPORT_FAILED"
    return error.reason if isinstance(error, EngineError) else "PROCESSING_FAILED"


def _attempt(redactor, entry):
    try:
        return redactor.process(entry)
    except EngineError as error:
        reason = error.reason
    except (MemoryError, RecursionError):
        reason = "DOCUMENT_TOO_LARGE"
    except Exception as error:
        # Neither the text nor the values of an error: they may quote the document.
        print(json.dumps({"stage": "process", "type": type(error).__name__}), file=sys.stderr, flush=True)
        if os.environ.get("CORVANE_ENGINE_DEBUG"):
            raise
        reason = _reason_of(error)
    for path in (entry["output"], f"{entry['output']}.details.json"):
        if os.path.exists(path):
            os.remove(path)
    return {"ok": False, "code": reason, "issues": []}


def _print(event):
    sys.stdout.write(json.dumps(event, ensure_ascii=False) + "\n")
    sys.stdout.flush()


def _leave():
    """Ends at once, with the converters and readers that were started."""
    if hasattr(os, "killpg") and os.getpgrp() == os.getpid():
        os.killpg(os.getpid(), signal.SIGKILL)
    os._exit(0)


def _serve(resources):
    requests = queue.SimpleQueue()

    def read():
        for line in sys.stdin:
            requests.put(line)
        # The desktop has ended, perhaps without a chance to say so.
        _leave()

    threading.Thread(target=read, daemon=True).start()
    current = {}
    engine = Engine(resources, lambda event: _print({"requestId": current["id"], **event}))
    while True:
        message = json.loads(requests.get())
        current["id"] = message["requestId"]
        try:
            result = engine.run(message["request"])
            _print({"requestId": current["id"], "event": "result", "ok": True, "protocolVersion": 2, **result})
        except Exception as error:
            _print({"requestId": current["id"], "event": "error", "code": _reason_of(error), "protocolVersion": 2})


def _end_with_parent():
    """A command's input ends before its work does, so it looks whether whoever asked is still there."""
    parent = os.getppid()

    def watch():
        while os.getppid() == parent:
            time.sleep(1)
        _leave()

    if os.name != "nt":
        threading.Thread(target=watch, daemon=True).start()


_SELF_TEST = "请联系 13800138000 或 test@example.com。"


def _self_test(engine):
    """Finds, replaces and finds nothing any more, with every component that this installation has."""
    recognizer = Recognizer({"strategy": "mask", "types": {"phone": "mask", "email": "mask", "person": "mask"}}, [], engine.names, engine)
    replacer = Replacer({}, "00" * 32, [])
    findings = recognizer.find(_SELF_TEST)
    values = [_SELF_TEST[finding.start : finding.end] for finding in findings]
    if values != ["13800138000", "test@example.com"]:
        raise EngineError("SELFTEST_FAILED")
    if any(replacer.replace(value, finding, lambda _: False) == value for value, finding in zip(values, findings)):
        raise EngineError("SELFTEST_FAILED")
    from PIL import Image

    from . import mupdf

    mupdf.load().open()

    engine.text_reader().read(Image.new("RGB", (64, 32), "white"))
    return {"verified": True, "version": engine.version, "artifactProtocolVersion": 1}


def _run_once(command, resources):
    _end_with_parent()
    line = sys.stdin.readline()
    request = json.loads(line) if line.strip() else {}
    engine = Engine(resources, _print)
    if command == "selftest":
        return _self_test(engine)
    if command == "validate-rules":
        validate_rules(request["rules"])
        return {}
    if command == "preview":
        from .preview import write_preview

        write_preview(request["input"], request["output"], engine)
        return {}
    if command in ("run", "run-batch"):
        return engine.run(request)
    raise EngineError("PROCESSING_FAILED")


def main(arguments):
    sys.stdin.reconfigure(encoding="utf-8")
    sys.stdout.reconfigure(encoding="utf-8", newline="\n")
    if len(arguments) != 3 or arguments[1] != "--resources" or not re.fullmatch(r"[a-z-]+", arguments[0]):
        sys.exit("usage: cli.py COMMAND --resources FILE")
    try:
        with open(arguments[2], encoding="utf-8") as file:
            resources = json.load(file)
    except (OSError, ValueError):
        _print({"event": "error", "code": "PATH_UNAVAILABLE", "protocolVersion": 2})
        sys.exit(1)
    try:
        if arguments[0] == "serve":
            _serve(resources)
        else:
            _print({"event": "result", "ok": True, "protocolVersion": 2, **_run_once(arguments[0], resources)})
    except EngineError as error:
        _print({"event": "error", "code": error.reason, "protocolVersion": 2})
        sys.exit(1)
    except Exception as error:
        if os.environ.get("CORVANE_ENGINE_DEBUG"):
            raise
        print(json.dumps({"stage": "process", "type": type(error).__name__}), file=sys.stderr, flush=True)
        _print({"event": "error", "code": _reason_of(error), "protocolVersion": 2})
        sys.exit(1)
