/*
 * Checks an installed Python runtime through a script and filters what the engine wrote to
 * standard error down to lines that may be stored. The script looks at paths on Windows, then at
 * versions, then at imports, and leaves at the first of these stages that fails. It prints its
 * event for the host on standard output, and the stage with the exception's type on standard
 * error. runtimeDiagnosticDetails keeps such a line only if its stage and type are listed here, so
 * the names in the script and in the lists must agree.
 */
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import { WINDOWS_PATH_BUDGET } from "../installer/storage.ts";

/**
 * Goes into the script through JSON.stringify, whose array of strings is also a valid Python list.
 * The imports run in this order and stop at the first that fails: if torch loads and transformers
 * doesn't, the stage is runtime.imports.transformers. STAGES is built from the same list, so a new
 * module needs no second entry.
 */
export const runtimeImportModules = [
  "torch",
  "transformers",
  "transformers.utils.dummy_essentia_and_librosa_and_pretty_midi_and_scipy_and_torch_objects",
  "transformers.models.auto.modeling_auto",
  "transformers.models.electra.modeling_electra",
  "hanlp",
  "hanlp.components.mtl.multi_task_learning",
  "sentencepiece",
] as const;

/**
 * Proves that an installed interpreter can run an engine here. It takes the engine's requirements as JSON,
 * this computer's target and the resources file, and never prints an error's text or a path.
 */
export const runtimeRequirementsScript = `
import importlib, importlib.metadata, json, os, platform, struct, sys, sysconfig

def fail(code, stage, error=None):
    print(json.dumps({"event": "error", "code": code, "protocolVersion": 2}), flush=True)
    kind = None if error is None else type(error).__name__
    print(json.dumps({"stage": stage, "type": kind}), file=sys.stderr, flush=True)
    sys.exit(1)

def raise_error(error):
    raise error

requirements = json.loads(sys.argv[1])
machine = (platform.machine() if sys.platform == "darwin" else sysconfig.get_platform()).lower()
if "arm64" in machine or "aarch64" in machine:
    processor = "arm64"
else:
    processor = "x64" if struct.calcsize("P") == 8 else "ia32"

try:
    with open(sys.argv[3], encoding="utf-8") as file:
        resources = json.load(file)
    if sys.platform == "win32":
        for root in [os.path.dirname(sys.executable), *resources.values()]:
            if not os.path.isdir(root):
                fail("PATH_UNAVAILABLE", "runtime.paths")
            for folder, _, names in os.walk(root, onerror=raise_error):
                for name in names:
                    path = os.path.join(folder, name)
                    if len(path.encode("utf-16-le", "surrogatepass")) // 2 > ${WINDOWS_PATH_BUDGET}:
                        fail("PATH_TOO_LONG", "runtime.paths")
                    with open(path, "rb") as file:
                        file.read(1)
except (OSError, ValueError) as error:
    fail("PATH_UNAVAILABLE", "runtime.paths", error)

checks = []
try:
    valid = f"{sys.platform}-{processor}" == sys.argv[2]
    valid = valid and "%d.%d" % sys.version_info[:2] == requirements["python"]
    checks.append(("python", requirements["python"], platform.python_version()))
    for name, expected in requirements["packages"].items():
        try:
            actual = importlib.metadata.version(name).split("+")[0]
        except importlib.metadata.PackageNotFoundError:
            actual = "missing"
        checks.append((name, expected, actual))
        valid = valid and actual == expected
except Exception:
    valid = False

diagnostics = os.environ.get("CORVANE_DESENSITIZATION_DIAGNOSTIC_DIR")
if diagnostics:
    try:
        with open(os.path.join(diagnostics, "engine.jsonl"), "a", encoding="utf-8") as file:
            for name, expected, actual in checks:
                file.write(json.dumps({"kind": "runtime", "name": name, "expected": expected, "actual": actual}) + "\\n")
    except OSError:
        pass
if not valid:
    fail("ENGINE_UPDATE_REQUIRED", "runtime.requirements")

os.environ.update(HF_HUB_OFFLINE="1", TRANSFORMERS_OFFLINE="1", TOKENIZERS_PARALLELISM="false")
if "hanlp" in resources:
    os.environ["HANLP_HOME"] = resources["hanlp"]
for module in ${JSON.stringify(runtimeImportModules)}:
    try:
        importlib.import_module(module)
    except Exception as error:
        fail("RUNTIME_IMPORT_FAILED", "runtime.imports." + module, error)
print(json.dumps({"event": "result", "ok": True, "protocolVersion": 2, "verified": True}), flush=True)
`;

/**
 * The first two stages are written out in the script as well. A stage that is added or renamed
 * only there would have its lines dropped here.
 */
const STAGES: ReadonlySet<string> = new Set([
  "runtime.requirements",
  "runtime.paths",
  ...runtimeImportModules.map((module) => `runtime.imports.${module}`),
]);

/**
 * Compared by exact name, not by inheritance, because the script prints type(error).__name__. That
 * is why FileNotFoundError and PermissionError stand beside their parent OSError.
 */
const ERROR_TYPES: ReadonlySet<string> = new Set([
  "ImportError",
  "ModuleNotFoundError",
  "OSError",
  "FileNotFoundError",
  "PermissionError",
  "ValueError",
  "RuntimeError",
  "AttributeError",
  "TypeError",
]);

/**
 * Counted from the end: of ten accepted lines, the first two are dropped and the last eight are
 * kept in their order.
 */
const MAX_DETAILS = 8;

export interface RuntimeDiagnosticDetail {
  /**
   * One of STAGES, so it can't carry free text from the engine.
   */
  readonly stage: string;
  /**
   * Null when the script failed by a check of its own and not by an exception, as for a path that
   * is too long.
   */
  readonly type: string | null;
}

/**
 * Builds a new object from the two checked fields, so anything else in the line is left behind. An
 * unlisted type drops the whole line, not just the type.
 */
function readDetail(line: string): RuntimeDiagnosticDetail | undefined {
  try {
    const value: unknown = JSON.parse(line);
    if (!isRecord(value)) return undefined;
    const { stage, type } = value;
    if (typeof stage !== "string" || !STAGES.has(stage)) return undefined;
    // Null is a valid value here, while a missing type is undefined and fails the check below.
    if (type === null) return { stage, type };
    return typeof type === "string" && ERROR_TYPES.has(type) ? { stage, type } : undefined;
  } catch {
    return undefined;
  }
}

/** The lines of an engine's standard error that may be kept: any other may quote a document. */
export const runtimeDiagnosticDetails = (stderr: string): RuntimeDiagnosticDetail[] =>
  stderr
    .split(/\r?\n/)
    .map(readDetail)
    .filter((detail) => detail !== undefined)
    .slice(-MAX_DETAILS);
