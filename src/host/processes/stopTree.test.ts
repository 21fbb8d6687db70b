/*
 * Checks that stopping a program also ends the tools it started, using real processes in a group
 * of their own. The Windows case instead pretends the platform and records the calls to a
 * `taskkill` script.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { signalProcessTree, stopProcessTree } from "./stopTree.ts";

/** A program with a tool that ignores termination requests; both are up when this returns. */
async function programWithTool(onTerminate: string) {
  // Prints its line only after the handler is in place, so output means that it already ignores
  // the request.
  const tool = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log()";
  const program = `
    process.on("SIGTERM", () => { ${onTerminate} });
    require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(tool)}], { stdio: "inherit" });
  `;
  const child = spawn(process.execPath, ["-e", program], {
    detached: true,
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => signalProcessTree(child, "SIGKILL"));
  await once(child.stdout, "data");
  // Listens before the program is stopped, so that the close event can't be missed.
  return { child, closed: once(child, "close") };
}

test.each([
  ["obeys", "process.exit()", 60_000],
  ["hangs", "", 1000],
])("no tool outlives a program that %s", async (_how, onTerminate, wait) => {
  const { child, closed } = await programWithTool(onTerminate);
  expect(await stopProcessTree(child, wait)).toBe(true);
  // The tool has the program's output too, which is closed only when both have ended.
  await closed;
});

test("on Windows what taskkill can't end is forced to with all its programs, and then signalled alone", async () => {
  const folder = await temporaryFolder();
  const log = path.join(folder, "log");
  await writeFile(path.join(folder, "taskkill.exe"), `#!/bin/sh\necho "$*" >> '${log}'\nexit 128\n`, {
    mode: 0o755,
  });
  // With just this folder on the path, `taskkill.exe` can only be the script above, which logs its
  // arguments and fails.
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const signalled = new Promise((resolve) => {
    const kill = (signal: unknown) => (resolve(signal), true);
    // A plain object takes the child's place, so no real process 1 is signalled.
    signalProcessTree({ pid: 1, exitCode: null, signalCode: null, kill }, "SIGTERM");
  });
  platform.mockRestore();
  expect(await signalled).toBe("SIGTERM");
  expect(await readFile(log, "utf8")).toBe("/PID 1 /T\n/PID 1 /T /F\n");
});
