import { present } from "@corvane/client-sdk/validation/values.ts";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { actionEntriesText, type ActionCard } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { AgentPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import {
  MAX_ASKED_LENGTH,
  MAX_ASKED_TEXT_LENGTH,
  type WorkbenchToolQuestion,
} from "@corvane/client-sdk/workbench/history.ts";
import { permissionRequestId, type RpcId } from "../protocol.ts";
import { readSessionId, refuse, requireRecord } from "../readers.ts";
import { prepareTurn, type AcpSession, type OpenPermission } from "../state.ts";
import { parseCorvaneActor } from "../updates/actors.ts";
import { parsePermissionOptions } from "../updates/permissionOptions.ts";
import { parseToolCall } from "../updates/toolCalls.ts";
import { respondBestEffort } from "../connection/wire.ts";

export const PERMISSION_METHOD = "session/request_permission";

const cancelled = { outcome: { outcome: "cancelled" } };
const selected = (optionId: string) => ({ outcome: { outcome: "selected", optionId } });

/** Hands the request on to people, who may take their time. What it throws ends the connection. */
export function receivePermissionRequest(session: AcpSession, id: RpcId, value: unknown): void {
  const params = requireRecord(value, "WORKBENCH_ACP_PERMISSION_INVALID");
  if (readSessionId(params["sessionId"]) !== session.sessionId) refuse("WORKBENCH_ACP_SESSION_MISMATCH");
  const toolCall = parseToolCall(params["toolCall"], true);
  const actor = parseCorvaneActor(params["_meta"]);
  // Permanent grants are never offered: the user is asked each time.
  const options = parsePermissionOptions(params["options"]).filter(({ kind }) => kind !== "allow_always");
  if (options.length === 0 || session.approvalPolicy === "never" || session.closing) {
    return respondBestEffort(session, id, cancelled);
  }
  const requestId = permissionRequestId(id);
  if (session.permissions.has(requestId)) refuse("WORKBENCH_ACP_PERMISSION_DUPLICATE");
  const request: AgentPermissionRequest = present({
    requestId,
    actor,
    toolCall,
    options,
    requestedAt: Date.now(),
  });
  session.permissions.set(requestId, {
    request,
    respond: (optionId) =>
      respondBestEffort(session, id, optionId === undefined ? cancelled : selected(optionId)),
  });
  session.updates.push({ kind: "permission-request", request });
}

/**
 * Asks the user for a permission that the host itself needs. The signal withdraws the question. Who is never
 * asked by agents may still have to decide something themselves.
 */
export async function askPermission(
  session: AcpSession,
  requested: Pick<AgentPermissionRequest, "requestId" | "actor" | "toolCall" | "card" | "step">,
  signal: AbortSignal,
  mayAsk = session.approvalPolicy !== "never",
): Promise<"allowed" | "denied" | "unasked"> {
  if (!mayAsk || session.closing || signal.aborted) return "unasked";
  const options = (["allow_once", "reject_once"] as const).map((kind) => ({ id: kind, name: kind, kind }));
  const { promise, resolve: respond } = Promise.withResolvers<string | undefined>();
  const open = { request: { ...requested, options, requestedAt: Date.now() }, respond };
  session.permissions.set(requested.requestId, open);
  report(session, { kind: "permission-request", request: open.request });
  signal.addEventListener("abort", () => {
    if (session.permissions.get(requested.requestId) === open) defaultDenyPermission(session, open);
  });
  return (await promise) === "allow_once" ? "allowed" : "denied";
}

/** Permissions are never dropped: a queue that has no room for one has no reader. */
function report(session: AcpSession, event: SessionUpdate): void {
  try {
    session.updates.push(event);
  } catch (failure) {
    session.fail(failure as Error);
  }
}

/** What the user has answered, for the record: the agent's call doesn't say it. */
function questionOf({ question, entries, act, refuse }: ActionCard, allowed: boolean): WorkbenchToolQuestion {
  const bounded = (text: string | undefined, max: number) => text?.slice(0, max).toWellFormed();
  return present({
    question: bounded(question, MAX_ASKED_LENGTH) ?? "",
    answer: bounded(allowed ? act : refuse, MAX_ASKED_LENGTH),
    text: bounded(actionEntriesText(entries), MAX_ASKED_TEXT_LENGTH) ?? "",
  });
}

/** Sends the user's answer to the agent. */
export async function resolvePermission(
  session: AcpSession,
  requestId: string,
  optionId: string,
): Promise<void> {
  const open = session.permissions.get(requestId) ?? refuse("WORKBENCH_PERMISSION_NOT_FOUND");
  const { options, toolCall, card } = open.request;
  const option = options.find(({ id }) => id === optionId) ?? refuse("WORKBENCH_PERMISSION_OPTION_INVALID");
  if (option.kind === "allow_once") await prepareTurn(session);
  // It may have been denied meanwhile, and the agent may ask again under the same id.
  if (session.permissions.get(requestId) !== open) refuse("WORKBENCH_PERMISSION_NOT_FOUND");
  session.permissions.delete(requestId);
  open.respond(optionId);
  const allowed = option.kind === "allow_once";
  const asked = card && questionOf(card, allowed);
  report(
    session,
    present({
      kind: "permission-resolved",
      requestId,
      optionId,
      allowed,
      asked,
      requestedTool: toolCall,
    }),
  );
}

function defaultDenyPermission(session: AcpSession, { respond, request }: OpenPermission): void {
  const { requestId, options, toolCall } = request;
  session.permissions.delete(requestId);
  const option =
    options.find(({ kind }) => kind === "reject_once") ??
    options.find(({ kind }) => kind === "reject_always");
  respond(option?.id);
  report(
    session,
    present({
      kind: "permission-resolved",
      requestId,
      optionId: option?.id,
      requestedTool: toolCall,
      cancelled: true,
    }),
  );
}

/** The agent no longer waits for this answer, so the user must not be asked any longer. */
export function withdrawPermission(session: AcpSession, id: RpcId): void {
  const open = session.permissions.get(permissionRequestId(id));
  if (open) defaultDenyPermission(session, open);
}

/** Nobody will answer any more. */
export function denyAllPermissions(session: AcpSession): void {
  for (const open of session.permissions.values()) defaultDenyPermission(session, open);
}
