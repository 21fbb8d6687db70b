import { spawn } from "node:child_process";
import { access, mkdir, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { powerShellErrors } from "../../testing/powerShell.ts";
import type { DesktopHost } from "../../lifecycle/host.ts";
import { fakeShell } from "../../testing/fakeShell.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { installerGuard } from "../previousInstall.ts";
import { scheduleWindowsInstall } from "./handOff.ts";
import { windowsInstallHelperScript } from "./helperScript.ts";
import { helperCommand, launcherCommand, type HelperCall } from "./launcherScript.ts";
import {
  consumePreviousWindowsInstallResult,
  WINDOWS_INSTALL_STATUS_FILE,
  writePendingInstall,
} from "./status.ts";

const attemptId = "0f8fad5b-d9cb-469f-a165-70867728950e";

/** The helper's arguments, from the two commands that are wrapped around them. */
function helperArguments(launcher: string): string[] {
  const encoded = /-EncodedCommand (\S+)'/.exec(launcher)?.[1] ?? "";
  const command = Buffer.from(encoded, "base64").toString("utf16le").split("\n").at(-1) ?? "";
  return [...command.matchAll(/'((?:[^'’]|''|’’)*)'/g)].map(([, text = ""]) =>
    text.replace(/(['’])\1/g, "$1"),
  );
}

interface HandOff {
  /** What stands in for launcher and helper, with the hand-off's file in $1 and its token in $2. */
  readonly helper: string;
  readonly timeoutMs?: number;
}

async function handOver({ helper, timeoutMs }: HandOff) {
  // Windows takes both quotes for the end of a text.
  const cacheRoot = path.join(await temporaryFolder(), "O’Brien's files");
  await mkdir(cacheRoot);
  const applicationPath = path.join(cacheRoot, "Corvane.exe");
  await writeFile(applicationPath, "");
  const folder = path.join(cacheRoot, `windows-install-${attemptId}`);
  const failure = await scheduleWindowsInstall({
    applicationPath,
    attemptId,
    cacheRoot,
    currentVersion: "1.0.0",
    targetVersion: "2.0.0",
    installer: path.join(cacheRoot, "2.0.0.exe"),
    processId: process.pid,
    verifySharedCli: true,
    ...(timeoutMs !== undefined && { timeoutMs }),
    start(script, options) {
      const [, , , executable, , , , handoff = "", token = ""] = helperArguments(script);
      expect(executable).toBe(applicationPath);
      return spawn("/bin/sh", ["-c", helper, "helper", handoff, token], options);
    },
  }).then(
    () => undefined,
    (reason: unknown) => reason,
  );
  const hasStatus = access(path.join(cacheRoot, WINDOWS_INSTALL_STATUS_FILE)).then(
    () => true,
    () => false,
  );
  const steps = (await readFile(path.join(folder, "handoff.jsonl"), "utf8").catch(() => ""))
    .split("\n")
    .flatMap((line) => (line ? [(JSON.parse(line) as { event: string }).event] : []));
  const decision = (await readdir(folder)).find((name) => name.endsWith(".decision")) ?? "";
  const { decision: decided } = JSON.parse(await readFile(path.join(folder, decision), "utf8"));
  return { failure, decided, hasStatus: await hasStatus, steps };
}

const READY = `printf '{"schema":"corvane.desktop-update-handoff.v1","token":"%s"}' "$2" >"$1"`;

test.skipIf(process.platform === "win32")("the application ends only for a helper that runs", async () => {
  const done = await handOver({ helper: `printf '{"sch' >"$1"; sleep 0.1; ${READY}` });
  expect(done).toMatchObject({ failure: undefined, decided: "commit", hasStatus: true });

  const failures: [HandOff, diagnostic: object][] = [
    [
      { helper: "echo 'helper-launch-failed win32ErrorCode=1260'; exit 1" },
      {
        cause: "launcher-exited-before-ready",
        exitCode: 1,
        helperLaunch: { status: "blocked-by-policy", win32ErrorCode: 1260 },
      },
    ],
    [
      { helper: "echo 'T helper-launched pid=7'; echo 'T handoff-not-ready helperExitCode=-1'; exit 1" },
      { helperLaunch: { status: "started", pid: 7, exitCode: -1 } },
    ],
    [{ helper: "sleep 1", timeoutMs: 200 }, { cause: "handoff-timeout" }],
    [
      { helper: `printf '{"token":"%s","decision":"cancel"}' "$2" >"$1.decision"; ${READY}` },
      { cause: "decision-not-published" },
    ],
  ];
  for (const [handOff, diagnostic] of failures) {
    const { failure, ...outcome } = await handOver(handOff);
    expect(failure).toMatchObject({ diagnostic });
    expect(outcome).toMatchObject({ decided: "cancel", hasStatus: false });
    expect(outcome.steps.at(-1)).toBe("cancelled");
  }
});

test("launcher and helper are valid PowerShell", async () => {
  const call: HelperCall = {
    script: "C:\\a b\\install.ps1",
    processId: 7,
    installer: "C:\\a b\\2.0.0.exe",
    executable: "C:\\O'Brien\\Corvane.exe",
    statusFile: "C:\\a\\status.json",
    expectedVersion: "2.0.0",
    previousVersion: "1.0.0",
    handoffFile: "C:\\a\\handoff.json",
    token: attemptId,
    verifySharedCli: true,
    deadline: 1,
    attemptId,
  };
  const launcher = launcherCommand(call, {
    powerShell: "powershell.exe",
    cacheRoot: "C:\\a",
    attemptFolder: "C:\\a\\b",
    decisionFile: "C:\\a\\handoff.json.decision",
  });
  for (const script of [windowsInstallHelperScript, helperCommand(call), launcher]) {
    expect(await powerShellErrors(script)).toEqual([]);
  }
  // Windows takes no longer command line.
  expect(Buffer.from(launcher, "utf16le").toString("base64").length).toBeLessThan(30_000);
});

test.each<[stored: object | string, ageMinutes: number, kind: string]>([
  [{ state: "pending" }, 9, "in-progress"],
  [{ state: "pending" }, 11, "failed"],
  [{ state: "pending", expectedVersion: "1.0.0" }, 11, "succeeded"],
  [{ state: "succeeded", expectedVersion: "1.0.0" }, 0, "succeeded"],
  [{ state: "succeeded" }, 0, "failed"],
  [{ state: "failed", expectedVersion: "1.0.0" }, 0, "failed"],
  [{ state: "pending", more: 1 }, 0, "failed"],
  ["{", 0, "failed"],
])("the next start finds %j after %i minutes: %s", async (stored, ageMinutes, kind) => {
  const cacheRoot = await temporaryFolder();
  const result = () =>
    consumePreviousWindowsInstallResult({ cacheRoot, currentVersion: "1.0.0", platform: "win32" });
  const file = path.join(cacheRoot, WINDOWS_INSTALL_STATUS_FILE);
  const status = {
    schema: "corvane.desktop-update-install.v1",
    expectedVersion: "2.0.0",
    previousVersion: "1.0.0",
  };
  await writeFile(file, typeof stored === "string" ? stored : JSON.stringify({ ...status, ...stored }));
  const changedAt = Date.now() / 1000 - ageMinutes * 60;
  await utimes(file, changedAt, changedAt);
  expect(await result()).toMatchObject({ kind });
  expect(await result()).toMatchObject({ kind: kind === "in-progress" ? kind : "none" });
});

test("a start while the installer replaces files ends at once", async () => {
  const userData = await temporaryFolder();
  const shell = fakeShell({ platform: "win32", userData });
  const start = () =>
    installerGuard.run({ shell, platform: "win32", provide: () => undefined } as unknown as DesktopHost);
  await start();
  expect(shell.application.ended).toBe(false);
  await writePendingInstall(path.join(userData, "updates", WINDOWS_INSTALL_STATUS_FILE), "2.0.0", "1.2.3");
  await start();
  expect(shell.application.ended).toBe(true);
});
