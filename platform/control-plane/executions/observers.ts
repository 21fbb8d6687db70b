import {
  FILE_DELIVERY,
  type ApprovalRecord,
  type ExecutionMessage,
  type ExecutionMessageKind,
  type ExecutionRecord,
} from "@corvane/client-sdk/executions/records.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, Principal } from "../module.ts";
import { findMembership } from "../workspaces/membership.ts";

/**
 * Whoever sees a work item sees what agents do for it. What they take and find there is for the member in whose name
 * they work: others get what was said and planned, and the kind of each step.
 */

const WITHOUT_DETAILS = { target: "", settings: undefined, files: undefined } as const;

type Content = Pick<ExecutionMessage, "content">;

const unchanged = ({ content }: Content) => content;
const emptied = () => "";

const OBSERVED: Readonly<Record<ExecutionMessageKind, (message: Content) => string>> = {
  PLAN: unchanged,
  PROGRESS: unchanged,
  THINKING: emptied,
  TOOL_CALL: emptied,
  TOOL_RESULT: ({ content }) => JSON.stringify({ status: valueAt(parseJson(content), "status"), text: "" }),
  TEXT: unchanged,
  FINAL_RESPONSE: unchanged,
  ERROR: unchanged,
  APPROVAL_REQUEST: ({ content }) =>
    JSON.stringify({ ...(JSON.parse(content) as object), ...WITHOUT_DETAILS, viewerCanRespond: false }),
  APPROVAL_RESOLVED: unchanged,
  HUMAN_REQUEST: unchanged,
  HUMAN_RESOLVED: unchanged,
};

/** It stays in the log, since pages count them. */
export function observedMessage<Message extends Omit<ExecutionMessage, "seq" | "occurredAt">>(
  message: Message,
): Message {
  // Delivered files are for everybody.
  return message.tool === FILE_DELIVERY ? message : { ...message, content: OBSERVED[message.kind](message) };
}

/** Administrators read whole what a rule leaves to them. */
export const mayReadApproval = (
  plane: ControlPlane,
  { requesterId, workspaceId }: Pick<ExecutionRecord, "requesterId" | "workspaceId">,
  { reviewedBy }: Pick<ApprovalRecord, "reviewedBy">,
  viewer: Principal,
): boolean =>
  requesterId === viewer.actorId ||
  (reviewedBy === "ADMINISTRATOR" && findMembership(plane, viewer, workspaceId, "ADMIN") !== undefined);

export const observedApproval = <Approval extends ApprovalRecord>(approval: Approval): Approval => ({
  ...approval,
  ...WITHOUT_DETAILS,
});
