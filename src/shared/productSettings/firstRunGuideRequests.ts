/*
 * Declares the request for a member's first-run guide record, which may carry an answer along.
 * Workspace, actor and revision are needed each time.
 */
import type {
  FirstRunGuideAnswer,
  FirstRunGuideRecord,
} from "@corvane/client-sdk/controlPlane/operations/firstRunGuide.ts";
import { argument, optional, request, requestGroup, text } from "../ipc/contract.ts";
import { readString } from "../ipc/payload.ts";

/** Raise it to show the guide again to members who have answered an older one. */
export const FIRST_RUN_GUIDE_REVISION = "desktop-1";

function readAnswer(payload: unknown, key: string): FirstRunGuideAnswer {
  const state = readString(payload, key);
  // Ruling out all other strings narrows the type, so the return needs no cast. "Completed" with a
  // capital throws.
  if (state !== "completed" && state !== "skipped") throw new Error("FIRST_RUN_GUIDE_INVALID");
  return state;
}

export const firstRunGuideRequests = requestGroup("productSettings", {
  firstRunGuide: request(
    text("workspaceId"),
    text("expectedActorId"),
    text("revision"),
    optional(argument("state", readAnswer)),
  ).returns<FirstRunGuideRecord>(),
});
