import {
  parseTodayHomeDiagnostic,
  type TodayHomeDiagnostic,
} from "@corvane/client-sdk/todayHome/diagnostics.ts";
import type { RequestSender, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import { isFileSelectionDiagnostic } from "../../shared/files/fileSelection.ts";
import { persistDesktopDiagnostic, recordDesktopFileSelection } from "./log.ts";

/**
 * What pages may add to the diagnostics log. The shell lets only the top frame of our own pages send
 * it; what is not exactly of a known form is dropped without a word.
 */

type PageMessageListener = (payload: unknown, sender: RequestSender) => void;

const WINDOW_MS = 60_000;
const MAXIMUM_MESSAGES = 60;
const MAXIMUM_HOME_LENGTH = 16 * 1024;

/** Lets a page through so many times a minute. */
function createPageLimit(): (window: ShellWindow) => boolean {
  const counts = new WeakMap<ShellWindow, { readonly since: number; messages: number }>();
  return (window) => {
    const now = performance.now();
    let count = counts.get(window);
    if (!count || now - count.since >= WINDOW_MS) counts.set(window, (count = { since: now, messages: 0 }));
    count.messages += 1;
    return count.messages <= MAXIMUM_MESSAGES;
  };
}

export function createFileSelectionDiagnosticHandler(
  report: (event: unknown) => void = recordDesktopFileSelection,
): PageMessageListener {
  const allows = createPageLimit();
  return (payload, { window }) => {
    if (!isFileSelectionDiagnostic(payload)) return;
    if (payload.source === "companion-memory" || payload.phase !== "dialog" || !allows(window)) return;
    try {
      report(payload);
    } catch {
      // Choosing files goes on.
    }
  };
}

export function createHomeDiagnosticHandler(
  report: (event: TodayHomeDiagnostic) => unknown = persistDesktopDiagnostic,
): PageMessageListener {
  return (payload) => {
    // Parsing blocks the host, so the length comes first.
    if (typeof payload !== "string" || payload.length > MAXIMUM_HOME_LENGTH) return;
    try {
      const event = parseTodayHomeDiagnostic(JSON.parse(payload));
      if (event) report(event);
    } catch {
      // The page goes on.
    }
  };
}
