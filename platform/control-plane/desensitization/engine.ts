/*
 * Runs the Python engine as a child process, once per command, and turns its output into results
 * or API errors. A command gets one line of JSON on stdin and answers with events on stdout, one
 * per line. Rule validation repeats this on smaller and smaller lists, while sample redaction
 * passes its text through files in a temporary folder. Status 422 marks a refusal that validation
 * may pin on a rule; other failures end the work.
 */
import { spawn } from "node:child_process";
import { lstat, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { once } from "node:events";
import { text as readText } from "node:stream/consumers";
import { engineFileRequest } from "@corvane/client-sdk/desensitization/engineRequest.ts";
import type { DesensitizationPreference } from "@corvane/client-sdk/desensitization/governance.ts";
import type {
  DesensitizationMatch,
  DesensitizationTrial,
} from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import { desensitizationEnginePolicy } from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { serverEngine } from "./serverEngine.ts";

/** Runs the engine that desktops install, so that a sample is redacted as a file would be. */

const TIMEOUT_MS = 60_000;
/**
 * 16,777,216 bytes. A longer list of findings isn't read, and the sample then comes back redacted
 * but without matches.
 */
const MAX_DETAILS_BYTES = 16 * 1024 * 1024;

const unavailable = () => new ApiError(503, "DESENSITIZATION_REGEX_VALIDATOR_UNAVAILABLE");

/** Returns the last event, or throws the engine's own code. */
async function runEngine(
  plane: ControlPlane,
  command: "run-batch" | "validate-rules",
  input: object,
  signal: AbortSignal,
): Promise<Readonly<Record<string, unknown>>> {
  // Without an engine the answer is 503, which `isRefusal` doesn't accept, so validation stops and
  // blames no rule.
  const engine = await plane.service(serverEngine)();
  if (!engine) throw unavailable();
  // `-I` keeps Python from reading its environment variables and the user's packages, and `-B`
  // from writing bytecode files. The child is killed when the caller aborts or after 60 seconds,
  // whichever comes first.
  const child = spawn(
    engine.python,
    ["-I", "-B", path.join(engine.directory, "cli.py"), command, "--resources", engine.resources],
    {
      // The engine needs nothing of this process, whose environment may hold keys.
      env: {
        PATH: process.env["PATH"],
        LANG: "C.UTF-8",
        PYTHONNOUSERSITE: "1",
        HF_HUB_OFFLINE: "1",
        TRANSFORMERS_OFFLINE: "1",
        TOKENIZERS_PARALLELISM: "false",
      },
      stdio: ["pipe", "pipe", "ignore"],
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]),
      killSignal: "SIGKILL",
    },
  );
  // Listening starts before any input is written, so the end can't be missed. "close" comes only
  // after the output streams have closed too.
  const ended = once(child, "close");
  // It may end without having read everything.
  child.stdin.on("error", () => undefined).end(`${JSON.stringify(input)}\n`);
  // An abort by the caller is rethrown with its own reason, so it isn't reported as a timeout.
  const [output] = await Promise.all([readText(child.stdout), ended]).catch(() => {
    signal.throwIfAborted();
    throw new ApiError(422, "DESENSITIZATION_PROCESS_TIMEOUT");
  });
  // Lines that don't hold a JSON record are dropped.
  const events = output
    .split("\n")
    .map(parseJson)
    .filter((event) => isRecord(event));
  // An error event counts wherever it stands, even before a result. A code of X becomes
  // DESENSITIZATION_X.
  const error = events.findLast(({ event }) => event === "error");
  if (error && isString(error["code"])) throw new ApiError(422, `DESENSITIZATION_${error["code"]}`);
  // The exit code isn't looked at: the last event must be a result with `ok` set to true. No
  // output at all also ends in the 502.
  const result = events.at(-1);
  if (result?.["event"] !== "result" || result["ok"] !== true) {
    throw new ApiError(502, "DESENSITIZATION_ENGINE_FAILED");
  }
  return result;
}

const isRefusal = (failure: unknown): failure is ApiError =>
  failure instanceof ApiError && failure.status === 422;

