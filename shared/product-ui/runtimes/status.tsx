/*
 * Turns runtime states and timestamps into translated text for the screen. Two badges pick a label
 * and a tone, and a separate formatter words the age of a timestamp.
 */
import type { Translate } from "@corvane/localization";
import { Badge } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/**
 * Each state maps to a label and a tone; registering, starting and stopping share one pair. `as
 * const` keeps the labels literal, and HostState takes its members from the keys, so a new state
 * starts here.
 */
const HOST_STATES = {
  running: ["running", "success"],
  "externally-managed": ["external", "neutral"],
  failed: ["failed", "danger"],
  stopped: ["stopped", "neutral"],
  registering: ["starting", "warning"],
  starting: ["starting", "warning"],
  stopping: ["starting", "warning"],
} as const;

export type HostState = keyof typeof HOST_STATES;

export function HostStateBadge({ state }: { readonly state: HostState }) {
  const t = useTranslate();
  const [label, tone] = HOST_STATES[state];
  return (
    <Badge dot tone={tone}>
      {t(`runtime.workspace.desktopHost.${label}`)}
    </Badge>
  );
}

export function RuntimeStatusBadge({ status }: { readonly status: string }) {
  const t = useTranslate();
  // Only the exact string "ONLINE" counts; any other status reads as offline.
  const online = status === "ONLINE";
  return (
    <Badge dot tone={online ? "success" : "warning"}>
      {t(online ? "runtime.status.online" : "runtime.status.offline")}
    </Badge>
  );
}

export function formatLastSeen(instant: string | undefined, t: Translate, now = Date.now()): string {
  if (instant === undefined) return "—";
  const seconds = (now - Date.parse(instant)) / 1000;
  // An instant ahead of the local clock gives negative seconds and lands here too.
  if (seconds < 60) return t("runtime.lastSeen.justNow");
  if (seconds < 3600) return t("runtime.lastSeen.minutes", { count: Math.floor(seconds / 60) });
  // Rounds down: 7,000 seconds give a count of 1 hour.
  if (seconds < 86_400) return t("runtime.lastSeen.hours", { count: Math.floor(seconds / 3600) });
  return t("runtime.lastSeen.days", { count: Math.floor(seconds / 86_400) });
}
