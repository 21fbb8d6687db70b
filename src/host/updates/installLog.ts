import { appendFile, mkdir } from "node:fs/promises";
import path from "node:path";
import { createSerialQueue } from "../../shared/serialQueue.ts";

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
  readonly #file: string;
  readonly #queue = createSerialQueue();

  constructor(file: string) {
    this.#file = file;
  }

  appendLifecycle(attemptId: string, step: UpdateLifecycleStep, currentVersion: string): Promise<void> {
    return this.#appendLine({
      schemaVersion: 1,
      timestamp: new Date().toISOString(),
      stage: "desktop-lifecycle",
      step,
      attemptId,
      currentVersion,
      pid: process.pid,
    });
  }

  #appendLine(record: Readonly<Record<string, unknown>>): Promise<void> {
    const line = `${JSON.stringify(record)}\n`;
    return this.#queue(async () => {
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await appendFile(this.#file, line, { mode: 0o600 });
    });
  }
}
