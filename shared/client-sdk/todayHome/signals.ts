import { payloadString, TODAY_COMPANION_CHANGED_EVENT } from "../realtime/events.ts";
import type { EventEnvelopeV1 } from "../realtime/realtimeMessage.ts";

/** The window event that tells the home page which of its parts to read again. */
const SIGNALS = {
  briefs: "corvane:today-briefs-changed",
  folders: "corvane:folder-consent-changed",
  messages: "corvane:today-messages-changed",
  moments: "corvane:today-moments-changed",
  reminders: "corvane:today-reminders-changed",
  settings: "corvane:today-settings-changed",
  todos: "corvane:today-todos-changed",
} as const;

export type TodaySignal = keyof typeof SIGNALS;

export const todaySignalEvent = (signal: TodaySignal): string => SIGNALS[signal];

/** For when events may have been missed. */
export const todayCompanionResumeEvents: readonly string[] = Object.values(SIGNALS);

const isSignal = (area: string | undefined): area is TodaySignal =>
  area !== undefined && Object.hasOwn(SIGNALS, area);

/** What an event of the workspace changes on this member's home page. */
export function todayCompanionRefreshEvents(
  event: EventEnvelopeV1,
  workspaceId: string,
  actorId: string,
): readonly string[] {
  const { aggregateType, eventType, targetUserId } = event;
  if (aggregateType === "external_todo")
    return payloadString(event, "workspaceId") === workspaceId ? [SIGNALS.todos] : [];
  if (eventType !== TODAY_COMPANION_CHANGED_EVENT || targetUserId !== actorId) return [];
  const area = payloadString(event, "area");
  return isSignal(area) ? [SIGNALS[area]] : [];
}
