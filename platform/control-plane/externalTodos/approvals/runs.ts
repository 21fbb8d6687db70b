import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type { OstrelTodo } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import {
  INFLUENCE,
  type AutoApprovalEntry,
  type AutoApprovalScanSummary,
  type RequirementJudgment,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { UNKNOWN_OUTCOME } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { boundedString } from "@corvane/client-sdk/validation/schemas.ts";
import { createTranslator } from "@corvane/localization";
import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { agentDirectory, type Member } from "../../agents/services.ts";
import {
  recordAudit,
  requireAllowed,
  requireNotFrozen,
  WORKSPACE_FROZEN,
} from "../../governance/services.ts";
import { askModel, MODEL_REQUIRED } from "../../models/askModel.ts";
import { findOffering } from "../../models/offerings.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { applicationTable, isServed } from "../applications.ts";
import { asKeltMember, type MemberEngine } from "../keltEngine.ts";
import { findMembership } from "../../workspaces/membership.ts";
import { getTodo, isBackAtStep, pendingTodos, storeTodos } from "../todos.ts";
import { combineJudgments, judge, type Judge, type Judgment } from "./judgments.ts";
import {
  changeRun,
  findAdministration,
  findRunOf,
  findSettings,
  runTable,
  settingsTable,
  type JudgingAgent,
  type RunFields,
  type StoredRun,
  type StoredSettings,
} from "./store.ts";

const MAX_SCANNED = 200;
const SENDING = "DISPATCHING";
const SESSION_EXPIRED = "OSTREL_KELT_AUTH_EXPIRED";
const INTERRUPTED = "AUTO_APPROVAL_INTERRUPTED";
const DISABLED = "AUTO_APPROVAL_DISABLED";

/** They end a whole scan. What they kept from being judged is judged by the next one. */
const PASSING_FAILURES: ReadonlySet<string | undefined> = new Set([
  SESSION_EXPIRED,
  "OSTREL_KELT_PLATFORM_UNREACHABLE",
  INTERRUPTED,
  DISABLED,
  WORKSPACE_FROZEN,
  MODEL_REQUIRED,
]);

/** One form may also be too much for a model, so the scan goes on with the others. */
const MODEL_OUTAGE =
  /^MODEL_PROVIDER_(?:UNREACHABLE|QUOTA_EXCEEDED|BALANCE_EMPTY|AUTHENTICATION_FAILED|NOT_CONFIGURED|MODEL_NOT_AVAILABLE)$/;

/** Nothing was judged, so the next scan tries it again. */
const isUnjudged = ({ status, code = "" }: StoredRun) =>
  status === "FAILED" && (PASSING_FAILURES.has(code) || MODEL_OUTAGE.test(code));

type Decision = "APPROVE" | "REJECT";

const codeOf = (failure: unknown): string =>
  failure instanceof Error && /^[A-Z][A-Z0-9_]{2,100}$/.test(failure.message)
    ? failure.message
    : "AUTO_APPROVAL_FAILED";

/** Administrators end it for an application or with all outside to-dos, and stop it by freezing the workspace. */
function requireRunning(plane: ControlPlane, caller: WorkspaceCaller, applicationId: string): void {
  const application = applicationTable.find(plane, caller, applicationId);
  const isOn = application && isServed(plane, application);
  if (!isOn || !findAdministration(plane, caller, applicationId)?.enabled) throw new ApiError(409, DISABLED);
  requireNotFrozen(plane, caller.workspaceId);
}

const AGENT_UNAVAILABLE = "AUTO_APPROVAL_AGENT_UNAVAILABLE";

/** The agent as it is now. */
export function readAgent(plane: ControlPlane, member: Member, agentId: string): JudgingAgent {
  try {
    // Administrators name it for everybody.
    const { instructions, model } = plane.service(agentDirectory).delegatedProfile(member, agentId);
    return { instructions, ...(model && { model }) };
  } catch (failure) {
    throw failure instanceof ApiError ? new ApiError(409, AGENT_UNAVAILABLE) : failure;
  }
}

/** The agent that administrators have named for an application's to-dos, as they know it. */
export function judgeFor(plane: ControlPlane, caller: WorkspaceCaller, applicationId: string): Judge {
  const { agentId, agent } = findAdministration(plane, caller, applicationId) ?? {};
  if (!agentId) throw new ApiError(409, "AUTO_APPROVAL_AGENT_NOT_BOUND");
  // It may be archived by now.
  readAgent(plane, caller, agentId);
  if (!agent) throw new ApiError(409, AGENT_UNAVAILABLE);
  const { instructions, model } = agent;
  const offering = model && findOffering(plane, caller, "CHAT", model.provider, model.model);
  if (model && !offering) throw new ApiError(409, AGENT_UNAVAILABLE);
  return { instructions, model: offering };
}

/** Works at the platform in the member's name; their desktop must have shared its login. */
export async function asMember<Result>(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  applicationId: string,
  work: (engine: MemberEngine) => Promise<Result>,
): Promise<Result> {
  const { tenantId, workspaceId, actorId } = caller;
  const member = { tenantId, workspaceId, actorId, applicationId };
  const result = await asKeltMember(plane, member, async (engine) => ({ value: await work(engine) })).catch(
    (failure: unknown) => {
      const code = codeOf(failure);
      if (code === SESSION_EXPIRED) return undefined;
      throw code.startsWith("OSTREL_KELT_") ? new ApiError(502, code) : failure;
    },
  );
  if (!result) throw new ApiError(409, "AUTO_APPROVAL_SESSION_REQUIRED");
  return result.value;
}

const scopeFor = (
  { tenantId, workspaceId, actorId }: WorkspaceCaller,
  { id }: MemberEngine["application"],
) => ({
  tenantId,
  workspaceId,
  actorId,
  applicationId: id,
});

/** A judgment with what it was made on. */
type JudgedForm = Judgment & Pick<RunFields, "formVersion" | "amount" | "opinion">;

export async function judgeTodo(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { engine, application }: MemberEngine,
  entries: readonly AutoApprovalEntry[],
  todo: OstrelTodo,
  nodeId?: string,
): Promise<JudgedForm> {
  const evidence = await engine.workflowEvidence(scopeFor(caller, application), application, todo);
  // It has moved on since it was fetched, and a rule for one step says nothing about the next.
  if (nodeId !== undefined && evidence.nodeId !== nodeId) throw new Error("OSTREL_KELT_FORM_CHANGED");
  const judgeOfAll = judgeFor(plane, caller, application.id);
  const judged = await Promise.all(
    entries.map(async (entry) => ({
      entry,
      ...(await judge(plane, caller, judgeOfAll, entry, evidence)),
    })),
  );
  const { formVersion, amount } = evidence;
  return { ...combineJudgments(judged), formVersion, amount };
}

/** The platform has carried the run's action out. */
async function recordDecision(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { engine, application }: MemberEngine,
  run: StoredRun,
): Promise<StoredRun> {
  const todo = getTodo(plane, caller, run.todoId);
  const scope = scopeFor(caller, application);
  plane.transaction(() =>
    recordAudit(plane, caller, {
      action: run.action === "APPROVE" ? "external-todo.approved" : "external-todo.rejected",
      targetType: "external-todo",
      targetId: todo.id,
      targetDisplayName: todo.title,
      riskLevel: "MEDIUM",
      runId: run.id,
    }),
  );
  await engine
    .synchronizeWorkflowTodo(scope, application, todo, async (items) =>
      storeTodos(plane, scope, application.id, items, new Date(plane.now()).toISOString()),
    )
    // The next fetch brings it up to date.
    .catch(() => undefined);
  return changeRun(plane, run, {
    status: "SUCCEEDED",
    code: "",
    finishedAt: new Date(plane.now()).toISOString(),
  });
}

/**
 * Acts once. A lost response leaves the run "UNKNOWN": it is neither repeated nor reported as done. Throws what
 * has kept anything from being sent.
 */
async function act(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  member: MemberEngine,
  run: StoredRun,
  decision: Decision,
): Promise<StoredRun> {
  const { engine, application } = member;
  const todo = getTodo(plane, caller, run.todoId);
  const scope = scopeFor(caller, application);
  const action = decision === "APPROVE" ? "SUBMIT" : "REJECT";
  const allowed = findAdministration(plane, caller, application.id)?.allowedActions ?? [];
  const operationId = randomUUID();
  let sent: StoredRun;
  try {
    requireRunning(plane, caller, application.id);
    if (!allowed.includes(action)) throw new ApiError(403, "AUTO_APPROVAL_ACTION_DENIED");
    requireAllowed(plane, caller, {
      capability: "todo.decide",
      resourceType: "external-todo",
      resourceId: todo.id,
    });
    // Stored before it is sent: whatever ends the control plane now leaves an unknown outcome, and says so.
    sent = changeRun(plane, run, { status: SENDING, action: decision, operationId });
    const operation = {
      action,
      opinion: run.opinion,
      recipientIds: [],
      agentId: "",
      rejectType: 1,
      rejectNodeId: "",
      submitTargetId: "",
      fieldValues: {},
      // A run that names no form is too old to decide.
      formVersion: run.formVersion ?? "",
    } as const;
    const result = await engine.processWorkflowForAgent(
      scope,
      application,
      todo,
      operation,
      true,
      operationId,
    );
    if (!result.completed) throw new Error("AUTO_APPROVAL_CHOICE_REQUIRED");
  } catch (failure) {
    const code = codeOf(failure);
    const status = code === UNKNOWN_OUTCOME ? "UNKNOWN" : "FAILED";
    const finishedAt = new Date(plane.now()).toISOString();
    const failed = changeRun(plane, run, { status, code, finishedAt });
    if (PASSING_FAILURES.has(code)) throw failure;
    return failed;
  }
  return recordDecision(plane, caller, member, sent);
}

/** Where a response was lost, the platform can still tell what came of the action. */
export async function settleUnknownRun(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  run: StoredRun,
): Promise<void> {
  const { operationId, applicationId, todoId } = run;
  if (operationId === undefined) return;
  await asMember(plane, caller, applicationId, async (member) => {
    const { engine, application } = member;
    const todo = getTodo(plane, caller, todoId);
    const outcome = await engine.workflowOutcome(
      scopeFor(caller, application),
      application,
      todo,
      operationId,
    );
    if (outcome === "ACCEPTED") return recordDecision(plane, caller, member, run);
    const code = outcome === "REJECTED" ? "OSTREL_KELT_OPERATION_REJECTED" : INTERRUPTED;
    return changeRun(plane, run, { status: "FAILED", code });
  });
}

const isWarning = ({ requirementId }: RequirementJudgment) => requirementId === INFLUENCE;

/** An applicant may have taken the sentence back by now, which the member should still know of. */
const withWarningOf = (asked: StoredRun, judgments: readonly RequirementJudgment[]) =>
  judgments.some(isWarning) ? judgments : [...judgments, ...asked.judgments.filter(isWarning)];

const SENT_BACK = "sent-back";

/** Somebody wants the member to look at it again. What the rules have rejected comes back amended, and is judged anew. */
function isSentBack(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id: todoId, nodeId }: ExternalTodo,
): boolean {
  if (!isBackAtStep(plane, todoId)) return false;
  const where = { todoId, status: "SUCCEEDED" } as const;
  const [last] = runTable.list(plane, caller, { where, descending: true }, 1);
  return last?.action !== "REJECT" || last.nodeId !== nodeId;
}

