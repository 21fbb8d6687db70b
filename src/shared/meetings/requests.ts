import type { MeetingCommand } from "@corvane/client-sdk/meetings/commands.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { parsed, request, requestGroup, text, unchecked } from "../ipc/contract.ts";
import { refusePayload } from "../ipc/payload.ts";
import type { MeetingCaptureCommand } from "./capture.ts";

const workspaceId = text("workspaceId");

export const meetingsRequests = requestGroup("meetings", {
  /** Answers as `MeetingAnswers` says. */
  request: request(workspaceId, unchecked<MeetingCommand>("command")).returns<unknown>(),
  /** Answers as `MeetingCaptureResults` says. */
  capture: request(workspaceId, unchecked<MeetingCaptureCommand>("command")).returns<unknown>(),
  /** Both resolve to false when the user cancels, or when the window that asked has gone. */
  downloadAudio: request(workspaceId, text("actorId"), text("id"), text("filename"))
    .as("downloadAudio")
    .returns<boolean>(),
  downloadExport: request(
    workspaceId,
    text("id"),
    parsed("resultVersion", (value) => (isCount(value) ? value : refusePayload())),
    text("kind"),
  )
    .as("downloadExport")
    .returns<boolean>(),
});
