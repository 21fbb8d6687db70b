import { expect, test } from "vitest";
import { workflowRequestLog } from "./ostrelKeltWorkflowLog.ts";
import { assertWorkflowAccepted, verifyWorkflowNode, workflowTaskFromResponse } from "./workflowActions.ts";

const row = { requestId: 7, workflowId: 3, nodeid: "n", isremark: "8", userMasterId: "me" };
const taskOf = (...rows: readonly object[]) => workflowTaskFromResponse({ data: { displayData: rows } }, "7");

test.each([
  [{ isremark: "8" }, { kind: "APPROVAL", canSubmit: true, canReject: true }],
  [{ isremark: "010" }, { kind: "CONSULT", canSubmit: true, canReject: false }],
  [
    { isremark: 61, canSubmitRejectTransfer: "0" },
    { kind: "READ", canSubmit: true, canReject: false },
  ],
  [{ canSubmitRejectTransfer: 0 }, { kind: "APPROVAL", canSubmit: false, canReject: false }],
])("a task with %o", (change, expected) => {
  expect(taskOf({ ...row, ...change })).toMatchObject(expected);
});

test.each([
  ["100", "OSTREL_KELT_TODO_NOT_ACTIONABLE"],
  ["1a", "OSTREL_KELT_ACTION_CONTEXT_UNAVAILABLE"],
  ["1000", "OSTREL_KELT_ACTION_CONTEXT_UNAVAILABLE"],
])("a task of kind %s is refused", (isremark, code) => {
  expect(() => taskOf({ ...row, isremark })).toThrow(code);
});

test("a request's task is never guessed", () => {
  const unclear = "OSTREL_KELT_ACTION_CONTEXT_UNAVAILABLE";
  expect(() => taskOf(row, row)).toThrow(unclear);
  expect(() => taskOf(...Array<object>(100).fill({}), row)).toThrow(unclear);
  expect(() => taskOf({ ...row, isremark: 60, userMasterId: "", secondEmpId: "me" })).toThrow(unclear);
});

test.each([
  [{ code: 0 }, undefined],
  [{ data: { status: true } }, undefined],
  [{ code: null }, "REJECTED"],
  [{ success: true, data: { errcode: 5 } }, "REJECTED"],
  [{ error: 0 }, "REJECTED"],
  [{}, "RESULT_UNKNOWN"],
  [{ data: {} }, "RESULT_UNKNOWN"],
  ["ok", "RESULT_UNKNOWN"],
])("the answer %o", (answer, code) => {
  const read = () => assertWorkflowAccepted(answer);
  if (code) expect(read).toThrow(`OSTREL_KELT_OPERATION_${code}`);
  else expect(read).not.toThrow();
});

test("a node's silence blocks the action", async () => {
  const task = taskOf(row);
  const verify = (rules: object) => verifyWorkflowNode(task, "SUBMIT", "me", async () => ({ data: rules }));
  await verify({ canOperate: true });
  await expect(verify({})).rejects.toThrow("OSTREL_KELT_NODE_VALIDATION_BLOCKED");
  await expect(verify({ canOperate: true, confirmation: "Sure?" })).rejects.toThrow("CONFIRMATION_REQUIRED");
});

test("a log is read from whichever shape it has", () => {
  const rows = Array.from({ length: 12 }, () => ({
    userName: " ",
    operatorName: "A",
    remark: "<b>fine</b>",
  }));
  const page = workflowRequestLog({ data: rows }, 1);
  expect(page).toMatchObject({ available: true, hasMore: true });
  expect(page.items).toHaveLength(10);
  expect(page.items[0]).toEqual({ operator: "A", action: "", time: "", opinion: "fine" });
  expect(workflowRequestLog({ data: { records: rows, total: 12 } }, 2)).toMatchObject({ hasMore: false });
  expect(workflowRequestLog("none", 3)).toMatchObject({ available: false, page: 3, items: [] });
});
