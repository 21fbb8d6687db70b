/*
 * Turns the state of a task into a tone and a translated label, or into undefined when there is
 * nothing to show. Each path ends in `describeStatus`, so the table of tones decides which states
 * are visible at all. The list asks for more than the task's own state: it falls back to
 * orchestrations and then to waiting messages.
 */
import type { WorkbenchLaunchSummary } from "@corvane/client-sdk/orchestrations/launches.ts";
import type { Translate } from "@corvane/localization";
import type { BadgeTone } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDraft, useScreenState } from "../state/screen.ts";
import { isActive } from "../state/sessions.ts";
import type { LocalWorkbenchSession } from "../types.ts";

/**
 * Each key also completes a translation key, so a new state needs its label too. StatusMark draws
 * "accent" as a spinner and the other tones as badges.
 */
const TONES = {
  running: "accent",
  stopping: "accent",
  approval: "warning",
  waiting_input: "warning",
  waiting_external: "warning",
  paused: "neutral",
  blocked: "warning",
  usage_limited: "warning",
  budget_limited: "warning",
  failed: "danger",
} as const satisfies Record<string, BadgeTone>;

const isStatus = (state: string): state is keyof typeof TONES => state in TONES;

export const describeStatus = (kind: string, t: Translate) =>
  isStatus(kind) ? { kind, tone: TONES[kind], label: t(`desktop.workbench.state.${kind}`) } : undefined;

/** What a task is doing or waiting for; nothing when it is at rest. */
export function useTaskStatus(session: LocalWorkbenchSession) {
  const t = useTranslate();
  const asks = useScreenState(({ permissions }) => Boolean(permissions[session.id]?.length));
  const working = asks ? "approval" : "running";
  // Stopping is excepted so that it keeps its own label, even while a permission is still open.
  // Any other active state reads as "approval" or "running".
  return describeStatus(isActive(session) && session.state !== "stopping" ? working : session.state, t);
}

function launchStatus({ running, latestStatus }: WorkbenchLaunchSummary): string {
  // With nothing running, only a failure is worth a mark. The empty string has no tone, which lets
  // the caller go on to the waiting messages.
  if (running === 0) return ["FAILED", "TIMED_OUT"].includes(latestStatus) ? "failed" : "";
  // While something runs, an earlier failure doesn't show: 2 running with "FAILED" as the latest
  // status gives "running".
  return { WAITING: "waiting_external", PAUSED: "paused" }[latestStatus] ?? "running";
}

/** In the list, a task that is itself at rest shows what its orchestrations do, or that messages still wait there. */
export function useListedTaskStatus(session: LocalWorkbenchSession) {
  const t = useTranslate();
  const own = useTaskStatus(session);
  const launches = useScreenState((state) => state.launches[session.id]);
  const keepsMessages = useDraft(session.id, ({ steering }) => steering.length > 0);
  return (
    own ??
    (launches && describeStatus(launchStatus(launches), t)) ??
    (keepsMessages ? describeStatus("paused", t) : undefined)
  );
}