/** The code of each expression that the engine refuses, by the rule's id. */
export async function validateExpressions(
  plane: ControlPlane,
  rules: readonly DesensitizationRule[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const refused = new Map<string, string>();
  /** The engine refuses a list as a whole; halving it finds the culprits in few runs. */
  async function check(some: readonly DesensitizationRule[]): Promise<void> {
    const [first] = some;
    // Ends the search for an empty list without starting a process.
    if (!first) return;
    try {
      await runEngine(plane, "validate-rules", { rules: some }, signal);
    } catch (failure) {
      // Any other failure says nothing about the rules, so it ends the whole search.
      if (!isRefusal(failure)) throw failure;
      if (some.length === 1) return void refused.set(first.id, failure.message);
      // Two or more rules always split into two shorter, non-empty lists, five into three and two,
      // so the recursion ends. With four rules and only the first one bad, this takes five runs.
      const middle = Math.ceil(some.length / 2);
      // The halves run one after the other, which keeps `refused` in list order.
      await check(some.slice(0, middle));
      await check(some.slice(middle));
    }
  }
  await check(rules);
  return refused;
}

/**
 * Counts code points, where `length` counts UTF-16 units: an emoji outside the basic plane is 1
 * here and 2 there.
 */
const countPoints = (text: string) => Array.from(text).length;

/** The engine lists what it found in the order of the text, but not where. */
function locate(text: string, entries: readonly unknown[]): DesensitizationMatch[] {
  const matches: DesensitizationMatch[] = [];
  // The same position in two measures: `unit` for searching the string, `point` for the positions
  // returned.
  let [unit, point] = [0, 0];
  for (const entry of entries) {
    if (!isRecord(entry) || !isString(entry["original"]) || !isString(entry["replacement"])) continue;
    // Searching from the end of the previous match gives repeated originals their successive
    // places. An entry that isn't found is skipped and leaves the position as it was.
    const at = text.indexOf(entry["original"], unit);
    if (at < 0) continue;
    // Take an emoji of two units, a space, then "Ann Ann". The first "Ann" is found at unit 3 and
    // gets 2 to 5; the second is found at unit 7 and gets 6 to 9.
    const start = point + countPoints(text.slice(unit, at));
    const end = start + countPoints(entry["original"]);
    matches.push({ start, end, replacement: entry["replacement"] });
    [unit, point] = [at + entry["original"].length, end];
  }
  return matches;
}

export async function redactSample(
  plane: ControlPlane,
  { locale, signal }: { readonly locale: Locale; readonly signal: AbortSignal },
  text: string,
  preference: DesensitizationPreference,
  rules: readonly DesensitizationRule[],
): Promise<DesensitizationTrial> {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-sample-"));
  const [input, output] = [path.join(folder, "input-0.txt"), path.join(folder, "sanitized-0.txt")];
  try {
    await writeFile(input, text, { mode: 0o600 });
    // `enabled` is forced on, so a sample can be tried while redaction is switched off.
    const result = await runEngine(
      plane,
      "run-batch",
      engineFileRequest(
        [{ input, output, fileName: "sample.txt" }],
        desensitizationEnginePolicy({ ...preference, enabled: true }),
        rules,
        undefined,
        createTranslator(locale),
      ),
      signal,
    );
    const receipt: unknown = Array.isArray(result["files"]) ? result["files"][0] : undefined;
    // The file has a receipt of its own, which can report a failure although the run as a whole
    // succeeded.
    if (!isRecord(receipt) || receipt["ok"] !== true) {
      const code = isRecord(receipt) && isString(receipt["code"]) ? receipt["code"] : "ENGINE_FAILED";
      throw new ApiError(422, `DESENSITIZATION_${code}`);
    }
    // Nothing was found, so the given text is returned without reading an output file.
    if (receipt["outcome"] === "no-match") return { text, matches: [] };
    const details = `${output}.details.json`;
    // The size is checked first, so that an oversized list is never loaded into memory.
    const { size } = await lstat(details);
    const list = size <= MAX_DETAILS_BYTES ? parseJson(await readFile(details, "utf8")) : undefined;
    const entries: unknown = isRecord(list) ? list["entries"] : undefined;
    return {
      text: await readFile(output, "utf8"),
      matches: locate(text, Array.isArray(entries) ? entries : []),
    };
  } finally {
    // Runs after a return as well as a failure, since the folder holds the sample in plain text.
    await rm(folder, { recursive: true, force: true });
  }
}
