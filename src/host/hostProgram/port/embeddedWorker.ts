/*
 * Runs the host program as a child process and judges its condition from the health file that it
 * writes. A start spawns the child, stores it as the current process and polls the health file
 * until it says READY; an exit or an abandoned start breaks off that wait through one abort
 * signal. Termination asks first, then forces. The current process and its start data are shared
 * by all of these across awaits, so code that resumes after an await compares the child it began
 * with to the current one before it changes anything.
 */
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { WORKER_COMMAND, WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import {
  MAX_WORKER_HEALTH_BYTES,
  WORKER_HEALTH_FILE,
  WORKER_LOG_FILE,
  workerHealth,
  type WorkerHealth,
} from "@corvane/client-sdk/hostProgram/healthFile.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { START_ABANDONED, type ReadyCli } from "../../../main/hostProgram/hostPort.ts";
import {
  requesterRuntimeIdentity,
  type DesktopHostSnapshot,
  type HostBinding,
  type RequesterRuntimeIdentity,
} from "../../../main/hostProgram/snapshot.ts";
import { waitFor } from "../../../shared/async/waitFor.ts";
import type { Environment } from "../../processes/searchPath.ts";
import { readPrivateJsonFile } from "../files.ts";
import type { ForegroundProcess } from "./foregroundProcess.ts";
import { HEALTH_FAILURE_CODES, waitForReadiness } from "./readiness.ts";
import { CLI_UNAVAILABLE, type HostProgramRunner } from "./runner.ts";

const HEALTH_POLL_MS = 100;
const TERMINATE_WAIT_MS = 2000;
const KILL_WAIT_MS = 1000;

/** The host program as a foreground child of the application: at most one for each host context. */
export class EmbeddedWorker {
  readonly logFile: string;
  readonly #runner: HostProgramRunner;
  readonly #healthFile: string;
  #process: ForegroundProcess | undefined;
  /** Absent for a process that outlived its termination. */
  #started: { readonly cli: ReadyCli; readonly registration: RequesterRuntimeIdentity } | undefined;

  /** Until the worker that is being started reports itself ready. */
  #starting: AbortController | undefined;

  constructor(runner: HostProgramRunner) {
    this.#runner = runner;
    this.logFile = path.join(runner.settings.configRoot, WORKER_LOG_FILE);
    this.#healthFile = path.join(runner.settings.configRoot, WORKER_HEALTH_FILE);
  }

  get pid(): number | undefined {
    return this.#process?.pid;
  }

  /** The program that the current worker was started from. */
  get cli(): ReadyCli | undefined {
    return this.#started?.cli;
  }

  async inspect(binding: HostBinding | undefined, version: string): Promise<DesktopHostSnapshot> {
    const common = { cliState: "ready", binding, desiredVersion: version } as const;
    // Read once, ahead of the await: an exit during the health read clears the fields, and the
    // snapshot would otherwise mix two conditions.
    const { pid } = this;
    const requesterRuntime = this.#started?.registration;
    if (pid === undefined || !requesterRuntime) return present({ state: "stopped", ...common });
    const health = await this.#readHealth(pid);
    // No health yet means starting. READY has no failure code and so means running; the other
    // states have one and mean failed.
    const message = health && HEALTH_FAILURE_CODES[health.state];
    return present({
      state: message ? "failed" : health ? "running" : "starting",
      ...common,
      runtimeId: requesterRuntime.logicalRuntimeId,
      pid,
      message,
      version,
      requesterRuntime,
      executionClaimRetrying: health && (health.consecutiveClaimFailures ?? 0) > 0,
    });
  }

  async runningExecutions(): Promise<number> {
    const { pid } = this;
    // Without a worker the expression is false, without health it is undefined; `|| 0` turns both
    // into zero.
    return (pid !== undefined && (await this.#readHealth(pid))?.runningExecutions) || 0;
  }

  /** Resolves once the worker reports itself ready. A failed start leaves no worker. */
  async start(variables: Environment, registration: RequesterRuntimeIdentity): Promise<void> {
    const { child, cli } = await this.#spawn(variables);
    // Stored before the wait for readiness, so that `terminate` and `inspect` can find a worker
    // that is still starting.
    this.#process = child;
    this.#started = { cli, registration: requesterRuntimeIdentity(registration) };
    const exit = new AbortController();
    // The abort comes first, so that a pending start ends whether or not the child is still
    // current. Just the exit of the current child is recorded: code 0 as stopped, any other as
    // exited, including the null that a signal leaves.
    void child.exited.then(({ code, signal }) => {
      exit.abort(new Error("DESKTOP_TASK_RUNTIME_EXITED"));
      if (!this.#forget(child)) return;
      void this.#runner.recordDiagnostic(
        "cli-command",
        code === 0 ? "DESKTOP_TASK_RUNTIME_STOPPED" : "DESKTOP_TASK_RUNTIME_EXITED",
        `pid=${child.pid} exitCode=${code} signal=${signal ?? "none"}`,
      );
    });
    this.#starting = exit;
    try {
      // Uses the pid of this child, not the getter, which may already be undefined or belong to a
      // newer worker.
      const readState = async () => (await this.#readHealth(child.pid))?.state;
      await waitForReadiness(readState, HEALTH_POLL_MS, exit.signal);
      // The wait returns as soon as it reads READY, without another look at the signal. A worker
      // that exited during that last read is caught here.
      exit.signal.throwIfAborted();
    } catch (failure) {
      // After an exit the handler above has already forgotten the child, and there is nothing left
      // to end.
      if (this.#process === child) await this.terminate();
      throw failure;
    } finally {
      // A later start may have put its own controller here by now, which must stay abortable.
      if (this.#starting === exit) this.#starting = undefined;
    }
  }

  abandonStart(): void {
    // The abort makes the wait in `start` throw, and its catch block then terminates the worker.
    // `start` rejects with this error.
    this.#starting?.abort(new Error(START_ABANDONED));
  }

  /** Never fails. Gives whether the process has exited. */
  async terminate(): Promise<boolean> {
    const child = this.#process;
    if (!child) return true;
    child.terminate("SIGTERM");
    // The worker gets 2000 ms to end by itself and, once forced, another 1000 ms. On Windows the
    // force comes from taskkill, which also ends the worker's own children.
    let hasExited = await waitFor(child.exited, TERMINATE_WAIT_MS);
    if (!hasExited) {
      if (this.#runner.settings.platform === "win32") await this.#runner.forceStopWindowsDaemon(child.pid);
      else child.terminate("SIGKILL");
      hasExited = await waitFor(child.exited, KILL_WAIT_MS);
    }
    // Forgotten even if it survived, since a process that stays current makes the next start fail
    // as already running.
    this.#forget(child);
    await rm(this.#healthFile, { force: true }).catch(() => undefined);
    return hasExited;
  }

  /** A process that survives is kept, so that a later call can try again. */
  async terminateForDisconnect(): Promise<void> {
    const child = this.#process;
    if (!child || (await this.terminate())) return;
    // `terminate` has just forgotten the child. It is put back unless a newer worker took its
    // place; its start data stays cleared, so `inspect` reports stopped while a new start is
    // refused.
    this.#process ??= child;
    void child.exited.then(() => this.#forget(child));
    throw new Error("DESKTOP_HOST_DAEMON_STILL_RUNNING");
  }

  async #spawn(variables: Environment): Promise<{ child: ForegroundProcess; cli: ReadyCli }> {
    const { cli, configRoot, requesterRuntimeBridge, spawnForeground } = this.#runner.settings;
    if (!spawnForeground) throw new Error("DESKTOP_TASK_RUNTIME_UNAVAILABLE");
    if (this.#process) throw new Error("DESKTOP_TASK_RUNTIME_ALREADY_RUNNING");
    const detection = await cli.detect();
    if (detection.kind !== "ready") throw new Error(CLI_UNAVAILABLE);
    const env = this.#runner.childEnvironment({
      ...variables,
      [WORKER_VARIABLES.bridgeToken]: requesterRuntimeBridge?.token,
      [WORKER_VARIABLES.ownerPid]: String(process.pid),
      [WORKER_VARIABLES.embedded]: "1",
    });
    try {
      await mkdir(configRoot, { recursive: true, mode: 0o700 });
      // The system can reuse a pid, so a file left by an earlier worker could pass for the health
      // of the new one.
      await rm(this.#healthFile, { force: true });
      const child = await spawnForeground(detection.executable, [WORKER_COMMAND], { env, windowsHide: true });
      return { child, cli: detection };
    } catch (cause) {
      await this.#runner.recordDiagnostic("cli-command", "DESKTOP_TASK_RUNTIME_START_FAILED");
      throw new Error("DESKTOP_TASK_RUNTIME_START_FAILED", { cause });
    }
  }

  /** The late exit of an old worker never clears a newer one. */
  #forget(child: ForegroundProcess): boolean {
    if (this.#process !== child) return false;
    this.#process = undefined;
    this.#started = undefined;
    return true;
  }

  async #readHealth(pid: number): Promise<WorkerHealth | undefined> {
    const limits = { platform: this.#runner.settings.platform, maxBytes: MAX_WORKER_HEALTH_BYTES };
    const health = await readPrivateJsonFile(this.#healthFile, workerHealth, limits);
    // Health written under another pid counts as no report at all.
    return health?.pid === pid ? health : undefined;
  }
}
