/*
 * Runs the host program either as a daemon or as a worker process that belongs to the port, and
 * reports on it in one snapshot format. The options decide at construction whether there is a
 * daemon at all, but a live worker takes precedence over it, so most calls first ask
 * `#daemonInCharge` where to go. Runner and binding file are shared by both ways. To start a
 * requester runtime, the port points the registration at the bridge, prepares the environment and
 * lets the credential hand-off launch the process.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import type {
  DesktopHostPort,
  HostRegistration,
  RequesterRuntimeRegistration,
} from "../../../main/hostProgram/hostPort.ts";
import type { DesktopHostSnapshot, HostBinding } from "../../../main/hostProgram/snapshot.ts";
import { withRequesterRuntimeCredentialHandoff } from "../../runtimeIdentity/handoff.ts";
import { DaemonMode } from "../daemon/daemonMode.ts";
import { cleanupLegacyDesktopDaemonOnce } from "../daemon/legacyCleanup.ts";
import { loadRuntimeId } from "../daemon/profile.ts";
import { isRegularFile } from "../files.ts";
import { BindingFile } from "./bindingFile.ts";
import { EmbeddedWorker } from "./embeddedWorker.ts";
import { readRedactedLog } from "./logs.ts";
import { resolveHostPortSettings, type HostPortOptions } from "./options.ts";
import { CLI_UNAVAILABLE, HostProgramRunner, STOP_TIMEOUT_MS } from "./runner.ts";

/** The worker reaches the control plane only through the desktop's bridge. */
function withRequesterRuntimeBridge(
  registration: RequesterRuntimeRegistration,
  serverUrl: string | undefined,
): RequesterRuntimeRegistration {
  // Without a bridge the registration keeps its own address.
  if (serverUrl === undefined) return registration;
  // Each additional registration has an address of its own; one left unchanged would lead past the
  // bridge.
  const additionalRegistrations = registration.additionalRegistrations?.map((each) => ({
    ...each,
    serverUrl,
  }));
  return present({ ...registration, serverUrl, additionalRegistrations });
}

/** The host program of one host context. The host manager serialises every call but those for the log and `abandonStart`. */
export class ShellDesktopHostPort implements DesktopHostPort {
  readonly #runner: HostProgramRunner;
  readonly #binding: BindingFile;
  readonly #worker: EmbeddedWorker;
  readonly #daemon: DaemonMode | undefined;
  /** Its outcome, a failure too, stands for the life of the port. */
  #legacyMigration: Promise<void> | undefined;

  constructor(options: HostPortOptions) {
    const settings = resolveHostPortSettings(options);
    this.#runner = new HostProgramRunner(settings);
    this.#binding = new BindingFile(settings.root);
    this.#worker = new EmbeddedWorker(this.#runner);
    // Undefined for the whole life of an embedded-only port: `register` and `start` then throw,
    // and the other calls fall through to the worker.
    this.#daemon = settings.embeddedOnly ? undefined : new DaemonMode(this.#runner, this.#binding);
  }

  runningExecutions(): Promise<number> {
    return this.#worker.runningExecutions();
  }

