import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { ControlPlane } from "../../module.ts";
import { notifier } from "../../notifications/services.ts";
import { findMeeting, type StoredMeeting } from "../store.ts";

const keyOf = ({ id }: Pick<StoredMeeting, "id">) => `meeting-failure:${id}`;

/** Its owner counts on it, and has turned to something else. What is still being recorded is tried again. */
export function tellOfFailure(
  plane: ControlPlane,
  { id }: StoredMeeting,
  what: "minutes" | "transcript",
  code: string,
): void {
  const meeting = findMeeting(plane, id);
  if (meeting?.captureState !== "STOPPED") return;
  plane.service(notifier).notify({
    workspaceId: meeting.workspaceId,
    recipientIds: [meeting.actorId],
    kind: "EXECUTION",
    source: "WORKSPACE",
    title: meeting.title,
    body: (translate) =>
      [translate(`meetingClient.${what}.failed`), refusalText(code, translate)].filter(Boolean).join(" "),
    fallbackLocale: meeting.locale,
    target: { type: "MEETING", id },
    key: keyOf(meeting),
  });
}

/** Call it when it has worked, or is tried again because somebody has asked. */
export const endFailure = (plane: ControlPlane, meeting: StoredMeeting): void =>
  plane.service(notifier).complete(meeting.workspaceId, keyOf(meeting));
