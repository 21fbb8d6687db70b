/** What the wrapper and the bridges share. They are processes of their own, and trust only the connection's files. */
import { spawn, type ChildProcess } from "node:child_process";
import { readFile } from "node:fs/promises";
import { mcpProblemCode } from "@corvane/client-sdk/connectors/failures.ts";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { signalProcessTree } from "../../../processes/stopTree.ts";
import { CANCELLED, OPERATION_FAILED } from "../codes.ts";
import { parseState, type ConnectionFiles, type ManagedConnectionState } from "../state.ts";

export const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;
const CALL_TIMEOUT_MS = 120_000;

export const codeOf = (failure: unknown): string => mcpProblemCode(failure, OPERATION_FAILED);

/** A failure shows only as a code: its text could hold paths or account details. */
export async function runProgram(main: () => Promise<void>): Promise<void> {
  try {
    await main();
  } catch (failure) {
    process.stderr.write(`${codeOf(failure)}\n`);
    process.exitCode = 1;
  }
}

/** Re-read for every call, so that a disconnect takes effect at once. */
export async function readConnectedState(
  files: ConnectionFiles,
): Promise<ManagedConnectionState | undefined> {
  const state = parseState(JSON.parse(await readFile(files.state, "utf8")));
  return state?.state === "connected" ? state : undefined;
}

export function endChild(child: ChildProcess, killAfterMs: number): void {
  signalProcessTree(child, "SIGTERM");
  setTimeout(() => signalProcessTree(child, "SIGKILL"), killAfterMs).unref();
}

interface ToolRun {
  readonly succeeded: boolean;
  readonly stdout: string;
  readonly stderr: string;
  /** The code of what kept the tool from running to its end. */
  readonly problem?: string | undefined;
}

/** Runs one call of a bridge. */
export async function runTool(
  executable: string,
  args: readonly string[],
  env: Environment,
  signal: AbortSignal,
): Promise<ToolRun> {
  if (signal.aborted) return { succeeded: false, stdout: "", stderr: "", problem: CANCELLED };
  const child = spawn(executable, args, { env, windowsHide: true, stdio: ["ignore", "pipe", "pipe"] });
  const text = { stdout: "", stderr: "" };
  let problem: string | undefined;

  function stop(code: string): void {
    if (problem) return;
    problem = code;
    // Longer than the wrapper gives its tool, which would else be left running.
    endChild(child, 4_000);
    // Whatever else holds the pipes must not delay the response.
    for (const stream of [child.stdout, child.stderr]) stream.destroy();
  }

  for (const name of ["stdout", "stderr"] as const) {
    let bytes = 0;
    child[name].setEncoding("utf8").on("data", (chunk: string) => {
      bytes += Buffer.byteLength(chunk);
      if (bytes <= MAX_OUTPUT_BYTES) text[name] += chunk;
      else if (name === "stdout") stop("RUDUZOROR_MCP_RESPONSE_TOO_LARGE");
    });
  }
  const timer = setTimeout(stop, CALL_TIMEOUT_MS, "RUDUZOROR_MCP_TIMEOUT");
  signal.addEventListener("abort", () => stop(CANCELLED));
  child.on("error", () => stop(OPERATION_FAILED));
  const status = await new Promise((resolve) => child.on("close", resolve));
  clearTimeout(timer);
  return { succeeded: status === 0 && !problem, ...text, problem };
}
