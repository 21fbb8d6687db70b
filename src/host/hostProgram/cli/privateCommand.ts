/*
 * Runs one command of a program, gives it a request or a connection as standard input, and returns
 * the one line of JSON it prints. The stream, timer and process callbacks all settle a single
 * promise, and the first to do so decides the result. Received output is wiped from memory before
 * the function returns.
 */
import { spawn } from "node:child_process";
import type { Socket } from "node:net";
import path from "node:path";
import { parseJson, present } from "@corvane/client-sdk/validation/values.ts";

const MAX_STDERR_BYTES = 8192;

export interface PrivateCommand {
  readonly arguments: readonly string[];
  /** A request to write to standard input, or a connection that becomes standard input. */
  readonly input: string | Socket;
  readonly timeoutMs: number;
  readonly maxOutputBytes: number;
  readonly codes: { readonly timeout: string; readonly invalid: string; readonly failed: string };
}

function parseSingleLine(output: string): unknown {
  // The first line break must be the last character. '{"a":1}\n' has it at 7 and a length of 8, so
  // it is parsed; a second line break makes the length 9 and the reply is refused.
  return output.indexOf("\n") === output.length - 1 ? parseJson(output) : undefined;
}

/** Runs a security subcommand with an empty environment, and kills it at every limit instead of waiting. */
export async function runPrivateCommand(
  executable: string,
  platform: NodeJS.Platform,
  { arguments: commandLine, input, timeoutMs, maxOutputBytes, codes }: PrivateCommand,
): Promise<unknown> {
  const { SystemRoot, WINDIR } = process.env;
  const child = spawn(executable, commandLine, {
    cwd: path.dirname(executable),
    env: platform === "win32" ? present({ SystemRoot, WINDIR }) : {},
    stdio: [typeof input === "string" ? "pipe" : input, "pipe", "pipe"],
    windowsHide: true,
  });
  const outcome = Promise.withResolvers<unknown>();
  // Killing the child leads to "close" and a second call with the general failure code, but a
  // settled promise ignores it, so a timeout stays reported as a timeout.
  const fail = (code: string) => {
    child.kill("SIGKILL");
    outcome.reject(new Error(code));
  };
  const timer = setTimeout(fail, timeoutMs, codes.timeout);
  // One buffer of the full limit is allocated up front, so the reply never leaves copies behind in
  // outgrown buffers.
  const output = Buffer.alloc(maxOutputBytes);
  let outputBytes = 0;
  let stderrBytes = 0;

  child.stdout?.on("data", (chunk: Buffer) => {
    // A reply of exactly the limit is accepted. The copy must come before the chunk is cleared
    // below.
    if (outputBytes + chunk.length > maxOutputBytes) fail(codes.invalid);
    else outputBytes += chunk.copy(output, outputBytes);
    chunk.fill(0);
  });
  child.stderr?.on("data", (chunk: Buffer) => {
    stderrBytes += chunk.length;
    // Error output is only counted; its text is neither kept nor put into the error.
    if (stderrBytes > MAX_STDERR_BYTES) fail(codes.failed);
  });
  child.on("error", () => fail(codes.failed));
  child.on("close", (exitCode) => {
    if (exitCode !== 0) return fail(codes.failed);
    const reply = parseSingleLine(output.toString("utf8", 0, outputBytes));
    if (reply === undefined) fail(codes.invalid);
    else outcome.resolve(reply);
  });
  // A child that exits without reading its input can cause a write error here, which would be
  // uncaught without this listener.
  if (typeof input === "string") child.stdin?.on("error", () => fail(codes.failed)).end(input);

  try {
    return await outcome.promise;
  } finally {
    clearTimeout(timer);
    output.fill(0);
  }
}