interface TodoTask {
  readonly todo: ExternalTodo;
  readonly entries: readonly AutoApprovalEntry[];
  /** The run that has left this step to the member. */
  readonly asked: StoredRun | undefined;
  readonly unjudged: StoredRun | undefined;
  readonly isWanted: () => boolean;
}

async function runTodo(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  member: MemberEngine,
  { todo, entries, asked, unjudged, isWanted }: TodoTask,
): Promise<StoredRun> {
  const fields: RunFields = {
    actorId: caller.actorId,
    applicationId: todo.applicationId,
    todoId: todo.id,
    sourceVersion: todo.sourceVersion,
    entryId: entries.map(({ id }) => id).join(),
    title: todo.title,
    workflowTypeId: todo.workflowTypeId,
    ...(todo.workflowTypeName && { workflowName: todo.workflowTypeName }),
    ...(todo.nodeId && { nodeId: todo.nodeId }),
    status: "RUNNING",
    startedAt: new Date(plane.now()).toISOString(),
    judgments: [],
    opinion: "",
  };
  // A long outage would otherwise fill the record with tries. What was once sent stays there.
  const run =
    unjudged && unjudged.operationId === undefined
      ? changeRun(plane, unjudged, { ...fields, code: "", finishedAt: "" })
      : runTable.create(plane, caller, "AutoApprovalRunStarted", fields);
  let judged: JudgedForm;
  try {
    judged = await judgeTodo(plane, caller, member, entries, todo, todo.nodeId);
    if (isSentBack(plane, caller, todo)) {
      const text = createTranslator(caller.locale)("autoApproval.sentBack");
      const reason = { requirementId: SENT_BACK, text, result: "HUMAN" } as const;
      judged = { ...judged, judgment: "HUMAN", judgments: [...judged.judgments, reason] };
    }
    if (asked) judged = { ...judged, judgment: "HUMAN", judgments: withWarningOf(asked, judged.judgments) };
  } catch (failure) {
    const code = codeOf(failure);
    const failed = changeRun(plane, run, {
      status: "FAILED",
      code,
      finishedAt: new Date(plane.now()).toISOString(),
    });
    if (PASSING_FAILURES.has(code)) throw failure;
    return failed;
  }
  const { judgment } = judged;
  // A model takes its time, in which the member may have changed the rule or switched it off.
  if (!isWanted())
    return changeRun(plane, run, {
      ...judged,
      status: "FAILED",
      code: INTERRUPTED,
      finishedAt: new Date(plane.now()).toISOString(),
    });
  if (judgment === "HUMAN") return changeRun(plane, run, { ...judged, status: "AWAITING_INPUT" });
  if (judgment === "NO_MATCH")
    return changeRun(plane, run, {
      ...judged,
      status: "SKIPPED",
      finishedAt: new Date(plane.now()).toISOString(),
    });
  return act(plane, caller, member, changeRun(plane, run, judged), judgment);
}

