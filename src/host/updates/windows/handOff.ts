/*
 * Prepares one installation attempt on Windows and passes it to a PowerShell helper that outlives
 * the application. A launcher starts the helper, the helper reports with a record, and this
 * process answers with a decision file; a token ties both files to the attempt. Whoever creates
 * the decision file first settles the outcome. One deadline bounds the launcher, the helper and
 * the wait here. A failure before the commit cancels the attempt, removes the pending status and
 * reaches the caller.
 */
import type { ChildProcess, SpawnOptions } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir, open, readFile, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { UpdateInstallerError } from "../../../shared/updates/errors.ts";
import { createFileAtomically } from "../../files/atomicWrite.ts";
import { JsonLinesFile } from "../../files/jsonLines.ts";
import { resolveWindowsPowerShellExecutable, startPowerShell } from "../../processes/powerShell.ts";
import { hasEnded } from "../../processes/stopTree.ts";
import { isHandoffRecord } from "./handoffRecord.ts";
import { windowsInstallHelperScript } from "./helperScript.ts";
import {
  launcherCommand,
  readWindowsHelperLaunch,
  type HelperCall,
  type WindowsHelperLaunch,
} from "./launcherScript.ts";
import { WINDOWS_INSTALL_STATUS_FILE, writePendingInstall } from "./status.ts";

/** Two starts of PowerShell have taken more than 10 seconds. */
const WINDOWS_INSTALL_HANDOFF_TIMEOUT_MS = 60_000;
/**
 * With the default limit of 60,000 ms this makes at most about 2,400 rounds.
 */
const POLL_MS = 25;
/**
 * Only the start of the launcher's log is read, which bounds the memory however long the log is.
 */
const LAUNCHER_LOG_BYTES = 8192;

/** Windows PowerShell 5.1 would read the script in the system's own code page. */
const BYTE_ORDER_MARK = "\ufeff";

export interface WindowsInstallation {
  /** The application's executable. */
  readonly applicationPath: string;
  /**
   * Names the attempt's folder, so a second attempt with the same id fails when that folder is
   * created.
   */
  readonly attemptId: string;
  readonly cacheRoot: string;
  readonly currentVersion: string;
  readonly targetVersion: string;
  readonly installer: string;
  readonly processId: number;
  /** Whether the command-line tools that the user's other programs share are verified too. */
  readonly verifySharedCli: boolean;
  /**
   * Stands in for startPowerShell; it gets the text of the launcher's script, not a path.
   */
  readonly start?: (script: string, options: SpawnOptions) => ChildProcess;
  /**
   * Values below 100 are raised to 100 when the deadline is set.
   */
  readonly timeoutMs?: number;
}

type HandoffError = UpdateInstallerError<WindowsHelperLaunch>;

const handoffError = (
  cause: string,
  details?: ConstructorParameters<typeof UpdateInstallerError<WindowsHelperLaunch>>[1],
): HandoffError => new UpdateInstallerError<WindowsHelperLaunch>(cause, details);

/** Writes the steps of one attempt for support, and never holds them up. */
function attemptLog(
  folder: string,
  { attemptId, currentVersion, processId, targetVersion, timeoutMs }: WindowsInstallation,
) {
  const file = new JsonLinesFile(path.join(folder, "handoff.jsonl"));
  const start = performance.now();
  // Filled in as the attempt goes on. Each record reads it afresh, so later lines carry facts that
  // the first ones could not have.
  const facts: { launcher?: ChildProcess; handoffDeadline?: number; helperLaunch?: WindowsHelperLaunch } = {};
  let last: Promise<unknown> = Promise.resolve();
  function record(event: string, detail?: string): void {
    const { handoffDeadline, helperLaunch, launcher } = facts;
    // A failed append is swallowed, so that a log that cannot be written neither stops the update
    // nor makes the wait for it reject.
    last = file
      .append({
        timestamp: new Date().toISOString(),
        event,
        elapsedMs: Math.round(performance.now() - start),
        attemptId,
        parentPid: processId,
        currentVersion,
        targetVersion,
        handoffTimeoutMs: timeoutMs,
        handoffDeadline,
        exitCode: launcher?.exitCode ?? null,
        signalCode: launcher?.signalCode ?? null,
        detail,
        launcherPid: launcher?.pid,
        helperLaunch,
      })
      .catch(() => undefined);
  }
  // A function, because the latest append changes with each record.
  return { facts, record, written: () => last };
}

