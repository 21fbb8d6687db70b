/*
 * Recognises the commands that leave a daemon running, and runs such a command with its output
 * going to temporary files. Once the command exits, the files are read and checked for size,
 * timeout and exit code, in that order. Success and failure have the shape that `Execute`
 * promises, so a caller can swap this for another executor.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, open, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Environment } from "../../processes/searchPath.ts";

interface ExecuteOptions {
  readonly timeout: number;
  readonly maxBuffer: number;
  readonly windowsHide: boolean;
  readonly env: Environment;
}

/** Runs a program to its end. A failure carries `stdout` and `stderr`. */
export type Execute = (
  executable: string,
  commandLine: readonly string[],
  options: ExecuteOptions,
) => Promise<{ readonly stdout: string }>;

/**
 * The word has to follow `daemon` directly: `daemon start` matches, `daemon status` and a lone
 * `start` do not.
 */
export const desktopHostCommandStartsBackgroundDaemon = (commandLine: readonly string[]): boolean =>
  commandLine.some(
    (word, index) =>
      commandLine[index - 1] === "daemon" && ["install", "restart", "setup", "start"].includes(word),
  );

/**
 * On Windows a daemon inherits its starter's output handles, so pipes would never close. This writes the
 * output to files and waits only for the command's own exit.
 */
export const executeWindowsDesktopHostLifecycleCommand: Execute = async (
  executable,
  commandLine,
  options,
) => {
  const { timeout, maxBuffer, windowsHide, env } = options;
  const directory = await mkdtemp(path.join(tmpdir(), "corvane-desktop-host-command-"));
  const [stdoutFile, stderrFile] = [path.join(directory, "stdout.json"), path.join(directory, "stderr.json")];
  try {
    // Both handles close when the try block ends, thus before `finally` deletes the directory that
    // holds their files.
    await using out = await open(stdoutFile, "w", 0o600);
    await using err = await open(stderrFile, "w", 0o600);
    const stdio = ["ignore", out.fd, err.fd] as const;
    const child = spawn(executable, commandLine, {
      env,
      windowsHide,
      stdio: [...stdio],
      timeout,
      killSignal: "SIGKILL",
    });
    // `once` also rejects on an `error` event, so a program that cannot be spawned fails here
    // instead of waiting forever.
    await once(child, "exit");
    const [stdout, stderr] = await Promise.all([readFile(stdoutFile, "utf8"), readFile(stderrFile, "utf8")]);
    const { exitCode: code, killed, signalCode: signal } = child;
    const failure = (message: string) =>
      Object.assign(new Error(message), { code, killed, signal, stdout, stderr });
    if ([stdout, stderr].some((text) => Buffer.byteLength(text) > maxBuffer)) {
      throw failure("DESKTOP_HOST_CLI_OUTPUT_LIMIT");
    }
    // Tested before the exit code, which is null after a kill and would report a timeout as an
    // ordinary exit.
    if (killed) throw failure("DESKTOP_HOST_CLI_TIMEOUT");
    if (code !== 0) throw failure("DESKTOP_HOST_CLI_EXITED");
    return { stdout };
  } finally {
    await rm(directory, { recursive: true, force: true }).catch(() => undefined);
  }
};