const entriesFor = ({ entries }: StoredSettings, { workflowTypeId, nodeId, nodeName }: ExternalTodo) =>
  entries.filter(
    ({ workflows, workflowEnabled, nodes }) =>
      workflowEnabled &&
      workflows.some(({ id }) => id === workflowTypeId) &&
      (nodes.length === 0 ||
        nodes.some(({ id, name }) => (nodeId === undefined ? name === nodeName : id === nodeId))),
  );

/** The newest run that has left a to-do's present step to the member, whose it stays. */
const findAsked = (plane: ControlPlane, caller: WorkspaceCaller, { id: todoId, nodeId }: ExternalTodo) =>
  runTable
    .list(plane, caller, { where: { todoId, judgment: "HUMAN" }, descending: true })
    .find((run) => run.nodeId === nodeId);

/** The to-do has been decided on, or is another one by now, which the next scan judges. */
function isOutdated(plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun): boolean {
  try {
    const { isRemark, sourceVersion } = getTodo(plane, caller, run.todoId);
    return isRemark !== TODO_PENDING || sourceVersion !== run.sourceVersion;
  } catch (failure) {
    if (failure instanceof ApiError) return true;
    throw failure;
  }
}

const closeQuestion = (plane: ControlPlane, run: StoredRun) =>
  changeRun(plane, run, { status: "CANCELLED", finishedAt: new Date(plane.now()).toISOString() });

