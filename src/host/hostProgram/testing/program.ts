/*
 * Gives tests a shell script in place of the real host program, installs it below a folder and
 * wraps it in a CLI port, and can tell whether a process it started still runs.
 */
import path from "node:path";
import { VerifiedDesktopHostCliPort } from "../cli/verifiedCliPort.ts";
import { writeTree } from "./files.ts";

/**
 * `exec` replaces the shell, so the worker keeps the process id that the caller started and
 * receives its signals directly.
 */
const WORKER = `exec "${process.execPath}" "${path.join(import.meta.dirname, "worker.mjs")}"`;

/** A host program that reports its version, and runs `body` for every other command. */
export const programScript = (body = WORKER, version = "1.2.3") => `#!/bin/sh
if [ "$3" = version ]; then echo '{"schema":"corvane.cli.v1","ok":true,"data":{"version":"${version}"}}'; exit; fi
${body}
`;

export async function installProgram(root: string, body?: string): Promise<VerifiedDesktopHostCliPort> {
  await writeTree(root, { "bin/corvane": programScript(body) });
  return new VerifiedDesktopHostCliPort({
    platform: "darwin",
    bundledPath: path.join(root, "bin/corvane"),
    bundledManifestPath: path.join(root, "bin/manifest.json"),
  });
}

/**
 * Signal 0 delivers nothing and only checks that the process can be signalled. An undefined id
 * makes `kill` throw, and so counts as not alive.
 */
export function isAlive(pid: number | undefined): boolean {
  try {
    return process.kill(pid!, 0);
  } catch {
    return false;
  }
}