  async inspect(): Promise<DesktopHostSnapshot> {
    const { cli, configRoot } = this.#runner.settings;
    // The promise is kept, not its result, so later inspections wait for the same run and do not
    // repeat it. It stands outside the `try`: if the clean-up fails, every inspection rejects.
    await (this.#legacyMigration ??=
      this.#daemon?.removeOldProfiles() ?? cleanupLegacyDesktopDaemonOnce(this.#runner));
    // Also outside the `try`, so a damaged binding file rejects the call and yields no `failed`
    // snapshot.
    const binding = await this.#binding.load();
    let cliState: DesktopHostSnapshot["cliState"];
    try {
      // A health check every two seconds must not start a process each time.
      const detection = this.#worker.cli ?? (await cli.detect());
      // Set in advance for the `catch` below: once the program is found ready, whatever throws
      // later is a failed command. If `detect` itself throws, `cliState` stays undefined.
      cliState = detection.kind === "ready" ? "command-failed" : detection.kind;
      if (detection.kind !== "ready") {
        await this.#runner.recordDetectionFailure(detection.kind);
        // Thrown only to reach the `catch` below, which makes it the message of a `failed`
        // snapshot.
        throw new Error(CLI_UNAVAILABLE);
      }
      const daemon = this.#daemonInCharge();
      // The `await` is needed: a bare `return` of the promise would let its rejection skip the
      // `catch`.
      if (!daemon) return await this.#worker.inspect(binding, detection.version);
      return await daemon.inspect(detection, binding, await loadRuntimeId(configRoot));
    } catch (failure) {
      // Something thrown that is no `Error`, or an `Error` without a message, gets the general
      // code.
      const message = (failure instanceof Error && failure.message) || "DESKTOP_HOST_INSPECTION_FAILED";
      return present({
        state: "failed",
        cliState,
        binding,
        runtimeId: await loadRuntimeId(configRoot),
        message,
      });
    }
  }

  async deviceConfigured(): Promise<boolean> {
    // Without a daemon nothing is looked up and the answer is `true`.
    return this.#daemon?.deviceConfigured() ?? true;
  }

  async register(registration: HostRegistration): Promise<void> {
    await this.#requireDaemon().register(registration);
  }

  async start(): Promise<void> {
    await this.#requireDaemon().start();
  }

  bindRequesterRuntime(binding: HostBinding): Promise<void> {
    return this.#binding.save(binding);
  }

  /** The credential passes through the one-shot hand-off only; the port never stores it. */
  async startRequesterRuntime(lent: RequesterRuntimeRegistration): Promise<void> {
    const { platform, requesterRuntimeBridge, spawnForeground } = this.#runner.settings;
    const daemon = this.#daemon;
    const registration = withRequesterRuntimeBridge(lent, requesterRuntimeBridge?.serverUrl);
    // Takes the rewritten address: with a bridge, the proxy settings must suit the bridge and not
    // the control plane.
    await this.#runner.prepareProxyEnvironment(registration.serverUrl);
    const webSearch = await this.#runner.webSearchEnvironment(registration.workspaceId);
    // The daemon is launched within the hand-off, but its readiness is awaited only after the
    // hand-off has ended.
    if (daemon && !spawnForeground) {
      const launch = (handoff: object) => daemon.launch({ ...handoff, ...webSearch });
      await withRequesterRuntimeCredentialHandoff(registration, launch, { platform });
      return daemon.waitUntilReady();
    }
    // In the foreground mode the daemon is uninstalled before the worker starts; if that fails,
    // the start fails too and no worker is spawned.
    if (daemon) await this.#runner.daemon("uninstall", { timeoutMs: STOP_TIMEOUT_MS });
    // `verifyPeer` reads the pid when a peer connects, not when the hand-off is set up, as the
    // worker is spawned only inside the callback. Until then the pid is undefined and no peer
    // matches.
    await withRequesterRuntimeCredentialHandoff(
      registration,
      (handoff) => this.#worker.start({ ...handoff, ...webSearch }, registration),
      { platform, verifyPeer: (pid) => pid === this.#worker.pid },
    );
  }

  abandonStart(): void {
    this.#worker.abandonStart();
  }

  async stop(): Promise<void> {
    // `stop()` on a daemon returns a promise, so the right-hand side runs only when no daemon is
    // in charge.
    await (this.#daemonInCharge()?.stop() ?? this.#worker.terminate());
  }

  /** Deregisters nothing at the control plane: the registration belongs to the runtime identity. */
  async disconnect(): Promise<void> {
    const daemon = this.#daemonInCharge();
    if (daemon) return daemon.disconnect();
    // The worker goes first: if ending it fails, the binding is still there for the next attempt.
    await this.#worker.terminateForDisconnect();
    await this.#binding.remove();
  }

  logs(): Promise<string> {
    return this.#daemonInCharge()?.logs() ?? readRedactedLog(this.#worker.logFile);
  }

  async openLogFile(): Promise<void> {
    const file = this.#daemonInCharge() ? this.#runner.daemonLog : this.#worker.logFile;
    if (!(await isRegularFile(file))) throw new Error("DESKTOP_HOST_LOG_FILE_UNAVAILABLE");
    // `openPath` reports a failure through a truthy result, so that has to be turned into an error
    // here.
    if (await this.#runner.settings.openPath(file)) throw new Error("DESKTOP_HOST_LOG_FILE_OPEN_FAILED");
  }

  /** While there is a worker, the port behaves as an embedded one whatever its mode. */
  #daemonInCharge(): DaemonMode | undefined {
    // In embedded-only mode without a worker this is undefined as well, and the callers then
    // address the idle worker.
    return this.#worker.pid === undefined ? this.#daemon : undefined;
  }

  #requireDaemon(): DaemonMode {
    if (!this.#daemon) throw new Error("DESKTOP_EMBEDDED_RUNTIME_REQUIRED");
    return this.#daemon;
  }
}