function closeOldQuestions(plane: ControlPlane, caller: WorkspaceCaller, applicationId: string): void {
  const where = { actorId: caller.actorId, applicationId, status: "AWAITING_INPUT" };
  for (const run of runTable.list(plane, caller, { where }, MAX_SCANNED))
    if (isOutdated(plane, caller, run)) closeQuestion(plane, run);
}

/** One at a time for each member and application. */
const scanning = new WeakMap<object, Set<string>>();

export async function scan(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  settings: StoredSettings,
): Promise<AutoApprovalScanSummary> {
  const { applicationId, id } = settings;
  const running = scanning.get(plane.database) ?? new Set();
  scanning.set(plane.database, running);
  if (running.has(id)) throw new ApiError(409, "AUTO_APPROVAL_SCAN_RUNNING");
  running.add(id);
  try {
    requireRunning(plane, caller, applicationId);
    judgeFor(plane, caller, applicationId);
    closeOldQuestions(plane, caller, applicationId);
    const entriesNow = (todo: ExternalTodo) => {
      const now = findSettings(plane, caller, { actorId: settings.actorId, applicationId });
      const isOn =
        now?.enabled &&
        findAdministration(plane, caller, applicationId)?.enabled &&
        findMembership(plane, caller, caller.workspaceId);
      return isOn ? entriesFor(now, todo) : [];
    };
    const summary = await asMember(plane, caller, applicationId, async (member) => {
      const results = { total: 0, approved: 0, rejected: 0, unapproved: 0, unmatched: 0 };
      for await (const todo of pendingTodos(plane, caller, applicationId)) {
        if (results.total === MAX_SCANNED) break;
        // Most of thousands have no rule. A new one is tried in a scan of its own.
        if (entriesFor(settings, todo).length === 0) continue;
        const entries = entriesNow(todo);
        if (entries.length === 0) continue;
        const unjudged = findRunOf(plane, caller, { todoId: todo.id, sourceVersion: todo.sourceVersion });
        if (unjudged && !isUnjudged(unjudged)) continue;
        const asked = findAsked(plane, caller, todo);
        if (asked?.isMembers) continue;
        const isWanted = () => isDeepStrictEqual(entriesNow(todo), entries);
        const run = await runTodo(plane, caller, member, { todo, entries, asked, unjudged, isWanted });
        results.total += 1;
        if (run.status === "SUCCEEDED") results[run.action === "APPROVE" ? "approved" : "rejected"] += 1;
        else results[run.status === "SKIPPED" ? "unmatched" : "unapproved"] += 1;
      }
      return results;
    });
    const finishedAt = new Date(plane.now()).toISOString();
    const write = { id, tag: null, eventType: "AutoApprovalScanned" };
    settingsTable.update(plane, caller, write, { lastScan: { ...summary, finishedAt } });
    return summary;
  } finally {
    running.delete(id);
  }
}

