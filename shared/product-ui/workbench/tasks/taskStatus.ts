import type { BadgeTone } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useScreenState } from "../state/screen.ts";
import { isActive } from "../state/sessions.ts";
import type { LocalWorkbenchSession } from "../types.ts";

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

/** What a task is doing or waiting for; nothing when it is at rest. */
export function useTaskStatus(session: LocalWorkbenchSession) {
  const t = useTranslate();
  const asks = useScreenState(({ permissions }) => Boolean(permissions[session.id]?.length));
  const working = asks ? "approval" : "running";
  const kind = isActive(session) && session.state !== "stopping" ? working : session.state;
  return isStatus(kind)
    ? { kind, tone: TONES[kind], label: t(`desktop.workbench.state.${kind}`) }
    : undefined;
}
