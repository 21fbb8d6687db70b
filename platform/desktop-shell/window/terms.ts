import { format } from "node:util";
import type { DevToolsRecord } from "../browser/devtools.ts";

/** The browser's own words, in those of the shell's interface. */

/** Console calls by the level that they stand for; all others are information. */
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

/** Why a document did not come, by the numbers that browsers have for it. */
const loadErrors: Readonly<Record<string, readonly [code: number, description: string]>> = {
  Aborted: [-3, "ERR_ABORTED"],
  TimedOut: [-7, "ERR_TIMED_OUT"],
  AccessDenied: [-10, "ERR_ACCESS_DENIED"],
  BlockedByClient: [-20, "ERR_BLOCKED_BY_CLIENT"],
  BlockedByResponse: [-27, "ERR_BLOCKED_BY_RESPONSE"],
  ConnectionClosed: [-100, "ERR_CONNECTION_CLOSED"],
  ConnectionReset: [-101, "ERR_CONNECTION_RESET"],
  ConnectionRefused: [-102, "ERR_CONNECTION_REFUSED"],
  ConnectionAborted: [-103, "ERR_CONNECTION_ABORTED"],
  ConnectionFailed: [-104, "ERR_CONNECTION_FAILED"],
  NameNotResolved: [-105, "ERR_NAME_NOT_RESOLVED"],
  InternetDisconnected: [-106, "ERR_INTERNET_DISCONNECTED"],
  AddressUnreachable: [-109, "ERR_ADDRESS_UNREACHABLE"],
};

export function loadError(reason: string): { readonly code: number; readonly description: string } {
  const [code, description] = loadErrors[reason] ?? [-2, "ERR_FAILED"];
  return { code, description };
}

/** How a process can end, where the browser has another word for it. */
const endReasons: Readonly<Record<string, string>> = {
  normal: "clean-exit",
  abnormal: "abnormal-exit",
  "failed to launch": "launch-failed",
  "integrity failure": "integrity-failure",
};

export const endReason = (status: string) => endReasons[status] ?? status;