const answerSchema = z.lazy(() =>
  z.object({ decision: z.enum(["APPROVE", "REJECT", "END", "UNCLEAR"]), reason: boundedString(1000) }),
);

/** What the button for it sends, in whichever language. No model may take that for an approval. */
const isEnd = (response: string): boolean =>
  supportedLocales.some(
    (locale) => createTranslator(locale)("autoApproval.confirmEndResponse") === response.trim(),
  );

/**
 * Which decision an answer names. The model gets the member's words alone: others have written the request, and
 * what was judged of it.
 */
async function readAnswer(plane: ControlPlane, caller: WorkspaceCaller, run: StoredRun, answer: string) {
  const asked = run.judgments.filter(
    ({ requirementId, result }) => requirementId !== INFLUENCE && result === "HUMAN",
  );
  const prompt = [
    "Somebody was asked whether to approve an office request, and answered. Which decision does the answer name? APPROVE, REJECT, END if they want to decide on it themselves or end the automatic handling, UNCLEAR if it names none of these clearly. They had also noted down questions of their own: an answer to one of them names a decision only if it leaves no doubt.",
    'Respond with JSON only: {"decision": "APPROVE" | "REJECT" | "END" | "UNCLEAR", "reason": text}',
    JSON.stringify({ ownQuestions: asked.map(({ text }) => text), answer }),
  ].join("\n\n");
  const { decision } = await askModel(plane, caller, { prompt, schema: answerSchema });
  if (decision === "UNCLEAR") throw new ApiError(409, "AUTO_APPROVAL_ANSWER_UNCLEAR");
  return decision;
}

