/*
 * Answers the workflow calls: each function gets the store, the signed-in person, the parsed body
 * and the time, and returns a plain value or throws a `Refusal`. The two tables at the end map
 * paths to these functions. Decisions go through `operate`, which finds the person's task and
 * button, compares the form's version, lets `perform` change the request, and then writes the log
 * entry and the outcome before it saves. Tasks, step and revision live in the request itself and
 * are changed in place. No function here awaits anything, so no other call can come between a
 * check and the change that relies on it.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { OfficeRequest, OfficeStore, Task } from "./state.ts";
import {
  buttonsOf,
  employeeName,
  employees,
  nodeName,
  workflowOf,
  workflows,
  type Field,
} from "./workflows.ts";

/** What a signed-in person can read and do. Each function answers one call of the site's interface. */

/** The answer to a call that can't be carried out. */
export class Refusal extends Error {
  /**
   * The HTTP status of the answer; the message becomes its body.
   */
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/**
 * Parsed JSON of unknown shape, so each call has to check or convert what it takes out.
 */
type Body = Readonly<Record<string, unknown>>;
/**
 * `now` is an ISO time handed in by the caller, so that everything one call writes carries the
 * same time.
 */
type Call = (store: OfficeStore, employeeId: string, body: Body, now: string) => unknown;

/**
 * Ids come as numbers or as text, so 70001 and "70001" both give "70001". Anything else, such as
 * null or an object, gives "", which the callers treat as not given.
 */
const textOf = (value: unknown) =>
  typeof value === "string" || typeof value === "number" ? String(value) : "";

/**
 * A person can have several tasks in one request, for example as approver and later as reader. The
 * latest open one counts; if none is open, the latest closed one does, so that people still see
 * what they have dealt with.
 */
const taskOf = ({ tasks }: OfficeRequest, employeeId: string) =>
  tasks.findLast((task) => task.employeeId === employeeId && task.state === 0) ??
  tasks.findLast((task) => task.employeeId === employeeId);

/** People see only what they take part in. */
function requestOf({ state }: OfficeStore, employeeId: string, id: unknown): OfficeRequest {
  const name = textOf(id);
  const request = ownValue(state.requests, name);
  const isVisible = request && (request.creatorId === employeeId || taskOf(request, employeeId));
  // A hidden request gets the same answer as one that doesn't exist, so the answer doesn't tell
  // the two apart.
  if (!request || !isVisible) throw new Refusal(404, "No such request");
  return request;
}

const todoOf = (request: OfficeRequest, task: Task) => ({
  requestId: request.id,
  requestName: request.title,
  workflowId: request.workflowId,
  workflowName: workflowOf(request.workflowId).name,
  nodeId: request.nodeId,
  nodeName: nodeName(request),
  creatorName: employeeName(request.creatorId),
  state: task.state,
  receiveTime: task.receiveTime,
  operateTime: task.operateTime,
  deadline: request.deadline,
  revision: request.revision,
});

/**
 * Pages count from 1. A missing, zero or non-numeric value gives page 1 and ten items, and no page
 * holds more than 200. Page 2 of size 20 is `slice(20, 40)`, and a page past the end is empty.
 */
function pageOf<Item>(items: readonly Item[], { current, size }: Body): readonly Item[] {
  const [page, length] = [Math.max(1, Number(current) || 1), Math.min(200, Number(size) || 10)];
  return items.slice((page - 1) * length, page * length);
}

type OwnTodo = { readonly request: OfficeRequest; readonly task: Task };

/**
 * Gives one entry for each request the person has a task in, even if they have several there. The
 * list is kept in `lookups` and handed out again from there. Its entries refer to the live
 * objects, so a changed state shows at once, while a task added later shows only after the kept
 * list has gone.
 */
function ownTodos({ state, lookups }: OfficeStore, employeeId: string): readonly OwnTodo[] {
  const known = lookups.get(employeeId) as readonly OwnTodo[] | undefined;
  if (known) return known;
  const todos = Object.values(state.requests).flatMap((request) => {
    const task = taskOf(request, employeeId);
    return task ? [{ request, task }] : [];
  });
  lookups.set(employeeId, todos);
  return todos;
}

/**
 * The title sits deep in `searchParams`, and only its first entry counts. Apart from spaces at the
 * ends it must equal the whole title; without one, all open tasks match.
 */
const searchTodos: Call = (store, employeeId, { searchParams, customDisplayPage }) => {
  const terms = (searchParams as { formDatas?: { requestname?: { content?: unknown }[] } } | undefined)
    ?.formDatas?.requestname;
  const title = textOf(terms?.[0]?.content).trim();
  const found = ownTodos(store, employeeId).filter(
    ({ request, task }) => task.state === 0 && (title === "" || request.title.trim() === title),
  );
  return {
    total: found.length,
    displayData: pageOf(found, (customDisplayPage ?? {}) as Body).map(({ request, task }) => ({
      requestId: Number(request.id),
      requestname: request.title,
      workflowId: Number(request.workflowId),
      nodeid: request.nodeId,
      isremark: task.kind,
      userMasterId: employeeId,
      canSubmitRejectTransfer: true,
    })),
  };
};

/**
 * Lets a client ask what has changed since its last call. ISO times in UTC sort as text, and
 * `since` is included, so a change at that very moment is sent again and not missed. Without
 * `since` all times match. `state` has to be a number, as it is compared without conversion.
 */
const todoChanges: Call = (store, employeeId, { state, since, ...page }) => {
  const from = textOf(since);
  const found = ownTodos(store, employeeId)
    .filter(({ task }) => task.state === state && task.changeTime >= from)
    .toSorted((one, other) => (one.task.receiveTime < other.task.receiveTime ? -1 : 1));
  return {
    total: found.length,
    records: pageOf(found, page).map(({ request, task }) => todoOf(request, task)),
  };
};

const todoState: Call = (store, employeeId, { requestId }) => {
  const request = requestOf(store, employeeId, requestId);
  const task = taskOf(request, employeeId);
  // The creator gets past `requestOf` without having a task, so this needs its own check.
  if (!task) throw new Refusal(404, "No such task");
  return { todo: todoOf(request, task) };
};

/**
 * Leaves out `editableAt`, which `detail` turns into `editable` for the person who asks. Options
 * are stored as bare names, so each name also serves as its id. A field without options gets no
 * such key.
 */
function fieldOf(description: Field) {
  const { editableAt: _, options, ...field } = description;
  return { ...field, ...(options && { options: options.map((name) => ({ id: name, name })) }) };
}

const detail: Call = (store, employeeId, { requestId }) => {
  const request = requestOf(store, employeeId, requestId);
  const workflow = workflowOf(request.workflowId);
  const task = taskOf(request, employeeId);
  // Creators and people whose task is closed read the same details, but get no buttons and no
  // editable fields. A field is editable only for an open approval task (kind 0) at the step the
  // field names.
  const isPending = task?.state === 0;
  return {
    requestId: request.id,
    requestName: request.title,
    workflowId: workflow.id,
    workflowName: workflow.name,
    nodeId: request.nodeId,
    nodeName: nodeName(request),
    creatorName: employeeName(request.creatorId),
    createTime: request.createTime,
    isFinished: request.result !== undefined,
    ...(isPending && { isremark: task.kind }),
    formVersion: String(request.revision),
    fields: workflow.fields.map((field) => ({
      ...fieldOf(field),
      value: request.values[field.key],
      editable: isPending && task.kind === 0 && field.editableAt === request.nodeId,
      ...(request.pictures[field.key] && { files: request.pictures[field.key] }),
    })),
    tables: workflow.tables.map((table) => ({ ...table, rows: request.rows[table.key] ?? [] })),
    buttons: isPending ? buttonsOf(request, task) : [],
  };
};

const log: Call = (store, employeeId, { requestId, ...page }) => {
  // `toReversed` works on a copy, so page 1 starts with the newest entry while the stored log
  // keeps its order.
  const entries = requestOf(store, employeeId, requestId).log.toReversed();
  return {
    total: entries.length,
    requestLogList: pageOf(entries, page).map(({ employeeId: id, action, time, opinion }) => ({
      operatorName: employeeName(id),
      operateName: action,
      operateTime: time,
      remark: opinion,
    })),
  };
};

const definition: Call = (_store, _employeeId, { workflowId }) => {
  const workflow = workflows.find(({ id }) => id === textOf(workflowId));
  if (!workflow) throw new Refusal(404, "No such workflow");
  const { fields, tables, nodes } = workflow;
  // Steps are cut down to id and name, so the approvers' ids stay here.
  return {
    fields: fields.map(fieldOf),
    tables,
    nodes: nodes.map(({ id, name }) => ({ id, name })),
  };
};

const rejectNodes: Call = (store, employeeId, { requestId }) => {
  const request = requestOf(store, employeeId, requestId);
  const { nodes } = workflowOf(request.workflowId);
  // Only the steps before the current one can be returned to; at the third step these are the
  // first two. A finished request has an empty `nodeId`, for which `findIndex` gives -1. Without
  // `Math.max`, `slice(0, -1)` would then list all steps but the last.
  const passed = nodes.slice(
    0,
    Math.max(
      0,
      nodes.findIndex(({ id }) => id === request.nodeId),
    ),
  );
  // "start" is the id that `reject` takes to mean the sender.
  const start = { id: "start", name: `发起人（${employeeName(request.creatorId)}）` };
  return { records: [start, ...passed.map(({ id, name }) => ({ id, name }))] };
};

const nodeRules: Call = (store, employeeId, { requestId, action }) => {
  const request = requestOf(store, employeeId, requestId);
  // Only handed over here; putting the question to the person is up to the client.
  const question = action === "SUBMIT" ? workflowOf(request.workflowId).question?.(request) : undefined;
  return {
    canOperate: taskOf(request, employeeId)?.state === 0,
    ...(question && { confirmation: question }),
  };
};

/**
 * Looks for requests of the same workflow among those the person has a task in. An empty `query`
 * matches every title, because each string includes "". At most 50 go out.
 */
const related: Call = (store, employeeId, { requestId, query }) => {
  const request = requestOf(store, employeeId, requestId);
  const text = textOf(query).trim();
  const records = ownTodos(store, employeeId)
    .map((each) => each.request)
    .filter(({ id, workflowId }) => id !== request.id && workflowId === request.workflowId)
    .filter(({ title }) => title.includes(text));
  return {
    records: records.slice(0, 50).map((each) => ({
      requestId: each.id,
      requestName: each.title,
      workflowName: workflowOf(each.workflowId).name,
      finishTime: each.finishTime,
      result: each.result === undefined ? "审批中" : each.result === "APPROVED" ? "已通过" : "已退回",
    })),
  };
};

function finishTask(task: Task, now: string, state: 1 | 2 = 1): void {
  task.state = state;
  task.changeTime = now;
  if (state === 1) task.operateTime = now;
}

const newTask = (employeeId: string, kind: Task["kind"], nodeId: string, now: string): Task => ({
  employeeId,
  kind,
  nodeId,
  state: 0,
  receiveTime: now,
  changeTime: now,
});

/** Who hasn't approved yet no longer can; readers and advisers keep their tasks. */
function moveTo(request: OfficeRequest, nodeId: string, now: string): void {
  // Has to come before the new task is added, or that one would be closed as well.
  for (const task of request.tasks) if (task.state === 0 && task.kind === 0) finishTask(task, now, 2);
  request.nodeId = nodeId;
  const node = workflowOf(request.workflowId).nodes.find(({ id }) => id === nodeId);
  if (node) request.tasks.push(newTask(node.approverId, 0, nodeId, now));
}

function finish(request: OfficeRequest, result: "APPROVED" | "REJECTED", now: string): void {
  // The empty id matches no step, so the open approvals are closed and no new one is added.
  moveTo(request, "", now);
  request.result = result;
  request.finishTime = now;
}

function reject(request: OfficeRequest, { rejectType, rejectNodeId }: Body, now: string): void {
  const { nodes } = workflowOf(request.workflowId);
  const at = nodes.findIndex(({ id }) => id === request.nodeId);
  // Type 2 returns to the named step, type 0 goes back one, and any other goes to the sender. At
  // the first step type 0 reads `nodes[-1]`, which is undefined and ends the request as well.
  const target = rejectType === 2 ? textOf(rejectNodeId) : rejectType === 0 ? nodes[at - 1]?.id : "start";
  if (rejectType === 3 || target === undefined || target === "start") return finish(request, "REJECTED", now);
  // Only an earlier step will do. The check stands before `moveTo`, so a refusal leaves the
  // request as it was.
  if (!nodes.slice(0, at).some(({ id }) => id === target)) throw new Refusal(400, "No such step");
  moveTo(request, target, now);
}

/** Gives the steps to choose from when the sender hasn't chosen one. */
function submit(request: OfficeRequest, { submitTargetId }: Body, now: string): object | undefined {
  const { nodes, choosesNext } = workflowOf(request.workflowId);
  const at = nodes.findIndex(({ id }) => id === request.nodeId);
  // The step that the first approver chooses is the last one.
  const following = choosesNext && at > 0 ? [] : nodes.slice(at + 1);
  const chosen = textOf(submitTargetId);
  // Nothing has changed at this point. The client sends the operation again with `submitTargetId`,
  // and a single following step is taken without asking.
  if (choosesNext && following.length > 1 && !chosen)
    return { next: "SELECT_TARGET", targets: following.map(({ id, name }) => ({ id, name })) };
  // With steps A, B and C and a free choice at A, choosing C skips B. Without a choice the next
  // step in order is taken, and when none follows the request is approved.
  const next = chosen ? following.find(({ id }) => id === chosen) : following[0];
  if (chosen && !next) throw new Refusal(400, "No such step");
  if (next) moveTo(request, next.id, now);
  else finish(request, "APPROVED", now);
  return undefined;
}

/**
 * One bad field refuses the whole set. An unknown name finds no field, so its step is undefined
 * and it is refused like a field of another step.
 */
function editsOf({ workflowId, nodeId }: OfficeRequest, { fieldValues }: Body): Record<string, string> {
  const edits = Object.entries((fieldValues ?? {}) as Body);
  const { fields } = workflowOf(workflowId);
  if (edits.some(([name]) => fields.find(({ key }) => key === name)?.editableAt !== nodeId))
    throw new Refusal(400, "The field can't be changed here");
  return Object.fromEntries(edits.map(([name, value]) => [name, textOf(value)]));
}

/** Changes nothing if it throws or gives a choice. */
function perform(request: OfficeRequest, task: Task, body: Body, now: string): object | undefined {
  const recipients = Array.isArray(body["recipientIds"]) ? body["recipientIds"].map(textOf) : [];
  if (recipients.some((id) => !employees.some((employee) => employee.id === id)))
    throw new Refusal(400, "No such person");
  const sendTo = (kind: Task["kind"]) =>
    request.tasks.push(...recipients.map((id) => newTask(id, kind, request.nodeId, now)));
  // Worked out before the action, because a submission changes `nodeId` and the fields would then
  // be compared with the wrong step. They are written only after the action has gone through.
  const edits = editsOf(request, body);
  switch (body["action"]) {
    case "SUBMIT": {
      const choice = submit(request, body, now);
      if (choice) return choice;
      break;
    }
    case "REJECT":
      reject(request, body, now);
      break;
    case "TRANSFER":
      sendTo(0);
      break;
    case "ADD_REVIEW":
      sendTo(10);
      break;
    case "CC":
      sendTo(60);
      break;
  }
  Object.assign(request.values, edits);
  // Moving on has closed it with the others that waited at this step.
  if (["SUBMIT", "REJECT", "TRANSFER", "CONSUL_REPLY"].includes(body["action"] as string))
    finishTask(task, now);
  return undefined;
}

const operate: Call = (store, employeeId, body, now) => {
  const { operations } = store.state;
  const operationId = textOf(body["operationId"]);
  if (!operationId) throw new Refusal(400, "The operation's id is missing");
  // A call repeated with the same id gets the stored outcome and does nothing again. Both
  // "REJECTED" and "CANCELLED" give `success: false`.
  const known = ownValue(operations, operationId);
  if (known) return { success: known === "ACCEPTED" };
  const request = requestOf(store, employeeId, body["requestId"]);
  const task = taskOf(request, employeeId);
  // The buttons are worked out anew from the request as it is now, so a button that was on offer
  // earlier doesn't count.
  const button =
    task?.state === 0 &&
    buttonsOf(request, task).find((each) => "id" in each && each.id === body["buttonId"]);
  // If the form was read at revision 4 and someone has commented since, the request is at 5 and
  // "4" is refused. The person has to read it again first.
  const isCurrent = textOf(body["formVersion"]) === String(request.revision);
  if (!button || !isCurrent || !("type" in button) || button.type !== body["action"]) {
    // The refusal is kept under the id too, so another attempt needs a new id.
    operations[operationId] = "REJECTED";
    store.save();
    return { success: false };
  }
  // If this throws or gives a choice, nothing is stored under the operation's id, so the client
  // can send the same id again.
  const choice = perform(request, task, body, now);
  if (choice) return { data: choice };
  record(request, employeeId, "name" in button ? String(button.name) : "", textOf(body["remark"]), now);
  operations[operationId] = "ACCEPTED";
  store.save();
  return { success: true };
};

/**
 * The higher revision puts forms read before it out of date. Saving is left to the callers, which
 * may have more to write first.
 */
function record(request: OfficeRequest, employeeId: string, action: string, opinion: string, now: string) {
  request.revision += 1;
  request.log.push({ employeeId, action, time: now, opinion });
}

/** An operation that never came is cancelled, so that it can't come later. */
const operationResult: Call = (store, _employeeId, { operationId }) => {
  const { operations } = store.state;
  const id = textOf(operationId);
  // `operate` looks the id up before all else, so a late arrival finds "CANCELLED" and changes
  // nothing.
  if (!Object.hasOwn(operations, id)) {
    operations[id] = "CANCELLED";
    store.save();
  }
  return { result: operations[id] };
};

const markRead: Call = (store, employeeId, body, now) => {
  const [entry] = (Array.isArray(body["entries"]) ? body["entries"] : []) as Body[];
  const request = requestOf(store, employeeId, entry?.["requestId"]);
  const task = taskOf(request, employeeId);
  // Only an open copy (kind 60) is closed and logged. In any other case the answer is still a
  // success, so a repeated call adds no second entry.
  if (task?.kind === 60 && task.state === 0) {
    finishTask(task, now);
    record(request, employeeId, "已阅", "", now);
    store.save();
  }
  return { success: true };
};

/**
 * Anyone who can see the request may comment, without an open task. The revision rises here as
 * well.
 */
const comment: Call = (store, employeeId, { requestId, remark }, now) => {
  if (!textOf(remark).trim()) throw new Refusal(400, "The text is missing");
  record(requestOf(store, employeeId, requestId), employeeId, "批注", textOf(remark), now);
  store.save();
  return { success: true };
};

/** The answers of these calls are wrapped in `data`. */
export const queries: Readonly<Record<string, Call>> = {
  "/api/hrm/current-user": (_store, userId) => ({ userId, userName: employeeName(userId) }),
  "/api/workflow/todo/search": searchTodos,
  "/api/workflow/todo/changes": todoChanges,
  "/api/workflow/todo/state": todoState,
  "/api/workflow/request/detail": detail,
  "/api/workflow/request/log": log,
  "/api/workflow/request/node-rules": nodeRules,
  "/api/workflow/request/operation-result": operationResult,
  "/api/workflow/request/reject-nodes": rejectNodes,
  "/api/workflow/request/related": related,
  "/api/workflow/definition": definition,
};

/**
 * These answers go out as they are, with their own `success` or `data`.
 */
export const actions: Readonly<Record<string, Call>> = {
  "/api/workflow/request/comment": comment,
  "/api/workflow/request/operate": operate,
  "/api/workflow/request/read": markRead,
};
