import { execFile } from "node:child_process";
import { isRecord, isTextList, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { requireOrigin } from "./sites.ts";

/**
 * The vendor's command-line tool. It only builds addresses and requests; the engine sends them, so that the
 * tool never gets a login.
 */

const MAX_OUTPUT_BYTES = 1024 * 1024;
/** Only ends what hangs: on a busy computer, programs take long to start. */
const TIMEOUT_MS = 60_000;

/** Without the tokens and keys that the application's own environment holds. */
const PASSED_VARIABLES = /^(?:PATH|HOME|USERPROFILE|SYSTEMROOT|WINDIR|TEMP|TMP|TMPDIR|LANG|LC_ALL)$/i;

export interface OstrelCliCall {
  /** The tool's entry script. */
  readonly entry: string;
  readonly args: readonly string[];
  /** Names the call in the process list of whoever looks. */
  readonly purpose: string;
  readonly signal?: AbortSignal;
}

export interface OstrelCliResult {
  readonly ok: boolean;
  readonly output: string;
}

export function executeOstrelCli({
  entry,
  args,
  purpose,
  signal = AbortSignal.timeout(TIMEOUT_MS),
}: OstrelCliCall): Promise<OstrelCliResult> {
  const environment = Object.entries(process.env).filter(([name]) => PASSED_VARIABLES.test(name));
  const options = {
    env: { ...Object.fromEntries(environment), OSTREL_WORK_CLI_PURPOSE: purpose },
    maxBuffer: MAX_OUTPUT_BYTES,
    windowsHide: true,
    signal,
  };
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [entry, ...args], options, (failure, stdout, stderr) => {
      if (failure?.name === "AbortError") reject(failure);
      else resolve({ ok: !failure, output: failure ? stderr : stdout });
    });
  });
}

async function builtBy(entry: string, purpose: string, args: readonly string[]): Promise<string> {
  const { ok, output } = await executeOstrelCli({ entry, purpose, args });
  if (!ok) throw new Error("OSTREL_KELT_CLI_INSTALLATION_INVALID");
  return output.trim();
}

/** The address where a site's users allow the product to act for them. Nothing is sent to it. */
export async function ostrelCliAuthorizationUrl(
  origin: string,
  path: string,
  entry: string,
): Promise<string> {
  const args = ["authorization-url", "--origin", requireOrigin(origin), "--path", path];
  const url = await builtBy(entry, "authorization-url", args);
  if (!URL.canParse(url) || new URL(url).origin !== requireOrigin(origin))
    throw new Error("OSTREL_KELT_CLI_INSTALLATION_INVALID");
  return url;
}

const READ_ONLY_COMMANDS = new Set(["todo list", "todo show", "todo log", "workflow show", "user whoami"]);

export const CLI_PROVIDER = "ostrel-work-cli";

export function cliCommand({ args }: Readonly<Record<string, unknown>>): readonly string[] {
  if (!isTextList(args) || args.length < 2 || args.length > 50)
    throw new Error("OSTREL_KELT_REQUEST_INVALID");
  return args;
}

/**
 * Whether a tool input that goes through the command-line tool only reads. With `requireKnown`, a command
 * that isn't known for sure counts as one that writes.
 */
export function ostrelCliReadOnly(input: Readonly<Record<string, unknown>>, requireKnown = true): boolean {
  const [topic = "", verb = ""] = cliCommand(input);
  return READ_ONLY_COMMANDS.has(`${topic} ${verb}`) || (!requireKnown && /^(?:list|show|get)$/.test(verb));
}

/** The request that a command stands for. */
export async function cliRequest(entry: string, args: readonly string[]): Promise<Record<string, unknown>> {
  const { ok, output } = await executeOstrelCli({ entry, purpose: "request", args: ["request", ...args] });
  const request = ok ? parseJson(output) : undefined;
  if (!isRecord(request)) throw new Error("OSTREL_KELT_REQUEST_INVALID");
  return request;
}
