/*
 * Drives the host program's background daemon by running `daemon` subcommands and reading their
 * status text. The runner executes the commands, and the binding file records which actor and
 * workspace the desktop registered. That file decides ownership: `register` writes it last, while
 * `stop` and `disconnect` do nothing without it. Since a command may fail although its work is
 * done, or succeed before the process has ended, stopping and disconnecting check the status and
 * the pid afterwards.
 */
import { mkdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import { failureCode, failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  CLI_DAEMON_NOT_RUNNING,
  CLI_DEVICE_NOT_CONFIGURED,
  DEVICE_ACCESS_TOKEN,
  JSON_OUTPUT,
  RUNNER_CREDENTIAL_INVALID,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { HostRegistration, ReadyCli } from "../../../main/hostProgram/hostPort.ts";
import type { DesktopHostSnapshot, HostBinding } from "../../../main/hostProgram/snapshot.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import { isMissing, readTextIfPresent } from "../../files/readText.ts";
import type { Environment } from "../../processes/searchPath.ts";
import type { BindingFile } from "../port/bindingFile.ts";
import { readRedactedLog, redactDesktopHostLogs } from "../port/logs.ts";
import { HEALTH_FAILURE_CODES, waitForReadiness } from "../port/readiness.ts";
import { STOP_TIMEOUT_MS, type HostProgramRunner } from "../port/runner.ts";
import { daemonFiles, loadConfiguredServerUrl, loadRequesterRuntimeMarker } from "./profile.ts";
import { daemonHealth, desktopHostUsesSystemService, parseDesktopHostStatus } from "./status.ts";

const START_TIMEOUT_MS = 65_000;
/** Each look starts a program. */
const STATUS_POLL_MS = 500;
/**
 * Five looks with one second of pauses in total; the first follows the stop command at once.
 */
const DAEMON_STOP_VERIFICATION_DELAYS_MS = [0, 50, 150, 300, 500];
const FORCED_STOP_WAIT_MS = 250;

const patiently = { timeoutMs: STOP_TIMEOUT_MS };
/**
 * Turns a result or a failure into `undefined`, for steps whose outcome must not hide an earlier
 * error.
 */
const ignore = () => undefined;

function daemonProcessAlive(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only tests whether the process exists.
    return process.kill(pid, 0);
  } catch (failure) {
    // `EPERM` means that the process exists but belongs to someone else, so it counts as alive.
    // Other failures, such as no such process, count as gone.
    return failureField(failure, "code") === "EPERM";
  }
}

/** The host program as a background daemon with a device profile, driven through `daemon` subcommands. */
export class DaemonMode {
  readonly #runner: HostProgramRunner;
  readonly #binding: BindingFile;

  constructor(runner: HostProgramRunner, binding: BindingFile) {
    this.#runner = runner;
    this.#binding = binding;
  }

  /** Drops profiles in older locations. Without the binding file, the manager then registers again. */
  async removeOldProfiles(): Promise<void> {
    const { root, configRoot: current } = this.#runner.settings;
    for (const configRoot of [root, path.join(root, "profile")]) {
      const { device, pid } = daemonFiles(configRoot);
      // The profile in use is never removed, and a folder without a device file holds no profile.
      if (configRoot === current || (await readTextIfPresent(device)) === undefined) continue;
      // A status that cannot be read becomes an empty text, which counts as not online, so no stop
      // is tried and the files are still removed.
      const status = await this.#runner.daemon("status", { configRoot }).catch(() => "");
      if (daemonHealth(status)) await this.#runner.daemon("stop", { ...patiently, configRoot }).catch(ignore);
      // `root` also holds other files of this host, so only the two profile files go there. The
      // nested `profile` folder is deleted whole.
      for (const leftover of configRoot === root ? [device, pid] : [configRoot]) {
        await rm(leftover, { recursive: true, force: true });
      }
      await this.#binding.remove();
    }
  }

  async inspect(detection: ReadyCli, binding?: HostBinding, runnerId?: string): Promise<DesktopHostSnapshot> {
    const { settings } = this.#runner;
    const common = { cliState: "ready", runtimeId: runnerId, desiredVersion: detection.version } as const;
    const status = await this.#runner.daemon("status", { detection });
    if (settings.platform === "win32" && desktopHostUsesSystemService(status)) {
      // The manager registers the machine again, as a daemon that the desktop manages.
      await this.#runner.daemon("uninstall", patiently);
      await this.#binding.remove();
      return present({ state: "stopped", ...common });
    }
    const parsed = parseDesktopHostStatus(status, binding);
    // The marker is looked up only for a known binding and must fit it and the pid just parsed. If
    // it does, its logical runtime id takes precedence over `runnerId` below.
    const requesterRuntime = binding && (await loadRequesterRuntimeMarker(settings, binding, parsed.pid));
    return present({
      ...parsed,
      ...common,
      runtimeId: requesterRuntime?.logicalRuntimeId ?? runnerId,
      requesterRuntime,
    });
  }

  async deviceConfigured(): Promise<boolean> {
    try {
      return (await stat(daemonFiles(this.#runner.settings.configRoot).device)).isFile();
    } catch (failure) {
      // Only a missing file means not configured. Another error, such as a denied permission, is
      // thrown rather than mistaken for that.
      if (isMissing(failure)) return false;
      throw failure;
    }
  }

  async register({ actorId, workspaceId, accessToken, serverUrl, appUrl }: HostRegistration): Promise<void> {
    const runner = this.#runner;
    await mkdir(runner.settings.root, { recursive: true, mode: 0o700 });
    await runner.prepareProxyEnvironment(serverUrl);
    const status = await runner.daemon("status").catch((failure: unknown) => {
      // Before the first registration there is no device, which is expected. The empty text then
      // reads as neither online nor a system service.
      if (failureCode(failure) !== CLI_DEVICE_NOT_CONFIGURED) throw failure;
      return "";
    });
    const isService = desktopHostUsesSystemService(status);
    // A running daemon is stopped before it is set up again, except a system service, which keeps
    // running and is set up with `--desktop-managed false`.
    if (daemonHealth(status) && !isService) await runner.daemon("stop");
    // The access token travels in the environment and not among the flags, since arguments show up
    // in process lists. It is spread last, so no web search variable can replace it.
    const variables = {
      ...(await runner.webSearchEnvironment(workspaceId)),
      [DEVICE_ACCESS_TOKEN]: accessToken,
    };
    // Flattens the pairs into an argument list: `{"--app-url": "x"}` becomes `["--app-url", "x"]`.
    const flags = Object.entries({
      "--server-url": serverUrl,
      "--app-url": appUrl,
      "--workspace-id": workspaceId,
      "--desktop-managed": String(!isService),
    }).flat();
    await runner.command(["--non-interactive", ...JSON_OUTPUT, "daemon", "setup", ...flags], {
      variables,
      timeoutMs: START_TIMEOUT_MS,
    });
    // A device without a binding would be ignored by `stop` and `disconnect`, so a failed save
    // undoes the setup. The error from saving is the one reported, even if the undoing fails too.
    await this.#binding.save({ actorId, workspaceId }).catch(async (failure: unknown) => {
      await runner.daemon("disconnect", patiently).catch(ignore);
      throw failure;
    });
  }

  async start(): Promise<void> {
    const runner = this.#runner;
    const serverUrl = await loadConfiguredServerUrl(runner.settings.configRoot);
    if (serverUrl) await runner.prepareProxyEnvironment(serverUrl);
    const binding = await this.#binding.load();
    const variables = binding && (await runner.webSearchEnvironment(binding.workspaceId));
    const isService = desktopHostUsesSystemService(await runner.daemon("status"));
    // A daemon run by the system is started through `install`; `start` is for the one that the
    // desktop runs itself.
    await runner.daemon(isService ? "install" : "start", { variables, timeoutMs: START_TIMEOUT_MS });
  }

  /**
   * Unlike `start`, it reads neither profile nor binding and does not ask for the status: the
   * caller supplies the variables.
   */
  async launch(variables: Environment): Promise<void> {
    await this.#runner.daemon("start", { variables, timeoutMs: START_TIMEOUT_MS });
  }

  /** Stops a daemon that does not become ready. */
  async waitUntilReady(): Promise<void> {
    try {
      await waitForReadiness(async () => {
        const health = daemonHealth(await this.#runner.daemon("status"));
        // A daemon that is not online has no health to return, so it is reported with the code for
        // `UNAVAILABLE`.
        if (!health) throw new Error(HEALTH_FAILURE_CODES.UNAVAILABLE);
        return health;
      }, STATUS_POLL_MS);
    } catch (failure) {
      await this.#runner.daemon("stop", patiently).catch(ignore);
      throw failure;
    }
  }

  /** A daemon without a binding is not the desktop's, and is left alone. */
  async stop(): Promise<void> {
    if (!(await this.#binding.load())) return;
    // The pid must be read before the stop, because a stopped daemon's status no longer names it.
    // If the status cannot be read, `stop` rejects before sending the command.
    const { pid } = await this.#status();
    // A failed command does not reject by itself. Its code is kept for the log line in
    // `#verifyStopped`, after a forced stop has been tried.
    const stopCode = await this.#runner.daemon("stop").then(ignore, async (failure: unknown) => {
      await this.#forceStop(pid);
      return failureCode(failure);
    });
    await this.#verifyStopped(pid, stopCode);
  }

  async disconnect(): Promise<void> {
    if (!(await this.#binding.load())) return;
    // Declared outside the `try` so that recovery can use the pid if only the disconnect command
    // failed. It stays undefined if the status failed.
    let pid: number | undefined;
    try {
      ({ pid } = await this.#status());
      await this.#runner.daemon("disconnect", patiently);
    } catch (failure) {
      if (!(await this.#recoverDisconnect(failureCode(failure), pid))) throw failure;
    }
    // Reached only after success or a confirmed recovery. Otherwise the binding remains, and
    // `disconnect` can be called again.
    await this.#binding.remove();
  }

  logs(): Promise<string> {
    // If the command fails, the log file is read directly. Both ways go through redaction.
    return this.#runner
      .command([...JSON_OUTPUT, "daemon", "logs", "--follow", "false", "--lines", "200"])
      .then(redactDesktopHostLogs, () => readRedactedLog(this.#runner.daemonLog));
  }

  async #status(): Promise<DesktopHostSnapshot> {
    return parseDesktopHostStatus(await this.#runner.daemon("status"));
  }

  /** Whether the daemon and its device are gone although the command failed. */
  async #recoverDisconnect(code: string | undefined, pid: number | undefined): Promise<boolean> {
    const isStopped = async () => (await this.#status()).state === "stopped";
    // Without a device there is nothing left to disconnect. With a rejected credential it is
    // enough that the daemon has stopped, and a code that is not listed here means no recovery.
    if (code === CLI_DEVICE_NOT_CONFIGURED) return true;
    if (code === RUNNER_CREDENTIAL_INVALID) return isStopped();
    if (code !== CLI_DAEMON_NOT_RUNNING) return false;
    // Checked twice: a system service may start the daemon again in between.
    if (!(await isStopped()) || (pid && daemonProcessAlive(pid)) || !(await isStopped())) return false;
    // The daemon is gone but its device remains, so the command is repeated. If this fails, its
    // error replaces the first one and the binding is kept.
    if (await this.deviceConfigured()) await this.#runner.daemon("disconnect", patiently);
    return true;
  }

  /** Gives whether it was tried: only Windows has a forced stop. */
  async #forceStop(pid: number | undefined): Promise<boolean> {
    if (!pid || this.#runner.settings.platform !== "win32") return false;
    await this.#runner.forceStopWindowsDaemon(pid);
    return true;
  }

  async #verifyStopped(pid: number | undefined, stopCode: string | undefined): Promise<void> {
    // Without a pid nothing can be proved this way, so the answer is no.
    const isGone = () => pid !== undefined && !daemonProcessAlive(pid);
    let code: string | undefined;
    for (const delay of DAEMON_STOP_VERIFICATION_DELAYS_MS) {
      if (delay > 0) await sleep(delay);
      try {
        const status = await this.#status();
        // A different pid, or none, also ends the wait: the daemon that was asked to stop is no
        // longer the one reported. If pid 7 was stopped and the status now shows 9, this returns.
        if (status.state === "stopped" || (pid !== undefined && status.pid !== pid)) return;
        code = "DESKTOP_HOST_DAEMON_STILL_RUNNING";
      } catch (failure) {
        code = failureCode(failure);
      }
      if (isGone()) return;
    }
    if (await this.#forceStop(pid)) await sleep(FORCED_STOP_WAIT_MS);
    if (isGone()) return;
    // Missing proof is only logged, so `stop` still resolves. The code from the last look is
    // preferred to the one from the stop command.
    console.error(
      "[desktop-host] daemon 停止后的状态暂未收敛，后续启动将重新接管:",
      code ?? stopCode ?? "UNKNOWN",
    );
  }
}
