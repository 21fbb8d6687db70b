import type { WorkflowAction } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { verifyOstrelKeltNode, type ReadNodeRules } from "./ostrelKeltNodeVerification.ts";
import { firstPresent, workflowData, workflowRecord, workflowText } from "./ostrelKeltWorkflowLog.ts";

/**
 * What must be certain before anything is written to the platform by someone who can't confirm its
 * questions, as an agent. An answer that can't be read for sure always stops the write.
 */

export interface WorkflowTask {
  readonly requestId: string;
  readonly workflowId: string;
  readonly nodeId: string;
  /** The platform's kind of the member's task. */
  readonly isRemark: number;
  /** The member's identity for this task. */
  readonly secondEmpId: string;
  readonly kind: "CONSULT" | "READ" | "APPROVAL";
  readonly canSubmit: boolean;
  readonly canReject: boolean;
}

const unavailable = () => new Error("OSTREL_KELT_ACTION_CONTEXT_UNAVAILABLE");

const CONSULT_KINDS = [10, 11];
const READ_KINDS = [60, 61, 70, 71, 80, 81];

export function taskKind(isRemark: number): WorkflowTask["kind"] {
  if (CONSULT_KINDS.includes(isRemark)) return "CONSULT";
  return READ_KINDS.includes(isRemark) ? "READ" : "APPROVAL";
}

/** The title only narrows the search; the task is recognised by its request. */
export function workflowTaskQuery(title: string) {
  if (title.trim() === "") throw unavailable();
  return {
    customDisplayPage: { current: 1, size: 100 },
    params: { tabid: 0 },
    searchParams: {
      formDatas: { filterFormDatas: [], requestname: [{ term: "eq", content: title }] },
      type: "and",
      initSearch: false,
    },
  };
}

const MAX_ROWS = 100;

export function workflowTaskFromResponse(answer: unknown, requestId: string): WorkflowTask {
  const rows = firstPresent(workflowData(answer), "displayData", "records", "list", "rows");
  if (!Array.isArray(rows)) throw unavailable();
  const matches = rows
    .slice(0, MAX_ROWS)
    .map(workflowRecord)
    .filter((row) => row !== undefined)
    .filter((row) => workflowText(firstPresent(row, "requestId", "requestid")) === requestId);
  const [row] = matches;
  // The member's parallel tasks can't be told apart, and none is guessed.
  if (!row || matches.length > 1) throw unavailable();
  const remark = workflowText(firstPresent(row, "isremark", "isRemark"));
  if (!/^\d{1,3}$/.test(remark)) throw unavailable();
  const isRemark = Number(remark);
  if (isRemark >= 100) throw new Error("OSTREL_KELT_TODO_NOT_ACTIONABLE");
  const kind = taskKind(isRemark);
  const mayOperate = ![false, "false", 0, "0"].includes(row["canSubmitRejectTransfer"] as string);
  const task = {
    requestId,
    workflowId: workflowText(firstPresent(row, "workflowId", "workflowid")),
    nodeId: workflowText(firstPresent(row, "nodeid", "nodeId", "currentNodeId")),
    isRemark,
    secondEmpId: workflowText(firstPresent(row, "userMasterId", "secondEmpId")),
    kind,
    canSubmit: kind !== "APPROVAL" || mayOperate,
    canReject: kind === "APPROVAL" && mayOperate,
  };
  if (!task.workflowId || !task.nodeId || (kind === "READ" && !task.secondEmpId)) throw unavailable();
  return task;
}

export const workflowReadPayload = ({
  requestId,
  nodeId,
  workflowId,
  isRemark,
  secondEmpId,
}: WorkflowTask) => [
  {
    requestId,
    nodeId,
    workflowId,
    isRemark,
    secondEmpId,
    dataSrc: 0,
    module: 0,
    requestCode: "",
    workflowCode: "",
  },
];

/** Nobody is asked here, and nothing is confirmed on a member's behalf. */
export async function verifyWorkflowNode(
  task: WorkflowTask,
  action: WorkflowAction,
  userId: string,
  read: ReadNodeRules,
): Promise<void> {
  const { blocked, needsConfirmation } = await verifyOstrelKeltNode(task, action, userId, read);
  if (blocked) throw new Error("OSTREL_KELT_NODE_VALIDATION_BLOCKED");
  if (needsConfirmation) throw new Error("OSTREL_KELT_NODE_CONFIRMATION_REQUIRED");
}

/** Neither an empty answer nor one of unknown shape proves that an action succeeded. */
export function assertWorkflowAccepted(answer: unknown): void {
  const record = workflowRecord(answer);
  if (!record) throw new Error("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  const parts = [record, record["data"], record["result"], record["message"]]
    .map(workflowRecord)
    .filter((part) => part !== undefined);
  const states = (value: unknown, accepted: readonly string[]) => accepted.includes(workflowText(value));
  const isRejected = parts.some(
    ({ success, status, fail, error, code, errcode }) =>
      success === false ||
      status === false ||
      fail === true ||
      error === true ||
      workflowText(error) !== "" ||
      [code, errcode].some((each) => each !== undefined && !states(each, ["0", "200"])),
  );
  if (isRejected) throw new Error("OSTREL_KELT_OPERATION_REJECTED");
  const isAccepted = parts.some(
    ({ success, status, code, errcode }) =>
      success === true || status === true || states(code, ["0", "200"]) || states(errcode, ["0"]),
  );
  if (!isAccepted) throw new Error("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
}
