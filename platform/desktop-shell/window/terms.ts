import { format } from "node:util";
import type { DevToolsRecord } from "../browser/devtools.ts";

/** Maps the browser's terms to those of the shell's interface. */

/** Log levels by console method; all others are info. */
const levels: Readonly<Record<string, number>> = { verbose: 0, debug: 0, warning: 2, error: 3, assert: 3 };

export const consoleLevel = (type: string) => levels[type] ?? 1;

/** What the console shows for a call's arguments. */
export function consoleText(values: readonly DevToolsRecord[]): string {
  return format(
    ...values.map(({ type, value, description }) =>
      type === "string" ? value : (description ?? String(value)),
    ),
  );
}

/** How a process can end, where the browser has another word for it. */
const endReasons: Readonly<Record<string, string>> = {
  normal: "clean-exit",
  abnormal: "abnormal-exit",
  "failed to launch": "launch-failed",
  "integrity failure": "integrity-failure",
};

export const endReason = (status: string) => endReasons[status] ?? status;
