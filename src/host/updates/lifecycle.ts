/*
 * Logs the steps of this process under the id of an update attempt. The id comes from the command
 * line if an installer started the process, or from the caller if this process begins an
 * installation itself.
 */
import path from "node:path";
import type { ShellApplication } from "../../../platform/desktop-shell/index.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { serviceToken } from "../lifecycle/host.ts";
import {
  DesktopUpdateInstallLog,
  readDesktopUpdateAttemptId,
  type UpdateLifecycleStep,
} from "./installLog.ts";

/** Ties the life of this process to the installation that started it or that it starts. */
export class UpdateLifecycle {
  readonly log: DesktopUpdateInstallLog;
  readonly #launchAttemptId: string | undefined;
  readonly #version: string;

  constructor({ commandLine, paths, version }: ShellApplication) {
    this.log = new DesktopUpdateInstallLog(path.join(paths.userData, "updates", "install-preparation.jsonl"));
    this.#launchAttemptId = readDesktopUpdateAttemptId(commandLine);
    this.#version = version;
  }

  /** Writes nothing without an installation, and never fails. */
  async record(step: UpdateLifecycleStep, attemptId = this.#launchAttemptId): Promise<void> {
    // An attemptId passed as undefined also falls back to the launch id through the default, so
    // this returns only when neither is known.
    if (attemptId === undefined) return;
    try {
      await this.log.appendLifecycle(attemptId, step, this.#version);
    } catch (failure) {
      // Swallowed here so that callers can leave the promise unawaited.
      recordDesktopError("DESKTOP_UPDATE_PREPARATION_LOG_FAILED", failure);
    }
  }
}

export const updateLifecycle = serviceToken<UpdateLifecycle>("UPDATE_INSTALL_LOG_UNAVAILABLE");
