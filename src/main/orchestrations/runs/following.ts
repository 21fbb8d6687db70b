/*
 * Serves what the desktop asks about runs that exist already: lists, events and debug views,
 * pausing and stepping, and the answers to approvals, questions and held tool calls. A method
 * takes the workspace's scope from `context` and sends its request through the `api` in it. Where
 * the orchestration is named too, commands on a run first go through `ownRun`, and their answers
 * are mostly checked again for being about that orchestration and run. Debug snapshots all pass
 * through `debugUpdate`, which also picks up the loop that serves the run's local tool calls. The
 * closure keeps no state between requests.
 */
import type { NamedInput } from "../../../shared/ipc/contract.ts";
import type { orchestrationsRequests } from "../../../shared/orchestrations/requests.ts";
import { orchestrationHumanInputMatches } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type {
  OrchestrationRunDebugUpdate,
  OrchestrationRunDebugView,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import {
  invalidResponse,
  parseDebugNode,
  parseOrchestrationRun,
  type OrchestrationRun,
  type OrchestrationRunStatus,
} from "@corvane/client-sdk/orchestrations/records.ts";
import { ORCHESTRATION_RESPONSE_INVALID } from "@corvane/client-sdk/orchestrations/recordRules.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import { isCount, isRecord, isUuid, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type {
  DebugTestCaseDraft,
  LoopRunQuery,
  OrchestrationDebugSnapshot,
  WorkspaceRunPageRequest,
} from "../../../shared/orchestrations/runRequests.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";
import { requireOrchestrationId, requireUuid, withEncodedErrors, type OrchestrationScope } from "../scope.ts";
import type { LocalMcpRuns } from "./localMcp.ts";
import { parseDebugRunPolicy, runOf } from "./starts.ts";

/**
 * An answer with more nodes is refused whole, not cut short: 2000 pass, 2001 don't.
 */
const MAX_DEBUG_NODES = 2000;
/**
 * Compared with the `length` of the trimmed text, so counted in UTF-16 units: an emoji takes two
 * or more.
 */
const MAX_ANSWER_LENGTH = 5000;
const MAX_REASON_LENGTH = 2000;
/**
 * Five minutes, set here so that the page has no say in how long a callback lives.
 */
const CALLBACK_SECONDS = 300;

const requireRunId = (id: string) => requireUuid(id, "DESKTOP_ORCHESTRATION_RUN_ID_INVALID");
/**
 * One bad id fails them all with the same code, which doesn't tell which one it was.
 */
const requireIds = (...ids: readonly string[]) => {
  if (!ids.every(isUuid)) throw new Error("IPC_PAYLOAD_INVALID");
};

/**
 * Returns the trimmed text, so that what was measured is also what gets sent. The maximum itself
 * still fits: with 2000, a text of 2000 passes and one of 2001 throws. Text that trims to nothing
 * throws the same code as text that is too long.
 */
function trimmedWithin(text: string, maximum: number, code: string): string {
  const trimmed = trimText(text);
  if (trimmed === "" || trimmed.length > maximum) throw new Error(code);
  return trimmed;
}

/**
 * Of the two helpers in the scope, `current` serves only the saving of test cases; everything else
 * needs just `context`.
 */
