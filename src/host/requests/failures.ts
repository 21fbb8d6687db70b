/*
 * Decides which failed requests are recorded, and under which code. The channel name selects the
 * code, and a channel without one is left out. The payload contributes at most a workspace id, and
 * failures of the external to-do list are cut down to a few fields first. Update checks take a
 * path of their own.
 */
import { CODE_PATTERN, isRecord, isUuid, ownValue } from "@corvane/client-sdk/validation/values.ts";
import { desktopUpdateErrorCode } from "../../shared/updates/errors.ts";
import { recordDesktopError, type DiagnosticContext } from "../diagnostics/log.ts";

/** Failed requests that are logged for support. The page handles all others itself. */

const WORK_ITEM_DETAILS = new Set(
  [
    "get",
    "load-resources",
    "load-collaboration",
    "load-mention-roster",
    "list-delegations",
    "load-delegation-plan",
    "load-execution-activity",
    "load-execution-messages",
    "load-execution-approval",
    "load-execution-human-request",
  ].map((action) => `workItems:${action}`),
);

const CHANNEL_CODES: Readonly<Record<string, string>> = {
  "workbench:run": "DESKTOP_WORKBENCH_SUBMIT_FAILED",
  "identity:delete-workspace": "DESKTOP_WORKSPACE_DELETE_FAILED",
  "identity:update-workspace": "DESKTOP_WORKSPACE_SETTINGS_SAVE_FAILED",
  "quickCreate:create": "DESKTOP_WORK_ITEM_CREATE_FAILED",
  "productSettings:list-external-todos": "DESKTOP_EXTERNAL_TODO_LIST_FAILED",
};

export function desktopIpcDiagnosticCode(channel: string): string | undefined {
  if (channel.startsWith("personalWiki:")) return "DESKTOP_PERSONAL_WIKI_OPERATION_FAILED";
  // Must come before the prefix test below, which matches these channels too: `workItems:get` is a
  // failed load, any other `workItems:` channel a failed operation.
  if (WORK_ITEM_DETAILS.has(channel)) return "DESKTOP_WORK_ITEM_DETAIL_LOAD_FAILED";
  if (channel.startsWith("workItems:")) return "DESKTOP_WORK_ITEM_OPERATION_FAILED";
  // Looks at own keys only, so a channel named like an inherited property, such as `constructor`,
  // finds nothing.
  return ownValue(CHANNEL_CODES, channel);
}

export function desktopDiagnosticWorkspaceId(payload: unknown): string | undefined {
  const workspaceId = isRecord(payload) ? payload["workspaceId"] : undefined;
  // The payload comes from the request and may have any shape; only a well-formed UUID is passed
  // on.
  return isUuid(workspaceId) ? workspaceId : undefined;
}

/** The rest of such a failure may hold data of the platform that the to-dos come from. */
export function externalTodoListDiagnosticFailure(failure: unknown): Readonly<Record<string, unknown>> {
  // A failure may be null or undefined, which can't be destructured.
  const { code, message, status, traceId } = (failure ?? {}) as Readonly<Record<string, unknown>>;
  const isCode = (text: unknown) => typeof text === "string" && text.length <= 120 && CODE_PATTERN.test(text);
  // A login that can't be checked names its cause after a colon.
  const codes = [code, ...(typeof message === "string" ? message.split(":", 1) : [])];
  // The first candidate that looks like a code wins. Without a usable `code`, the message
  // "LOGIN_FAILED:timeout" yields "LOGIN_FAILED"; the text after the colon and the message itself
  // are left out.
  return { code: codes.find(isCode), status, traceId };
}

function recordUpdateCheck(failure: unknown): void {
  const code = desktopUpdateErrorCode(failure) ?? "UPDATE_CHECK_FAILED";
  // A check that finds another one running is no failure worth recording.
  if (code !== "UPDATE_BUSY") recordDesktopError("DESKTOP_UPDATE_CHECK_FAILED", new Error(code));
}

export function recordRequestFailure(channel: string, payload: unknown, failure: unknown): void {
  // Goes on afterwards, but this channel has no diagnostic code, so the next check returns.
  if (channel === "updates:check") recordUpdateCheck(failure);
  const code = desktopIpcDiagnosticCode(channel);
  if (code === undefined) return;
  const workspaceId = desktopDiagnosticWorkspaceId(payload);
  const context: DiagnosticContext = { route: channel, ...(workspaceId !== undefined && { workspaceId }) };
  const isTodoList = code === "DESKTOP_EXTERNAL_TODO_LIST_FAILED";
  recordDesktopError(code, isTodoList ? externalTodoListDiagnosticFailure(failure) : failure, context);
  // The cause gets an entry of its own, under the same route and workspace.
  if (channel.startsWith("personalWiki:") && failure instanceof Error && failure.cause !== undefined) {
    recordDesktopError("DESKTOP_PERSONAL_WIKI_OPERATION_CAUSE", failure.cause, context);
  }
}
