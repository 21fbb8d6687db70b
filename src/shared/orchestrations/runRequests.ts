/*
 * Declares the calls that start runs, page through them, debug them and answer what their nodes
 * are waiting for. Fields that several calls share are defined once and reused, and the readers
 * above the table check attachments, page requests and test case drafts. Each reader refuses the
 * whole payload at the first value that doesn't fit. The resulting runRequests object is plain and
 * becomes callable as part of the orchestrations group that spreads it.
 */
import type { ApprovalRecord } from "@corvane/client-sdk/executions/records.ts";
import {
  MAX_RUN_ATTACHMENT_BYTES,
  MAX_RUN_ATTACHMENTS,
  type ManualRunAttachment,
} from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { NumberedOrchestrationPage } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type {
  OrchestrationAssertionReport,
  OrchestrationCallback,
  OrchestrationLoopIteration,
  OrchestrationRunDebugUpdate,
  OrchestrationRunDebugView,
  OrchestrationRunEventPage,
  OrchestrationRunPage,
  HeldLocalMcpCall,
  OrchestrationRunPageRequest,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import {
  ORCHESTRATION_RUN_STATUSES,
  type OrchestrationDebugNodeState,
  type OrchestrationRun,
} from "@corvane/client-sdk/orchestrations/records.ts";
import { isOneOf, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  flag,
  integer,
  namedRequest,
  oneOf,
  optional,
  orNull,
  parsed,
  record,
  recordReader,
  request,
  spread,
  text,
} from "../ipc/contract.ts";
import { readBytes, readField, readNumber, readRecord, readString, refusePayload } from "../ipc/payload.ts";
import { bounded, page, pageSize, uuids } from "./governanceRequests.ts";
import { readOrchestrationListFilter } from "./listFields.ts";
import { readJsonRecord } from "./payloadFields.ts";

/**
 * Here limit takes the place of pageSize, and the other fields stay those of the run page request.
 */
export type WorkspaceRunPageRequest = Omit<OrchestrationRunPageRequest, "pageSize"> & {
  /** From 1 to 100. */
  readonly limit: number;
};

/**
 * Has the same four fields that loadLoopRuns spreads into its payload, so the two have to change
 * together.
 */
export interface LoopRunQuery {
  readonly runId: string;
  readonly nodeId: string;
  readonly page: number;
  readonly pageSize: number;
}

export interface OrchestrationDebugSnapshot {
  readonly run: OrchestrationRun;
  /** Secrets in it are masked. */
  readonly bindings: ValueRecord;
  readonly nodes: readonly OrchestrationDebugNodeState[];
}

/**
 * Both the DebugControl type and the check in controlDebugRun come from this list, so a control
 * added here is known to both.
 */
const DEBUG_CONTROLS = ["step", "skip-node", "retry-node"] as const;
export type DebugControl = (typeof DEBUG_CONTROLS)[number];

const workspace = text("workspaceId");
const orchestration = text("orchestrationId");
const run = text("runId");
const node = text("nodeId");
const locale = oneOf("locale", supportedLocales);
/**
 * Optional when a run is started or controlled. The request that resolves a node's input has a
 * required requestId of its own and doesn't use this field.
 */
const requestId = optional(text("requestId"));
/**
 * Reads a bounded JSON record and sets no depth of its own. The inputs of startNodeRun go through
 * readRecord instead.
 */
const json = <const Key extends string>(key: Key) =>
  argument(key, (payload, name) => readJsonRecord(payload, name));
/**
 * For the run page of one orchestration, where it may be null. The workspace's page checks its
 * status in readWorkspaceRunPageRequest.
 */
const status = oneOf("status", ORCHESTRATION_RUN_STATUSES);

const records = <const Key extends string>(key: Key) =>
  argument(key, (payload, name): readonly ValueRecord[] => {
    const list = readField(payload, name);
    // Only makes sure that each entry is a record and leaves its contents unchecked. An empty list
    // passes.
    return Array.isArray(list) && list.every(isRecord) ? list : refusePayload();
  });

/**
 * The byte limit holds for each attachment by itself, not for their sum.
 */
const readAttachment = recordReader(
  text("key"),
  text("fileName"),
  text("mediaType"),
  argument("bytes", (payload, key) => readBytes(payload, key, false, MAX_RUN_ATTACHMENT_BYTES)),
);

export function readManualRunAttachments(value: unknown): readonly ManualRunAttachment[] {
  // The count is tested before any bytes are read. Array.from also hands a hole in the array to
  // the reader, as undefined, where map would skip it.
  return Array.isArray(value) && value.length <= MAX_RUN_ATTACHMENTS
    ? Array.from(value, readAttachment)
    : refusePayload();
}

/** Only the request's own keys, each of which but `limit` may be absent or empty. */
export function readWorkspaceRunPageRequest(value: unknown): WorkspaceRunPageRequest {
  const given = readRecord(value);
  // The one field that has to be there. Both 1 and 100 pass, 0 and 101 are refused.
  const limit = readNumber(given, "limit");
  if (limit < 1 || limit > 100) refusePayload();
  // An empty cursor or query is left out of the result, as if it had not been sent. With the
  // cursor "" and the query "report" only the query remains. A text of 200 characters passes, one
  // of 201 is refused.
  const texts = (["cursor", "query"] as const).flatMap((key) => {
    if (given[key] === undefined) return [];
    const entry = readString(given, key);
    if (entry.length > 200) refusePayload();
    return entry === "" ? [] : [[key, entry] as const];
  });
  const wanted = given["status"];
  // Tested here so that the cast to a run status further down holds.
  if (wanted !== undefined && !isOneOf(wanted, ORCHESTRATION_RUN_STATUSES)) refusePayload();
  if (given["page"] !== undefined && readNumber(given, "page") < 1) refusePayload();
  // Built from known keys alone, so unknown ones are dropped. The filter is read only at this
  // point, which means that a wrong date or id is refused after the other fields have passed. Its
  // keys don't overlap with those added below it, so the order of the spreads changes nothing.
  return {
    ...readOrchestrationListFilter(given),
    ...Object.fromEntries(texts),
    ...(wanted !== undefined && { status: wanted as OrchestrationRun["status"] }),
    ...(given["page"] !== undefined && { page: readNumber(given, "page") }),
    limit,
  };
}

/**
 * Inputs and mock outputs are bounded JSON records, while assertions are a list whose entries are
 * only known to be records.
 */
const draft = record(
  "draft",
  text("name"),
  json("inputs"),
  json("mockOutputs"),
  records("assertions"),
  flag("allowSideEffects"),
);
/**
 * Derived from the reader, so the type can't drift from what is checked.
 */
export type DebugTestCaseDraft = ReturnType<typeof draft.take>;

/**
 * What identifies an approval, spread in front by the three requests that load, approve or deny
 * it. As a tuple it keeps each field's own type.
 */
const approval = [workspace, run, text("attemptId"), text("approvalId")] as const;
const reason = argument("reason", (payload, key) => {
  // Trimmed before it is measured, so blanks around the text don't count towards the 2000
  // characters and blanks alone are refused. The trimmed text is what gets sent on. Only a denial
  // uses this field: cancelRun takes its reason as a plain text.
  const trimmed = readString(payload, key).trim();
  return trimmed !== "" && trimmed.length <= 2000 ? trimmed : refusePayload();
});

/** Starts, follows and steers runs. */
export const runRequests = {
  startRun: namedRequest(
    workspace,
    orchestration,
    json("inputs"),
    optional(integer("expectedDefinitionVersion")),
    requestId,
    optional(parsed("attachments", readManualRunAttachments)),
    optional(locale),
    optional(text("userText")),
  ).returns<OrchestrationRun>(),
  startNodeRun: request(
    workspace,
    orchestration,
    node,
    parsed("inputs", readRecord),
    locale,
    requestId,
  ).returns<OrchestrationRun>(),
  startDebugRun: namedRequest(
    workspace,
    orchestration,
    integer("expectedDefinitionVersion"),
    json("inputs"),
    json("debugPolicy"),
    requestId,
    optional(parsed("attachments", readManualRunAttachments)),
    optional(text("userText")),
  ).returns<OrchestrationRun>(),

  loadProductRunPage: request(
    workspace,
    orchestration,
    page,
    pageSize,
    orNull(bounded("query", 200)),
    orNull(status),
    locale,
  ).returns<OrchestrationRunPage>(),
  loadProductWorkspaceRunPage: request(
    workspace,
    parsed("request", readWorkspaceRunPageRequest),
    locale,
  ).returns<OrchestrationRunPage>(),
  loadLoopRuns: request(workspace, spread(run, node, integer("page"), integer("pageSize")), locale).returns<
    NumberedOrchestrationPage<OrchestrationLoopIteration>
  >(),
  loadRunEvents: request(
    workspace,
    run,
    integer("afterSequence"),
    orNull(node),
    orNull(bounded("eventType", 200)),
    locale,
  ).returns<OrchestrationRunEventPage>(),
  loadProductRunDebugUpdate: request(
    workspace,
    run,
    locale,
    optional(text("knownRevision")),
  ).returns<OrchestrationRunDebugUpdate>(),
  loadProductRunDebug: request(workspace, run, locale).returns<OrchestrationRunDebugView>(),
  debug: request(workspace, orchestration, run).returns<OrchestrationDebugSnapshot>(),

  pauseRun: request(workspace, orchestration, run).returns<OrchestrationRun>(),
  resumeRun: request(workspace, orchestration, run).returns<OrchestrationRun>(),
  cancelRun: request(workspace, orchestration, run, text("reason")).returns<OrchestrationRun>(),
  controlDebugRun: namedRequest(
    workspace,
    orchestration,
    run,
    oneOf("command", DEBUG_CONTROLS),
    node,
    locale,
    requestId,
    optional(argument("agreedNodeIds", uuids(1000))),
  ).returns<OrchestrationRun>(),
  loadActingAgain: request(workspace, run, node).returns<readonly string[]>(),
  updateDebugPolicy: request(workspace, orchestration, run, json("policy"), locale),
  saveDebugTestCase: request(workspace, orchestration, draft, locale),
  evaluateDebugAssertions: request(
    workspace,
    orchestration,
    run,
    records("assertions"),
    locale,
  ).returns<OrchestrationAssertionReport>(),

  loadHeldToolCalls: request(workspace, run).returns<readonly HeldLocalMcpCall[]>(),
  decideToolCall: request(workspace, run, node, integer("attempt"), flag("allowed")),
  loadNodeApproval: request(...approval, locale).returns<ApprovalRecord>(),
  approveNodeExecution: request(...approval, locale),
  denyNodeExecution: request(...approval, reason, locale),
  resolveNodeInput: request(
    workspace,
    run,
    text("attemptId"),
    text("requestId"),
    bounded("response", 5000),
    locale,
  ),
  /** What a node has asked the member, which completes their work item. */
  answerTask: request(workspace, text("workItemId"), bounded("response", 5000)),
  /** The token is told only this once. */
  issueCallback: request(workspace, run, node, locale).returns<OrchestrationCallback>(),
};
