import { spawn } from "node:child_process";

/** Writes every format to the system's clipboard in one step, through a program of the system's own. */

const MAX_STDERR = 2000;
/** A helper that hangs would hold up every later copy. */
const TIMEOUT_MS = 30_000;

const FAILURE =
  /^CVN_CLIPBOARD_FAILURE=(IMPORT|PAYLOAD|TEXT|HTML|FILE_LIST_SERIALIZE|FILE_LIST_WRITE|FILE_URL_CREATE|FILE_URL_WRITE|PNG|CLEAR|COMMIT):(Error|TypeError|ReferenceError|SyntaxError|RangeError|NativeError):(-?\d+)\r?\n/m;

export interface NativeFailure {
  readonly exitCode: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly stage?: string;
  readonly kind?: string;
  readonly errorNumber?: number;
}

export class NativeClipboardError extends Error {
  override readonly name = "NativeClipboardError";
  readonly details: NativeFailure;

  constructor(details: NativeFailure) {
    super("WORK_MESSAGE_CLIPBOARD_WRITE_FAILED");
    this.details = details;
  }
}

function readFailure(stderr: string): Pick<NativeFailure, "stage" | "kind" | "errorNumber"> | undefined {
  const [, stage, kind, errorNumber] = FAILURE.exec(stderr) ?? [];
  return stage && kind ? { stage, kind, errorNumber: Number(errorNumber) } : undefined;
}

/** Names and texts travel only on standard input, never inside the helper's command. */
export function writeNativeClipboard(
  program: string,
  parameters: readonly string[],
  payload: object,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const helper = spawn(program, parameters, {
      windowsHide: true,
      stdio: ["pipe", "ignore", "pipe"],
      timeout: TIMEOUT_MS,
      killSignal: "SIGKILL",
    });
    let stderr = "";
    let failure: ReturnType<typeof readFailure>;
    helper.stderr.setEncoding("utf8").on("data", (piece: string) => {
      stderr += piece;
      failure ??= readFailure(stderr);
      stderr = stderr.slice(-MAX_STDERR);
    });
    helper.on("error", reject);
    helper.on("close", (exitCode, signal) => {
      if (exitCode === 0) resolve();
      else reject(new NativeClipboardError({ exitCode, signal, ...failure }));
    });
    // A helper that ends early fails by its exit code, unless it ended well without reading.
    helper.stdin.on("error", (error: NodeJS.ErrnoException) => {
      if (error.code !== "EPIPE") reject(error);
    });
    helper.stdin.end(JSON.stringify(payload));
  });
}
