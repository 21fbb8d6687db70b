import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import type { UpdateInstallEvent } from "../../main/updates/updater.ts";
import { updateErrorCode } from "../../shared/updates/errors.ts";
import { JsonLinesFile } from "../files/jsonLines.ts";

/** An update's installer starts the application with the id of its attempt behind this. */
export const DESKTOP_UPDATE_ATTEMPT_ARG = "--corvane-update-attempt=";

/** What happened to a process around an installation. */
export type UpdateLifecycleStep =
  | "launch-started"
  | "single-instance-rejected"
  | "launch-failed"
  | "main-window-visible"
  | "quit-requested"
  | "before-quit"
  | "will-quit";

export function readDesktopUpdateAttemptId(commandLine: readonly string[]): string | undefined {
  const argument = commandLine.find((text) => text.startsWith(DESKTOP_UPDATE_ATTEMPT_ARG));
  const id = argument?.slice(DESKTOP_UPDATE_ATTEMPT_ARG.length);
  return isUuidShaped(id) ? id : undefined;
}

/** What a preparation or a recovery consists of. */
export type UpdateInstallStep = "agent-runtime-stop" | "host-stop" | "authentication" | "runtime-recovery";

export interface RecordedInstallEvent extends Omit<UpdateInstallEvent, "status"> {
  readonly status: UpdateInstallEvent["status"] | "fallback";
}

interface UpdateAttempt {
  readonly attemptId: string;
  readonly currentVersion: string;
}

/** One line for each thing that an installation did, over all processes that took part in it. */
export class DesktopUpdateInstallLog {
  readonly #file: JsonLinesFile;

  constructor(file: string) {
    this.#file = new JsonLinesFile(file);
  }

  append(event: RecordedInstallEvent, step?: UpdateInstallStep, attempt?: UpdateAttempt): Promise<void> {
    const { durationMs, installerFailure, reason, stage, status, version } = event;
    return this.#file.append({
      schemaVersion: 1,
      timestamp: new Date().toISOString(),
      stage,
      status,
      version,
      step,
      durationMs,
      installerFailure,
      reason: reason === undefined ? undefined : updateErrorCode(new Error(reason), "UPDATE_INSTALL_FAILED"),
      ...(attempt && { ...attempt, pid: process.pid }),
    });
  }

  appendLifecycle(attemptId: string, step: UpdateLifecycleStep, currentVersion: string): Promise<void> {
    return this.#file.append({
      schemaVersion: 1,
      timestamp: new Date().toISOString(),
      stage: "desktop-lifecycle",
      step,
      attemptId,
      currentVersion,
      pid: process.pid,
    });
  }
}
