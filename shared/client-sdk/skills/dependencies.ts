/*
 * Reads which packages a skill declares, writes the Python program that installs them, and reads
 * the outcome from that program's output. The list from `skillRuntimeDependencies`, which refuses
 * anything but plain registry packages, is what the program's plan is built from.
 * `skillRuntimePreparationResult` then looks for the line that the program prints at its end; both
 * sides share `RESULT_MARKER`.
 */
import { isRecord, parseJson } from "../validation/values.ts";
import type { SkillResource } from "./resourceBundle.ts";

/** What a skill's scripts need, as `requirements.txt` and `package.json` at its root declare it. */
export interface SkillDependency {
  /**
   * A requirement line such as `pandas>=2`. Entries made here have either this or `node`, not
   * both.
   */
  readonly python?: string;
  /**
   * Name and range in one, such as `lodash@^4.17.0`.
   */
  readonly node?: string;
}

const RESULT_MARKER = "CORVANE_SKILL_RUNTIME:";

/** Only packages of the registry: an option, a path or an address could fetch and run anything. */
const PYTHON_REQUIREMENT = /^[A-Za-z0-9][\w.-]*(?:\[[\w.,-]+\])?[\w\s.*,<>=!~+]*(?:;[\w\s.'"<>=!()-]+)?$/;
/**
 * The range must begin with a digit or an operator, or be "latest": `lodash@^4.17.0` passes, while
 * `x@file:../y` and `x@github:owner/repo` don't.
 */
const NODE_REQUIREMENT = /^(?:@\w[\w.-]*\/)?\w[\w.-]*@(?:[\d^~<>=*][\w.^~<>=*| +-]*|latest)$/;
/**
 * Needed besides the two patterns: `tool.whl` would pass as a Python package name, though it means
 * a file.
 */
const ARCHIVE = /\.(?:whl|zip|tgz|tar(?:\.\w+)?)\b/i;

export function skillRuntimeDependencies(files: readonly SkillResource[]): SkillDependency[] {
  // Only files at the root match, by their exact name. A missing one decodes to empty text.
  const textOf = (name: string) => new TextDecoder().decode(files.find(({ path }) => path === name)?.bytes);
  const python = textOf("requirements.txt")
    .split("\n")
    .map((line) => line.replace(/#.*/, "").trim())
    .filter(Boolean);
  const manifest = parseJson(textOf("package.json"));
  // Other groups, such as `devDependencies`, are not looked at.
  const declared = isRecord(manifest) && isRecord(manifest["dependencies"]) ? manifest["dependencies"] : {};
  const node = Object.entries(declared).map(([name, range]) => `${name}@${String(range)}`);
  const isAllowed =
    python.every((item) => PYTHON_REQUIREMENT.test(item)) &&
    node.every((item) => NODE_REQUIREMENT.test(item)) &&
    ![...python, ...node].some((item) => ARCHIVE.test(item));
  // One refused item refuses the whole skill, so nothing is installed in part.
  if (!isAllowed) throw new Error("SKILL_DEPENDENCY_UNSUPPORTED");
  return [...python.map((item) => ({ python: item })), ...node.map((item) => ({ node: item }))];
}

/**
 * A Python program that installs the packages inside the directory, without running their install scripts.
 * The installers work in an empty folder: the skill's own `.npmrc` or manifest could make them run its code.
 */
export function skillDependencyPreparationScript(
  directory: string,
  items: readonly SkillDependency[],
): string {
  const plan = {
    directory,
    python: items.flatMap(({ python }) => python ?? []),
    node: items.flatMap(({ node }) => node ?? []),
  };
  return `import base64, json, os, shutil, subprocess, sys, tempfile
plan = json.loads(base64.b64decode("${new TextEncoder().encode(JSON.stringify(plan)).toBase64()}"))
notes = []
empty = tempfile.mkdtemp(dir=plan["directory"])
os.chdir(empty)
if plan["python"]:
    target = os.path.join(plan["directory"], ".python-packages")
    subprocess.run([sys.executable, "-I", "-m", "pip", "install", "--quiet", "--disable-pip-version-check",
        "--only-binary=:all:", "--target", target, *plan["python"]], check=True, stdout=sys.stderr)
    notes.append("Python packages are installed. Run scripts with %s and PYTHONPATH=%s." % (sys.executable, target))
if plan["node"]:
    with open("package.json", "w") as manifest:
        json.dump({"dependencies": dict(item.rsplit("@", 1) for item in plan["node"])}, manifest)
    subprocess.run([shutil.which("npm") or "npm", "install", "--prefix", ".", "--ignore-scripts", "--no-package-lock",
        "--no-audit", "--no-fund"], check=True, env={**os.environ, "npm_config_allow_git": "none"}, stdout=sys.stderr)
    modules = os.path.join(plan["directory"], "node_modules")
    # Into a folder that is left over, they would be moved instead of taking its place.
    if os.path.lexists(modules):
        shutil.rmtree(modules)
    shutil.move("node_modules", modules)
    notes.append("Node packages are installed in the skill's node_modules.")
os.chdir(plan["directory"])
shutil.rmtree(empty, ignore_errors=True)
print("${RESULT_MARKER}" + json.dumps(" ".join(notes)))
`;
}

/** Instead of the result, so that the skill's instructions can still be followed. */
export const SKILL_DEPENDENCIES_MISSING =
  "The packages that this skill's scripts need could not be installed. Its instructions hold: follow them as far as they go without these packages, and tell the user what is missing.";

/**
 * The last marker line counts, whatever was printed before it. The notes are a JSON string, so
 * they stay on one line; without packages they are empty, which is still a valid result.
 */
export function skillRuntimePreparationResult(output: string): string {
  const line = output.split("\n").findLast((each) => each.startsWith(RESULT_MARKER));
  const result = parseJson(line?.slice(RESULT_MARKER.length) ?? "");
  if (typeof result !== "string") throw new Error("SKILL_DEPENDENCY_RESULT_INVALID");
  return result;
}
