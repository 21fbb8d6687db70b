/*
 * Carries out one workflow action on the platform and keeps track of those whose response got
 * lost. performWorkflow first settles an earlier lost operation on the same request, then checks
 * the operation against the form's current detail, asks for confirmations that are still due, and
 * sends it. A confirmation or a choice of targets comes back as a result that isn't completed, and
 * the caller repeats the operation with the answer added. UncertainOperations is the state shared
 * between calls.
 */
import { randomUUID } from "node:crypto";
import type {
  ExternalTodoActionResult,
  ExternalTodoWorkflowOperation,
  WorkflowAction,
  WorkflowConfirmation,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { list } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { LostResponse, type KeltConnection } from "./connection.ts";
import type { OstrelTodo, WorkflowOutcome } from "./engine.ts";
import { verifyOstrelKeltNode } from "./ostrelKeltNodeVerification.ts";
import { buttonConfirmationId, confirmationId, formVersionOf } from "./ostrelKeltWorkflowCapabilities.ts";
import { workflowData, workflowText } from "./ostrelKeltWorkflowLog.ts";
import {
  detailSchema,
  KELT_PATHS,
  operationResultSchema,
  platformText,
  type PlatformButton,
  type PlatformDetail,
} from "./protocol.ts";
import {
  assertWorkflowAccepted,
  verifyWorkflowNode,
  workflowReadPayload,
  workflowTaskFromResponse,
  workflowTaskQuery,
} from "./workflowActions.ts";

export const readPlatformDetail = (connection: KeltConnection, requestId: string): Promise<PlatformDetail> =>
  connection.query(KELT_PATHS.detail, { requestId }, detailSchema);

/**
 * Asks the platform for the outcome. An operation that has not reached it is cancelled there, so that it can't
 * take effect later.
 */
export async function readOutcome(
  connection: KeltConnection,
  requestId: string,
  operationId: string,
): Promise<WorkflowOutcome> {
  const body = { requestId, operationId };
  return (await connection.query(KELT_PATHS.operationResult, body, operationResultSchema)).result;
}

/** Actions whose responses were lost, by request, until the platform has said what became of them. */
export class UncertainOperations {
  /**
   * One operation id for each request id; a later add replaces the earlier one. performWorkflow
   * therefore settles the old entry before it sends anything new.
   */
  readonly #operations = new Map<string, string>();

  add(requestId: string, operationId: string): void {
    this.#operations.set(requestId, operationId);
  }

  /**
   * Undefined means that nothing was open. "UNKNOWN" means that the platform gave no usable
   * answer; the entry then stays, and the next call asks again.
   */
  async settle(
    connection: KeltConnection,
    requestId: string,
  ): Promise<WorkflowOutcome | "UNKNOWN" | undefined> {
    const operationId = this.#operations.get(requestId);
    if (operationId === undefined) return undefined;
    const outcome = await readOutcome(connection, requestId, operationId).catch(() => undefined);
    if (!outcome) return "UNKNOWN";
    // While the query ran, a newer operation may have been recorded for this request. Its entry
    // must survive.
    if (this.#operations.get(requestId) === operationId) this.#operations.delete(requestId);
    return outcome;
  }
}

const targetsSchema = z.lazy(() => list(z.object({ id: platformText, name: platformText }), 500));

/**
 * These end the to-do for the member, so SUBMIT reports COMPLETED, while ANNOTATE reports
 * ACTION_SUCCEEDED with completed false.
 */
const CLOSING_ACTIONS: ReadonlySet<WorkflowAction> = new Set([
  "SUBMIT",
  "REJECT",
  "CONSUL_REPLY",
  "TRANSFER",
]);

const completed = ({ action }: ExternalTodoWorkflowOperation): ExternalTodoActionResult => ({
  action,
  completed: true,
  outcome: "COMPLETED",
  submitTargets: [],
});

/**
 * Returned before anything is sent. The caller repeats the operation with this id as
 * confirmationId or nodeConfirmationId, depending on which question was asked.
 */
const confirm = (
  { action }: ExternalTodoWorkflowOperation,
  confirmation: WorkflowConfirmation,
): ExternalTodoActionResult => ({
  action,
  completed: false,
  outcome: "CONFIRM",
  submitTargets: [],
  confirmation,
});

/** The platform's action that an operation means; never a guess among several. */
function buttonOf(detail: PlatformDetail, operation: ExternalTodoWorkflowOperation): PlatformButton {
  // Without an actionId the type alone decides: two SUBMIT buttons then both fit, and the
  // operation is refused until it names one.
  const fitting = (detail.buttons ?? []).filter(
    ({ id, type }) =>
      type === operation.action && (operation.actionId === undefined || id === operation.actionId),
  );
  const [button] = fitting;
  if (!button || fitting.length > 1) throw new Error("OSTREL_KELT_TODO_NOT_ACTIONABLE");
  return button;
}

function requireComplete(
  detail: PlatformDetail,
  { feedback, candidates }: PlatformButton,
  { opinion, recipientIds, fieldValues }: ExternalTodoWorkflowOperation,
): void {
  // An opinion of spaces alone counts as missing.
  if (feedback === "REQUIRED" && opinion.trim() === "") throw new Error("OSTREL_KELT_OPINION_REQUIRED");
  if (candidates && recipientIds.length === 0) throw new Error("OSTREL_KELT_RECIPIENT_REQUIRED");
  // A button without candidates takes no recipients: the optional call gives undefined, so
  // whatever id was sent is invalid.
  if (recipientIds.some((id) => !candidates?.some((candidate) => candidate.id === id)))
    throw new Error("OSTREL_KELT_RECIPIENT_INVALID");
  if (!fieldValues) return;
  // Field values arrive under the keys that the form was shown with, such as "field:amount". Keys
  // of table cells start with "detail:" and are refused here.
  const editable = new Set(detail.fields.filter((field) => field.editable).map(({ key }) => `field:${key}`));
  if (Object.keys(fieldValues).some((key) => !editable.has(key)))
    throw new Error("OSTREL_KELT_FIELD_NOT_EDITABLE");
}

/** Whoever decided saw the form as it was then. Only marking as read decides nothing. */
function requireShown(detail: PlatformDetail, { action, formVersion }: ExternalTodoWorkflowOperation): void {
  // A version that is given gets checked even for MARK_READ. For the other actions a missing one
  // equals no form version and fails below.
  if (formVersion === undefined && action === "MARK_READ") return;
  if (formVersion !== formVersionOf(detail)) throw new Error("OSTREL_KELT_FORM_CHANGED");
}

async function markRead(
  connection: KeltConnection,
  todo: OstrelTodo,
  operation: ExternalTodoWorkflowOperation,
): Promise<ExternalTodoActionResult> {
  const task = await readTask(connection, todo);
  assertWorkflowAccepted(await connection.operate(KELT_PATHS.markRead, workflowReadPayload(task)));
  return completed(operation);
}

/**
 * The platform is searched by title, so the flow id is needed to tell which of the tasks found is
 * meant.
 */
const readTask = async (connection: KeltConnection, { flowId, title }: OstrelTodo) =>
  workflowTaskFromResponse(
    await connection.queryRaw(KELT_PATHS.searchTodos, workflowTaskQuery(title)),
    flowId,
  );

/**
 * The same UncertainOperations has to be passed for later calls too, or a lost operation is
 * forgotten and could be repeated. Without an operationId each call makes a new one.
 */
export interface Actor {
  readonly uncertain: UncertainOperations;
  /** An agent can't confirm anything: what the platform asks stops it. */
  readonly isAgent: boolean;
  /** Under which the platform remembers the action. */
  readonly operationId?: string | undefined;
}

/** Performs one action, at most once. The form is read first: only what it offers now can be done. */
export async function performWorkflow(
  connection: KeltConnection,
  todo: OstrelTodo,
  operation: ExternalTodoWorkflowOperation,
  { uncertain, isAgent, operationId = randomUUID() }: Actor,
  detail: PlatformDetail,
): Promise<ExternalTodoActionResult> {
  // While the earlier operation's fate is open, a new one might do the same thing twice, so
  // nothing is sent.
  if ((await uncertain.settle(connection, todo.flowId)) === "UNKNOWN") throw new LostResponse();
  const button = buttonOf(detail, operation);
  requireShown(detail, operation);
  requireComplete(detail, button, operation);
  if (operation.action === "MARK_READ") return markRead(connection, todo, operation);

  const { flowId: requestId } = todo;
  const { userId } = connection.login;
  const readRules = (query: object) => connection.queryRaw(KELT_PATHS.nodeRules, query);
  if (isAgent) {
    if (button.confirmation) throw new Error("OSTREL_KELT_NODE_CONFIRMATION_REQUIRED");
    await verifyWorkflowNode(await readTask(connection, todo), operation.action, userId, readRules);
  } else {
    if (button.confirmation) {
      // The id is a hash over the form version and the question. If either has changed since the
      // member agreed, the ids differ and the question is asked again.
      const id = buttonConfirmationId(detail, button);
      if (operation.confirmationId !== id) return confirm(operation, { id, text: button.confirmation });
    }
    const task = { requestId, workflowId: detail.workflowId, nodeId: detail.nodeId ?? "" };
    // Read after the button's own question is settled. With both questions due, the first call
    // returns the button's, the second the node's, and the third, carrying both ids, acts.
    const rules = await verifyOstrelKeltNode(task, operation.action, userId, readRules);
    if (rules.blocked) throw new Error("OSTREL_KELT_NODE_VALIDATION_BLOCKED");
    if (rules.needsConfirmation) {
      // The word "node" keeps this id apart from a button's, which is hashed with "action".
      const id = confirmationId(detail, "node", operation.action, rules.text);
      if (operation.nodeConfirmationId !== id) return confirm(operation, { id, text: rules.text });
    }
  }

  const { opinion, recipientIds, rejectType, rejectNodeId, submitTargetId, fieldValues = {} } = operation;
  // Undoes the prefix that the form was shown with: "field:amount" goes back as "amount". Reject
  // details are sent with REJECT alone.
  const body = {
    operationId,
    requestId,
    nodeId: detail.nodeId,
    formVersion: detail.formVersion,
    buttonId: button.id,
    action: operation.action,
    remark: opinion,
    recipientIds,
    ...(operation.action === "REJECT" && { rejectType, rejectNodeId }),
    submitTargetId,
    fieldValues: Object.fromEntries(
      Object.entries(fieldValues).map(([key, value]) => [key.slice("field:".length), value]),
    ),
  };
  try {
    const answer = await connection.operate(KELT_PATHS.operate, body);
    const data = workflowData(answer);
    // Looked at before the check for acceptance, because this answer asks for a target instead of
    // reporting a finished action. The caller sends the operation again with a submitTargetId.
    if (workflowText(data["next"]) === "SELECT_TARGET") {
      const submitTargets = tryParse(targetsSchema, data["targets"]);
      if (!submitTargets) throw new Error("OSTREL_KELT_RESPONSE_INVALID");
      return { action: operation.action, completed: false, outcome: "SELECT_TARGET", submitTargets };
    }
    assertWorkflowAccepted(answer);
  } catch (failure) {
    // Other failures, including those thrown in the block above, go straight to the caller.
    const isLost = failure instanceof Error && failure.message === "OSTREL_KELT_OPERATION_RESULT_UNKNOWN";
    if (!isLost) throw failure;
    // Recorded before asking, so that if the question fails too, the next call for this request
    // finds the entry and asks again.
    uncertain.add(requestId, operationId);
    const outcome = await uncertain.settle(connection, requestId);
    if (outcome === "REJECTED") throw new Error("OSTREL_KELT_OPERATION_REJECTED");
    if (outcome === "CANCELLED") throw new Error("OSTREL_KELT_PLATFORM_UNREACHABLE");
    // Still unknown: the caller gets the original failure. ACCEPTED goes on to the normal result,
    // as if the response had arrived.
    if (outcome !== "ACCEPTED") throw failure;
  }
  // The other actions leave the to-do with the member.
  return CLOSING_ACTIONS.has(operation.action)
    ? completed(operation)
    : { ...completed(operation), completed: false, outcome: "ACTION_SUCCEEDED" };
}
