/*
 * Stops the services of the running desktop before its files are replaced, brings them back if the
 * installation fails, and ends the application if it goes ahead. The event that starts a
 * preparation has to arrive before beforeInstall runs, because it sets the attempt id and the
 * version that later records share. Each step is logged as started and then with its result,
 * without waiting for the write. An aborted signal ends preparation or recovery at the next check.
 */
import { randomUUID } from "node:crypto";
import { prepareDesktopHostForUpdate } from "../../main/updates/hostDrain.ts";
import type { UpdateInstallEvent } from "../../main/updates/updater.ts";
import { recordDesktopError, recordDesktopUpdateInstallFailure } from "../diagnostics/log.ts";
import { hostSupervisor } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { agentRuntimeLifecycle } from "../workbench/tokens.ts";
import type { RecordedInstallEvent, UpdateInstallStep } from "./installLog.ts";
import { updateLifecycle } from "./lifecycle.ts";

/** Time for the page to show that the application restarts. */
const QUIT_DELAY_MS = 250;

/** What an installation does to the running desktop, all of it under one attempt id. */
export function createInstallation(host: DesktopHost) {
  const { application } = host.shell;
  const lifecycle = host.use(updateLifecycle);
  const agents = host.use(agentRuntimeLifecycle);
  const supervisor = host.use(hostSupervisor);
  // Undefined until a preparation starts, and not cleared afterwards, so that recovery and
  // quitting are logged under the same id.
  let attemptId: string | undefined;
  let installVersion = application.version;

  function record(event: RecordedInstallEvent, step?: UpdateInstallStep): void {
    const attempt = attemptId === undefined ? undefined : { attemptId, currentVersion: application.version };
    // Not awaited: a log that can't be written is reported but doesn't hold up or fail the
    // installation.
    lifecycle.log
      .append(event, step, attempt)
      .catch((failure: unknown) => recordDesktopError("DESKTOP_UPDATE_PREPARATION_LOG_FAILED", failure));
    if (event.status === "failed") void recordDesktopUpdateInstallFailure(event, application.version, step);
  }

  const recordStep = (
    stage: RecordedInstallEvent["stage"],
    step: UpdateInstallStep,
    status: RecordedInstallEvent["status"],
    reason?: string,
  ) => record({ stage, status, version: installVersion, ...(reason !== undefined && { reason }) }, step);

  // Reaches only a supervisor that exists already. Recovery also uses this as its abort listener,
  // so calling it repeatedly has to be possible.
  function pause(): void {
    agents.pauseForUpdate();
    supervisor.current?.pauseForUpdate();
  }

  async function stopHost(signal: AbortSignal): Promise<void> {
    const reason = "UPDATE_HOST_DRAIN_FAILED";
    recordStep("preparation", "host-stop", "started");
    const shutdown = async () =>
      (await supervisor.ifLoaded((loaded) => {
        // Paused again, since the supervisor may have been loaded while the agents were being
        // suspended, after pause() had run. With no supervisor loaded there is nothing to stop,
        // and the result is "stopped".
        loaded.pauseForUpdate();
        return loaded.stopForUpdate();
      })) ?? { state: "stopped" as const };
    const allowInstallerProcessCleanupFallback = host.platform === "win32";
    try {
      const options = { allowInstallerProcessCleanupFallback, signal };
      const isStopped = await prepareDesktopHostForUpdate(shutdown, options);
      // The drain may end normally after an abort; without this check the step would be logged as
      // completed. The catch logs nothing for an aborted step.
      signal.throwIfAborted();
      if (isStopped) recordStep("preparation", "host-stop", "completed");
      else recordStep("preparation", "host-stop", "fallback", reason);
    } catch (failure) {
      if (!signal.aborted) recordStep("preparation", "host-stop", "failed", reason);
      throw failure;
    }
  }

  function onInstallEvent(event: UpdateInstallEvent): void {
    // Set before the event is recorded, so that the start of an attempt already carries its own
    // id.
    if (event.stage === "preparation" && event.status === "started") attemptId = randomUUID();
    installVersion = event.version;
    record(event);
  }

  /** The agents go first: they hold files of the version that is being replaced. */
  async function beforeInstall(signal: AbortSignal): Promise<void> {
    pause();
    recordStep("preparation", "agent-runtime-stop", "started");
    await agents.suspend(signal);
    signal.throwIfAborted();
    recordStep("preparation", "agent-runtime-stop", "completed");
    await stopHost(signal);
  }

  /** Brings back everything that the preparation has stopped. */
  async function recoverAfterInstallFailure(signal: AbortSignal): Promise<void> {
    // A step that ends after the deadline must not bring half of the services back.
    signal.addEventListener("abort", pause, { once: true });
    try {
      await agents.waitForIdle(signal);
      recordStep("recovery", "authentication", "started");
      // Read first because both the agents and the host are reconciled with this state below.
      const state = await host.use(desktopAuth).service.status();
      signal.throwIfAborted();
      recordStep("recovery", "authentication", "completed");

      recordStep("recovery", "runtime-recovery", "started");
      // Each service is resumed before it is reconciled, and the agents are through before the
      // supervisor begins.
      agents.resumeAfterUpdateFailure();
      await agents.reconcile(state, signal);
      signal.throwIfAborted();
      await supervisor.ifLoaded((loaded) => {
        loaded.resumeAfterUpdateFailure();
        return loaded.reconcile(state);
      });
      signal.throwIfAborted();
      recordStep("recovery", "runtime-recovery", "completed");
    } catch (failure) {
      // A recovery that fails halfway leaves everything paused rather than some services running.
      pause();
      throw failure;
    } finally {
      // Otherwise a later abort of the same signal would pause services that have recovered.
      signal.removeEventListener("abort", pause);
    }
  }

  function scheduleQuit(): void {
    // Needs no catch, since record handles its own failures.
    void lifecycle.record("quit-requested", attemptId);
    if (host.platform === "win32") {
      // Set before the exit is scheduled. This branch registers no listeners, so "quit-requested"
      // is the last step that it logs.
      host.windowsUpdateExitRequested = true;
      setTimeout(() => application.exit(0), QUIT_DELAY_MS);
      return;
    }
    application.once("before-quit", () => void lifecycle.record("before-quit", attemptId));
    application.once("will-quit", () => void lifecycle.record("will-quit", attemptId));
    setTimeout(() => application.quit(), QUIT_DELAY_MS);
  }

  const hooks = { onInstallEvent, beforeInstall, recoverAfterInstallFailure };
  // The id is handed out through a function because it changes with each preparation.
  return { installAttemptId: () => attemptId, scheduleQuit, hooks };
}