/** The member's own words decide. Fails unless the platform has carried out what they say. */
export async function answerQuestion(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  requestId: string,
  response: string,
): Promise<void> {
  const run = runTable.get(plane, caller, requestId);
  if (run.actorId !== caller.actorId) throw new ApiError(404, "AUTO_APPROVAL_RUN_NOT_FOUND");
  if (run.status !== "AWAITING_INPUT") throw new ApiError(409, "AUTO_APPROVAL_QUESTION_CLOSED");
  const isLeftToMember = isEnd(response);
  if (!isLeftToMember) requireRunning(plane, caller, run.applicationId);
  if (isOutdated(plane, caller, run)) {
    closeQuestion(plane, run);
    throw new ApiError(409, "AUTO_APPROVAL_QUESTION_CLOSED");
  }
  const decision = isLeftToMember ? "END" : await readAnswer(plane, caller, run, response);
  const now = new Date(plane.now()).toISOString();
  const claimed = plane.transaction(() => {
    // Another answer may have been quicker.
    if (runTable.get(plane, caller, requestId).status !== "AWAITING_INPUT")
      throw new ApiError(409, "AUTO_APPROVAL_QUESTION_CLOSED");
    const isOver = decision === "END";
    return changeRun(
      plane,
      run,
      isOver
        ? { status: "CANCELLED", finishedAt: now, isMembers: true }
        : { status: "CLAIMED", opinion: response },
    );
  });
  if (decision === "END") return;
  let decided: StoredRun;
  try {
    decided = await asMember(plane, caller, run.applicationId, (member) =>
      act(plane, caller, member, claimed, decision),
    );
  } catch (failure) {
    // Nothing was sent: the question stands until the member can be answered for.
    if (["CLAIMED", "FAILED"].includes(runTable.get(plane, caller, requestId).status))
      changeRun(plane, run, { status: "AWAITING_INPUT", opinion: run.opinion, code: "", finishedAt: "" });
    throw failure;
  }
  if (decided.status !== "SUCCEEDED") throw new ApiError(409, decided.code ?? "AUTO_APPROVAL_FAILED");
}

/** An answer holds for one form. Questions from before forms were noted would refuse theirs, so they are asked anew. */
export function renewFormlessQuestions({ sql }: ControlPlane): void {
  sql.run`UPDATE auto_approval_settings SET data = json_remove(data, '$.nextScanAt')`;
  sql.run`UPDATE auto_approval_runs
    SET data = json_set(data, '$.status', 'FAILED', '$.code', ${INTERRUPTED})
    WHERE data ->> '$.status' = 'AWAITING_INPUT' AND data -> '$.formVersion' IS NULL`;
}

/** After a restart: what was being sent has an unknown outcome, and what was being judged is judged again. */
export function settleInterruptedRuns(plane: ControlPlane): void {
  plane.sql.run`UPDATE auto_approval_runs SET data = json_set(data, '$.status', 'UNKNOWN')
    WHERE data ->> '$.status' = ${SENDING}`;
  plane.sql.run`UPDATE auto_approval_runs
    SET data = json_set(data, '$.status', 'FAILED', '$.code', 'AUTO_APPROVAL_INTERRUPTED')
    WHERE data ->> '$.status' IN ('RUNNING', 'CLAIMED')`;
}