export function runFollowing({ context, current }: OrchestrationScope, { reconnectLocalMcp }: LocalMcpRuns) {
  /** The caller's context, once it is sure that the run is one of the orchestration's. */
  async function ownRun(workspaceId: string, orchestrationId: string, runId: string) {
    // Malformed ids fail here, before the workspace is looked up or a request is made.
    requireOrchestrationId(orchestrationId);
    requireRunId(runId);
    const scope = await context(workspaceId);
    // The run's id serves as the search text, within the one orchestration, and a single row is
    // enough to prove the run is there.
    const query = { page: 1, pageSize: 1, query: runId, definitionId: orchestrationId };
    const { items } = await scope.api.loadOrchestrationWorkspaceRunPage(query);
    // A row that merely matched the search doesn't count: both ids must be equal. An empty page is
    // refused in the same way.
    if (!items.some((run) => run.id === runId && run.orchestrationId === orchestrationId))
      throw new Error("DESKTOP_ORCHESTRATION_RUN_SCOPE_DENIED");
    // The caller goes on with the very scope that the check was made in.
    return scope;
  }

  // Pausing and resuming differ only in the API method, so that name is the parameter. What comes
  // back is the run as the answer describes it, after both checks on its ids.
  const changeRun =
    (operation: "pauseOrchestrationRunV1" | "resumeOrchestrationRunV1") =>
    async (workspaceId: string, orchestrationId: string, runId: string): Promise<OrchestrationRun> => {
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      return sameRun(runId, runOf(orchestrationId, await api[operation](runId)));
    };

  // Completes `runOf`, which compares only the orchestration: an answer about another run of the
  // same orchestration would get past that one.
  function sameRun(runId: string, run: OrchestrationRun): OrchestrationRun {
    if (run.id !== runId) throw invalidResponse();
    return run;
  }

  // With a known revision the answer may be of a kind other than SNAPSHOT, which has no view to
  // hand on. Without one, or with an empty one, the field is left out of the request.
  async function debugUpdate(
    scope: WorkspaceApiScope,
    runId: string,
    knownRevision?: string,
  ): Promise<OrchestrationRunDebugUpdate> {
    const update = await withEncodedErrors(() =>
      scope.api.loadOrchestrationRunDebugUpdate(runId, knownRevision ? { knownRevision } : {}),
    );
    // A desktop that has restarted finds its waiting runs again here, when someone opens them.
    // Polling can repeat this freely, because a run that has a loop gets no second one.
    if (update.kind === "SNAPSHOT") reconnectLocalMcp(scope, update.debug);
    return update;
  }

  // Names no revision, so only a full snapshot will do as an answer. Like any snapshot read, it
  // may start the run's local tool loop as a side effect.
  async function debugView(scope: WorkspaceApiScope, runId: string): Promise<OrchestrationRunDebugView> {
    const update = await debugUpdate(scope, runId);
    if (update.kind !== "SNAPSHOT") throw invalidResponse();
    return update.debug;
  }

  /** An approval is the attempt's own, and the attempt one of the run's. */
  async function nodeApproval(workspaceId: string, runId: string, attemptId: string, approvalId: string) {
    requireIds(runId, attemptId, approvalId);
    const scope = await context(workspaceId);
    // Neither read needs the other, so they run side by side; if one fails, the whole check fails.
    const [view, approval] = await Promise.all([
      debugView(scope, runId),
      scope.api.getExecutionApprovalV1(approvalId),
    ]);
    // Both links are needed. The first ties the approval to the attempt, the second ties the
    // attempt to the run, through the `task_id` in some node's outputs. An approval of attempt B
    // asked for under attempt A fails the first; an attempt of another run fails the second.
    const isBound =
      approval.attemptId === attemptId && view.nodes.some(({ outputs }) => outputs["task_id"] === attemptId);
    if (!isBound) throw new Error("ORCHESTRATION_APPROVAL_BINDING_MISMATCH");
    return { ...scope, approval };
  }

  return {
    /** What a colleague's version wants to call on this computer, and the user has yet to agree to. */
    async loadHeldToolCalls(workspaceId: string, runId: string) {
      requireRunId(runId);
      const { api } = await context(workspaceId);
      return (await api.listHeldLocalMcpCallsV1(runId)).calls;
    },
    // The decision holds for one attempt of one node. A refusal is sent just like a consent, with
    // `allowed` false.
    async decideToolCall(
      workspaceId: string,
      runId: string,
      nodeId: string,
      attempt: number,
      allowed: boolean,
    ): Promise<void> {
      requireIds(runId, nodeId);
      const { api } = await context(workspaceId);
      await withEncodedErrors(() => api.decideLocalMcpCallV1(runId, { nodeId, attempt, allowed }));
    },

    async loadProductRunPage(
      workspaceId: string,
      orchestrationId: string,
      page: number,
      pageSize: number,
      query: string | undefined,
      status: OrchestrationRunStatus | undefined,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      const { api } = await context(workspaceId);
      // An empty query or status spreads to nothing, so that filter is left out and not sent as an
      // empty one.
      return api.loadOrchestrationWorkspaceRunPage({
        definitionId: orchestrationId,
        page,
        pageSize,
        ...(query && { query }),
        ...(status && { status }),
      });
    },

    async loadProductWorkspaceRunPage(
      workspaceId: string,
      { limit, ...request }: WorkspaceRunPageRequest,
      _locale: Locale,
    ) {
      const { api } = await context(workspaceId);
      // Only the name of the size differs: a `limit` of 20 goes out as `pageSize: 20`, and the
      // other fields go as they came.
      return api.loadOrchestrationWorkspaceRunPage({ ...request, pageSize: limit });
    },

    async loadLoopRuns(
      workspaceId: string,
      { runId, nodeId, page, pageSize }: LoopRunQuery,
      _locale: Locale,
    ) {
      const { api } = await context(workspaceId);
      return api.loadOrchestrationLoopRuns(runId, nodeId, { page, pageSize });
    },

    async loadRunEvents(
      workspaceId: string,
      runId: string,
      afterSequence: number,
      nodeId: string | undefined,
      eventType: string | undefined,
      _locale: Locale,
    ) {
      // The node is optional, and an empty one counts as none: it is neither checked here nor sent
      // below.
      requireIds(workspaceId, runId, ...(nodeId ? [nodeId] : []));
      if (!isCount(afterSequence)) throw new Error("IPC_PAYLOAD_INVALID");
      const { api } = await context(workspaceId);
      return api.listOrchestrationRunEvents(runId, {
        afterSequence,
        ...(nodeId && { nodeId }),
        ...(eventType && { eventType }),
      });
    },

    // Meant for repeated reading: the caller hands back the revision it has, and gets the update
    // as it is, snapshot or not.
    async loadProductRunDebugUpdate(
      workspaceId: string,
      runId: string,
      _locale: Locale,
      knownRevision?: string,
    ) {
      requireRunId(runId);
      return debugUpdate(await context(workspaceId), runId, knownRevision);
    },

    // Promises a whole view, where the method above may answer with less.
    loadProductRunDebug: async (workspaceId: string, runId: string, _locale: Locale) =>
      debugView(await context(workspaceId), runId),

    async loadProductRunSource(workspaceId: string, runId: string, _locale: Locale) {
      requireRunId(runId);
      const { api } = await context(workspaceId);
      return api.loadOrchestrationRunSource(runId);
    },

    async debug(
      workspaceId: string,
      orchestrationId: string,
      runId: string,
    ): Promise<OrchestrationDebugSnapshot> {
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      // Held as unknown, so that each part has to pass its own check before it is used.
      const answer: unknown = await api.debugOrchestrationRunV1(runId);
      if (!isRecord(answer)) throw invalidResponse();
      const { run, bindings, nodes } = answer;
      // The length is checked before the nodes are parsed, so an oversized list costs no parsing.
      if (!Array.isArray(nodes) || nodes.length > MAX_DEBUG_NODES) throw invalidResponse();
      return {
        run: sameRun(runId, runOf(orchestrationId, run)),
        bindings: boundedJsonRecord(bindings, ORCHESTRATION_RESPONSE_INVALID, { mask: true }),
        nodes: nodes.map(parseDebugNode),
      };
    },

    pauseRun: changeRun("pauseOrchestrationRunV1"),
    resumeRun: changeRun("resumeOrchestrationRunV1"),
    async cancelRun(workspaceId: string, orchestrationId: string, runId: string, reason = "") {
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      return sameRun(runId, runOf(orchestrationId, await api.cancelOrchestrationRunV1(runId, { reason })));
    },

    // The run's place in the orchestration is checked before any of the commands is sent.
    async controlDebugRun({
      workspaceId,
      orchestrationId,
      runId,
      command,
      nodeId,
      requestId,
      agreedNodeIds,
    }: NamedInput<typeof orchestrationsRequests, "controlDebugRun">): Promise<OrchestrationRun> {
      requireOrchestrationId(orchestrationId);
      requireRunId(runId);
      // A step moves the run as a whole and needs no node; skipping and retrying act on one, so
      // its id must be valid.
      if (command !== "step") requireUuid(nodeId, "DESKTOP_ORCHESTRATION_NODE_ID_INVALID");
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      // Used by a retry alone; the other two commands ignore both fields.
      const retry = { ...(requestId && { requestId }), ...(agreedNodeIds && { agreedNodeIds }) };
      // The table holds functions, not calls. With calls in it, building the table would send all
      // three commands, whichever was asked for.
      const answer = {
        step: () => api.stepOrchestrationRun(runId),
        "skip-node": () => api.skipOrchestrationRunNode(runId, nodeId),
        "retry-node": () => api.retryOrchestrationRunNode(runId, nodeId, retry),
      }[command];
      return parseOrchestrationRun(await answer());
    },

    /** Steps that may have done their work already and would do it once more. */
    async loadActingAgain(workspaceId: string, runId: string, nodeId: string): Promise<readonly string[]> {
      requireIds(runId, nodeId);
      const { api } = await context(workspaceId);
      return (await api.loadOrchestrationRetryV1(runId, nodeId)).actingNodeIds;
    },

    async updateDebugPolicy(
      workspaceId: string,
      orchestrationId: string,
      runId: string,
      policy: ValueRecord,
      _locale: Locale,
    ): Promise<void> {
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      // The revision comes in the same record as the policy, but `parseDebugRunPolicy` keeps only
      // the policy's own fields. It is therefore read from the raw record and added to the request
      // again.
      const { expectedRevision } = policy;
      if (!isCount(expectedRevision)) throw new Error("DESKTOP_ORCHESTRATION_VERSION_INVALID");
      const { breakBeforeNodeIds, conditionalBreakpoints, ...rest } = parseDebugRunPolicy(policy);
      await api.configureOrchestrationRunDebug(runId, {
        ...rest,
        breakBeforeNodeIds: [...breakBeforeNodeIds],
        conditionalBreakpoints: [...conditionalBreakpoints],
        expectedRevision,
      });
    },

    async saveDebugTestCase(
      workspaceId: string,
      orchestrationId: string,
      { assertions, ...draft }: DebugTestCaseDraft,
      _locale: Locale,
    ): Promise<void> {
      requireOrchestrationId(orchestrationId);
      const scope = await context(workspaceId);
      // Called for its failure alone, as the result isn't used: if the orchestration can't be
      // loaded, nothing is saved.
      await current(scope, orchestrationId);
      await scope.api.saveOrchestrationDebugTestCase(orchestrationId, {
        ...draft,
        assertions: [...assertions],
      });
    },

    async evaluateDebugAssertions(
      workspaceId: string,
      orchestrationId: string,
      runId: string,
      assertions: readonly ValueRecord[],
      _locale: Locale,
    ) {
      const { api } = await ownRun(workspaceId, orchestrationId, runId);
      return api.evaluateOrchestrationDebugAssertions(runId, { assertions: [...assertions] });
    },

    loadNodeApproval: async (
      workspaceId: string,
      runId: string,
      attemptId: string,
      approvalId: string,
      _locale: Locale,
    ) => (await nodeApproval(workspaceId, runId, attemptId, approvalId)).approval,

    async approveNodeExecution(
      workspaceId: string,
      runId: string,
      attemptId: string,
      approvalId: string,
      _locale: Locale,
    ): Promise<void> {
      // The binding is checked anew, whatever `loadNodeApproval` has shown before; if it doesn't
      // hold, this throws and nothing is approved.
      const { api } = await nodeApproval(workspaceId, runId, attemptId, approvalId);
      await api.approveExecutionV1(approvalId);
    },

    async denyNodeExecution(
      workspaceId: string,
      runId: string,
      attemptId: string,
      approvalId: string,
      untrimmedReason: string,
      _locale: Locale,
    ): Promise<void> {
      requireIds(runId, attemptId, approvalId);
      // Denying takes a reason. A blank or overlong one fails before the run or the approval is
      // read.
      const reason = trimmedWithin(untrimmedReason, MAX_REASON_LENGTH, "EXECUTION_APPROVAL_REASON_REQUIRED");
      const { api } = await nodeApproval(workspaceId, runId, attemptId, approvalId);
      await api.denyExecutionV1(approvalId, { reason });
    },

    async resolveNodeInput(
      workspaceId: string,
      runId: string,
      attemptId: string,
      requestId: string,
      answer: string,
      _locale: Locale,
    ): Promise<void> {
      requireIds(runId, attemptId, requestId);
      const response = trimmedWithin(answer, MAX_ANSWER_LENGTH, "EXECUTION_HUMAN_RESPONSE_INVALID");
      const scope = await context(workspaceId);
      const view = await debugView(scope, runId);
      const request = await scope.api.getExecutionHumanRequestV1(requestId);
      // The counterpart of the check in `nodeApproval`: the request has to fit the run's view and
      // the attempt before the answer is sent.
      if (!orchestrationHumanInputMatches(view, request, attemptId, requestId))
        throw new Error("ORCHESTRATION_HUMAN_REQUEST_BINDING_MISMATCH");
      // The request does not say what of it was typed.
      await scope.api.resolveExecutionHumanRequestV1(requestId, { response, userText: "" });
    },

    // Needs no run, since the work item's id is all that the request names. The limit and the
    // error code are those of an answer to a node's question.
    async answerTask(workspaceId: string, workItemId: string, answer: string): Promise<void> {
      requireIds(workItemId);
      const response = trimmedWithin(answer, MAX_ANSWER_LENGTH, "EXECUTION_HUMAN_RESPONSE_INVALID");
      const { api } = await context(workspaceId);
      await withEncodedErrors(() => api.answerOrchestrationTaskV1(workItemId, { response }));
    },

    async issueCallback(workspaceId: string, runId: string, nodeId: string, _locale: Locale) {
      requireIds(runId, nodeId);
      const { api } = await context(workspaceId);
      return api.issueOrchestrationCallback(runId, nodeId, { expiresInSeconds: CALLBACK_SECONDS });
    },
  };
}