async function waitForLauncher(launcher: ChildProcess, deadline: number): Promise<void> {
  const started = new Promise<void>((resolve, reject) => {
    launcher.once("spawn", resolve);
    // Stays attached after the start, since Node throws an error event that has no listener.
    // Rejecting a promise that is already settled does nothing.
    launcher.on("error", (systemError) => reject(handoffError("launcher-start-failed", { systemError })));
  });
  const timeout = new AbortController();
  const expired = delay(Math.max(0, deadline - Date.now()), undefined, { signal: timeout.signal }).then(
    () => {
      throw handoffError("launcher-spawn-timeout");
    },
  );
  expired.catch(() => undefined);
  try {
    await Promise.race([started, expired]);
  } finally {
    // Clears the timer, which would otherwise run on to the deadline after a quick start.
    timeout.abort();
  }
}

/** Until the helper has proved that it runs; only then may the application end. */
async function waitForWindowsInstallerHandoff(
  launcher: ChildProcess,
  { deadline, handoffFile, token }: HelperCall,
): Promise<void> {
  await waitForLauncher(launcher, deadline);
  while (Date.now() < deadline) {
    // It may be missing, or half written.
    if (isHandoffRecord(await readFile(handoffFile, "utf8").catch(() => ""), token)) return;
    // Exit code 0 is no failure, because the launcher ends that way once it has seen the record;
    // the loop then reads on. After a signal the exit code is null, which differs from 0 and
    // counts as a failure.
    if (hasEnded(launcher) && launcher.exitCode !== 0) {
      throw handoffError("launcher-exited-before-ready", {
        exitCode: launcher.exitCode,
        launcherPid: launcher.pid,
      });
    }
    await delay(POLL_MS);
  }
  throw handoffError("handoff-timeout");
}

/**
 * Commit and cancel compete for the same path, so a later one cannot overturn the first. The
 * callers take a false result to mean that this decision did not get in.
 */
const publishWindowsInstallDecision = ({ handoffFile, token }: HelperCall, decision: "commit" | "cancel") =>
  createFileAtomically(`${handoffFile}.decision`, JSON.stringify({ token, decision }));

/** The commit is the point of no return, whatever fails behind it. */
async function isCommitted({ handoffFile, token }: HelperCall): Promise<boolean> {
  // A missing file is read as empty text, which holds no commit.
  const decision = parseJson(await readFile(`${handoffFile}.decision`, "utf8").catch(() => ""));
  return valueAt(decision, "token") === token && valueAt(decision, "decision") === "commit";
}

async function readLauncherOutput(file: string): Promise<string> {
  await using handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(LAUNCHER_LOG_BYTES), 0, LAUNCHER_LOG_BYTES, 0);
  // Decodes only what was read; the rest of the buffer would show up as zero characters.
  return buffer.toString("utf8", 0, bytesRead);
}

/** Adds to a launcher's failure what it has said of the helper. */
async function explain(failure: unknown, launcherLog: string): Promise<unknown> {
  // Only an early exit is explained by the launcher's log; other failures pass through as they
  // are.
  if (!(failure instanceof UpdateInstallerError) || failure.cause !== "launcher-exited-before-ready") {
    return failure;
  }
  const output = await readLauncherOutput(launcherLog).catch(() => "");
  // Keeps the cause and its details. The addition stays undefined when the log says nothing of the
  // helper.
  return handoffError(failure.cause, {
    ...failure.diagnostic,
    helperLaunch: readWindowsHelperLaunch(output),
  });
}

/**
 * Starts the helper that installs once the application has ended. When this resolves the helper owns the
 * update, and the application must end; when it fails nothing will be installed.
 */
