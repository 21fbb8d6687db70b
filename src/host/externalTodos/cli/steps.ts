/*
 * Turns whatever ends an installation step into one failure that carries the step's name and a
 * short reason. `runStep` wraps the action, and `reasonOf` looks first at what the process
 * printed, then at signs of a timeout, then at error codes. `versionLines` picks versions out of a
 * tool's output.
 */
import { isRecord, isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { OstrelCliInstallationFailure } from "../../../main/externalTodos/cliInstallation.ts";

export const INSTALLATION_INVALID = "OSTREL_KELT_CLI_INSTALLATION_INVALID";
export const INSTALLATION_REQUIRED = "OSTREL_KELT_CLI_INSTALLATION_REQUIRED";

/** A failure whose code is the reason of the step that it ends. */
export const codedFailure = (message: string, code = message): Error =>
  Object.assign(new Error(message), { code });

const NODE_FAILURES =
  /\b(?:ERR_MODULE_NOT_FOUND|MODULE_NOT_FOUND|ERR_DLOPEN_FAILED|ERR_INVALID_PACKAGE_CONFIG)\b/;

function reasonOf(failure: unknown): string {
  const stderr = valueAt(failure, "stderr");
  const printed = isString(stderr) ? stderr : "";
  // npm's line `npm error code E404` gives `E404`. Node prints `code: 'MODULE_NOT_FOUND'` with a
  // colon, which this pattern misses and `NODE_FAILURES` catches.
  const [, npmCode] = /\bcode ['"]?([A-Z][A-Z0-9_]+)\b/.exec(printed) ?? [];
  const known = npmCode ?? NODE_FAILURES.exec(printed)?.[0];
  if (known !== undefined) return known;
  const name = failureField(failure, "name");
  // Comes before the codes, so that a process killed at its time limit isn't reported by its exit
  // code.
  if (valueAt(failure, "killed") === true || name === "TimeoutError" || name === "AbortError")
    return "ETIMEDOUT";
  const cause = valueAt(failure, "cause");
  const code =
    valueAt(failure, "code") ??
    (isRecord(cause) || cause instanceof Error ? valueAt(cause, "code") : undefined);
  // A process that ends with status 1 gives `EXIT_1`.
  if (typeof code === "number") return `EXIT_${code}`;
  return isString(code) && code !== "" ? code : INSTALLATION_INVALID;
}

/** The innermost step that failed names the failure. */
export async function runStep<Result>(
  step: string,
  action: () => Promise<Result>,
  directory?: string,
): Promise<Result> {
  try {
    return await action();
  } catch (failure) {
    if (failure instanceof OstrelCliInstallationFailure) throw failure;
    throw new OstrelCliInstallationFailure(step, reasonOf(failure), directory);
  }
}

/**
 * Accepts `v20.1.0` and `1.2.3-beta.1`, but not `1.2` or `tool 1.2.3`.
 */
const VERSION_LINE = /^v?\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/;

/** The lines that hold a version and nothing else. */
export const versionLines = (output: string): string[] =>
  output
    .split("\n")
    .map((line) => line.replace(/\r$/, ""))
    .filter((line) => VERSION_LINE.test(line));
