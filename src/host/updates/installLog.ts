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
  return id !== undefined && /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id) ? id : undefined;
}

/** One line for each thing that an installation did, over all processes that took part in it. */
export class DesktopUpdateInstallLog {
  readonly #file: JsonLinesFile;

  constructor(file: string) {
    this.#file = new JsonLinesFile(file);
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