export async function scheduleWindowsInstall(installation: WindowsInstallation): Promise<void> {
  const { applicationPath, attemptId, cacheRoot, currentVersion, installer, targetVersion } = installation;
  const { start = startPowerShell, timeoutMs = WINDOWS_INSTALL_HANDOFF_TIMEOUT_MS } = installation;
  // A missing path ends in the same error as a folder. The check precedes all writing, so this
  // failure leaves nothing behind.
  const application = await stat(applicationPath).catch(() => undefined);
  if (!application?.isFile()) throw new Error("UPDATE_APPLICATION_PATH_INVALID");

  const folder = path.join(cacheRoot, `windows-install-${attemptId}`);
  // Not recursive, so an existing folder is an error and two attempts cannot mix their files.
  await mkdir(folder, { mode: 0o700 });
  const statusFile = path.join(cacheRoot, WINDOWS_INSTALL_STATUS_FILE);
  const launcherLog = path.join(folder, "launcher.log");
  const log = attemptLog(folder, { ...installation, timeoutMs });
  // Declared outside the try because the catch needs its paths and token to cancel, even when the
  // deadline was never set.
  let call: HelperCall = {
    script: path.join(folder, "install-windows-update.ps1"),
    processId: installation.processId,
    installer,
    executable: applicationPath,
    statusFile,
    expectedVersion: targetVersion,
    previousVersion: currentVersion,
    handoffFile: path.join(folder, "install-windows-update-handoff.json"),
    token: randomUUID(),
    verifySharedCli: installation.verifySharedCli,
    deadline: 0,
    attemptId,
  };

  try {
    log.record("preparation-started");
    await writeFile(call.script, BYTE_ORDER_MARK + windowsInstallHelperScript, { mode: 0o600 });
    log.record("helper-script-written");
    // Must precede the launcher, since the helper later replaces this status with its result.
    await writePendingInstall(statusFile, targetVersion, currentVersion);
    log.record("pending-status-written");
    // Closed on leaving the try block, before the catch reads the log by its path.
    await using output = await open(launcherLog, "a+", 0o600);
    log.record("launcher-log-opened");

    // One moment for all three processes: a slow start must not lengthen the wait.
    call = { ...call, deadline: Date.now() + Math.max(100, timeoutMs) };
    log.facts.handoffDeadline = call.deadline;
    // Built only now, because the deadline becomes part of the script's text.
    const script = launcherCommand(call, {
      powerShell: resolveWindowsPowerShellExecutable(process.env),
      cacheRoot,
      attemptFolder: folder,
      decisionFile: `${call.handoffFile}.decision`,
    });
    log.record("launcher-spawn-requested");
    const launcher = start(script, { cwd: cacheRoot, stdio: ["ignore", output.fd, output.fd] });
    log.facts.launcher = launcher;
    launcher.once("spawn", () => log.record("launcher-started"));
    launcher.once("exit", () => log.record("launcher-exited"));
    log.record("launcher-spawn-returned");
    await waitForWindowsInstallerHandoff(launcher, call);
    log.record("helper-ready");
    // Lets the application end while the launcher still runs.
    launcher.unref();
    // The record may have been read at the very end of the deadline, past which the helper
    // publishes a cancellation of its own.
    if (Date.now() >= call.deadline) throw handoffError("handoff-timeout");
    if (!(await publishWindowsInstallDecision(call, "commit"))) throw handoffError("decision-not-published");
  } catch (failure) {
    // A decision that already exists keeps this one out. If it is our own commit, the failure came
    // after it, for example from closing the log; the helper will install, so this resolves and
    // the pending status stays.
    const isCancelled = await publishWindowsInstallDecision(call, "cancel").catch(() => false);
    if (!isCancelled && (await isCommitted(call))) return log.record("committed");
    const explained = await explain(failure, launcherLog);
    const isHandoffFailure = explained instanceof UpdateInstallerError;
    if (isHandoffFailure) log.facts.helperLaunch = (explained as HandoffError).diagnostic.helperLaunch;
    log.record("cancelled", isHandoffFailure ? explained.cause : "launcher-or-decision-failed");
    await log.written();
    // Left in place, it would tell the next start that an installer is at work.
    await rm(statusFile, { force: true });
    throw explained;
  }
  log.record("committed");
}
