/*
 * Three groups of methods around executions: reading, stopping and retrying them, deciding on
 * their approvals, and answering the questions they put to people. Methods that act on one attempt
 * resolve the context first and then load the execution through `requireExecutionScope`, which
 * ties the attempt to the workspace and item that the caller named. Retries on the local runtime
 * and reauthorizations go through `withOriginAssertion` with a digest of what is asked. A retry
 * reports failure as a result, and some approval decisions return a code that asks for
 * reauthorization.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { requestEnum, requestText, responseList } from "@corvane/client-sdk/validation/checks.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { executionRetryErrorCode } from "@corvane/client-sdk/workItems/errorCodes.ts";
import {
  loadWorkItemExecutionMessages,
  loadWorkItemExecutionsIfAvailable,
  parseApprovalFiles,
  parseWorkItemApprovalDetails,
  parseWorkItemHumanRequestDetails,
  parseWorkItemHumanRequestDraft,
  parseWorkItemStopResult,
  workItemReexecutionResult,
  type LogVersions,
  type WorkItemRetryResult,
} from "@corvane/client-sdk/workItems/executions.ts";
import {
  approvalReauthorizationIntent,
  executionRetryIntent,
} from "@corvane/client-sdk/workItems/intents.ts";
import { normalizeFile, RESPONSE_INVALID } from "@corvane/client-sdk/workItems/responses.ts";
import {
  parseWorkExecutionLocation,
  type WorkExecutionLocationOverride,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { ApprovalResult } from "../../shared/workItems/requests.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";
import type { WorkItemContext, WorkItemsCore } from "./context.ts";

/**
 * The one failure code that `decisionResult` hands back as a value.
 */
const REAUTHORIZATION_REQUIRED = "LOCAL_CAPABILITY_AUTHORIZATION_REQUIRED";

const executionReason = (reason: string) => requestText(reason, 500, "DESKTOP_WORK_EXECUTION_REASON_INVALID");

/**
 * The request names only the tenant and the attempt, so the workspace and the item have to be
 * compared here before a caller acts on the attempt. The item is compared strictly: null matches
 * only an execution whose own `workItemId` is null, not one where it is undefined.
 */
export async function requireExecutionScope(
  { client }: WorkItemsCore,
  call: WorkItemContext,
  workItemId: string | null,
  attemptId: string,
) {
  const execution = await client.getExecutionV1(call.tenantId, attemptId, call.bearer);
  if (
    execution.id !== attemptId ||
    execution.workspaceId !== call.workspaceId ||
    execution.workItemId !== workItemId
  ) {
    throw new Error("DESKTOP_WORK_EXECUTION_SCOPE_DENIED");
  }
  return execution;
}

export function workItemExecutions(core: WorkItemsCore) {
  const { client, context, executionOrigin } = core;

  async function retry(
    workspaceId: string,
    workItemId: string,
    attemptId: string,
    reason: string,
    override?: WorkExecutionLocationOverride,
    resultsReviewed?: boolean,
  ): Promise<WorkItemRetryResult> {
    const call = await context(workspaceId, workItemId, attemptId);
    const { tenantId, bearer } = call;
    // An execution without a backend counts as one of the local runtime.
    const source = parseWorkExecutionLocation(
      (await requireExecutionScope(core, call, workItemId, attemptId)).executionBackend ?? "LOCAL_RUNTIME",
    );
    // `false` becomes undefined, so a flag that is unset and one that is declined give the same
    // request and the same digest. The override is sent as the caller gave it, "INHERIT" included.
    const request = {
      reason: executionReason(reason),
      resultsReviewed: resultsReviewed || undefined,
      executionLocationOverride: override,
    };
    // Without an override, or with "INHERIT", the source's backend is kept. For a local source
    // that gives `target` LOCAL_RUNTIME and `crosses` false, so it is a plain retry. An override
    // that names another backend makes `crosses` true and calls for a re-execution.
    const target = override === undefined || override === "INHERIT" ? source : override;
    const crosses = target !== source;
    const send = (originAssertion?: OriginAssertion) =>
      client[crosses ? "reexecuteExecutionV1" : "retryExecutionV1"](
        tenantId,
        attemptId,
        { ...request, originAssertion },
        bearer,
      );
    // Covers the same `request` object that `send` spreads into the body, so what is asserted and
    // what is sent stay the same. It can't include the assertion, which is only obtained with this
    // digest. The operation named here has to follow `crosses` just as the client method in `send`
    // does.
    const digest = executionRetryIntent(
      desktopRequestIntentDigest,
      tenantId,
      crosses ? "EXECUTION_REEXECUTE" : "EXECUTION_RETRY",
      attemptId,
      request,
    );
    // Only a target on the local runtime asks for an origin assertion. For others `send` runs
    // without one and `originAssertion` is undefined.
    const retried = await (target === "LOCAL_RUNTIME"
      ? executionOrigin.withOriginAssertion(workspaceId, digest, send)
      : send());
    // A re-execution has its own response, which is read together with the source attempt, item
    // and backend that were asked for. The checks below only fit a plain retry.
    if (crosses)
      return workItemReexecutionResult(retried, {
        sourceAttemptId: attemptId,
        workItemId,
        executionBackend: target,
      });
    // The server has answered by now, so a mismatch only reports that the new attempt isn't the
    // one asked for. It doesn't undo the retry.
    if (
      retried.workspaceId !== workspaceId ||
      retried.workItemId !== workItemId ||
      retried.retryOf !== attemptId
    ) {
      throw new Error("DESKTOP_WORK_EXECUTION_RETRY_SCOPE_INVALID");
    }
    return { ok: true };
  }

  return {
    async loadExecutionActivity(workspaceId: string, workItemId: string, logVersions?: LogVersions) {
      const { tenantId, bearer } = await context(workspaceId, workItemId);
      return loadWorkItemExecutionsIfAvailable(
        client,
        tenantId,
        workspaceId,
        workItemId,
        bearer,
        logVersions,
      );
    },

    async loadExecutionMessages(
      workspaceId: string,
      workItemId: string,
      attemptId: string,
      afterSeq: number,
    ) {
      const call = await context(workspaceId, workItemId, attemptId);
      // A cursor that isn't a count is refused before the execution or its messages are requested.
      if (!isCount(afterSeq)) throw new Error("DESKTOP_WORK_EXECUTION_MESSAGE_CURSOR_INVALID");
      await requireExecutionScope(core, call, workItemId, attemptId);
      return loadWorkItemExecutionMessages(client, call.tenantId, attemptId, afterSeq, call.bearer);
    },

    async cancelExecution(workspaceId: string, workItemId: string, attemptId: string, reason: string) {
      const call = await context(workspaceId, workItemId, attemptId);
      // Comes before the reason is checked, so an attempt of another item is reported first, even
      // if the reason is invalid as well.
      await requireExecutionScope(core, call, workItemId, attemptId);
      await client.cancelExecutionV1(
        call.tenantId,
        attemptId,
        { reason: executionReason(reason) },
        call.bearer,
      );
    },

    // Names the work item and no attempt, so there is no execution to check; the item's id goes to
    // `context` instead.
    async cancelAllExecutions(workspaceId: string, workItemId: string, reason: string) {
      const { tenantId, bearer } = await context(workspaceId, workItemId);
      return parseWorkItemStopResult(
        await client.stopWorkItemExecutionsV1(
          tenantId,
          workItemId,
          { reason: executionReason(reason) },
          bearer,
        ),
      );
    },

    /** Never rejects. */
    retryExecution: (...values: Parameters<typeof retry>): Promise<WorkItemRetryResult> =>
      retry(...values).catch((failure: unknown) => ({ ok: false, code: executionRetryErrorCode(failure) })),
  };
}

/**
 * Turns one expected failure into a value, so callers can offer reauthorization without catching
 * anything. Success gives undefined, and other failures are thrown on unchanged. The promise is
 * already running when it gets here, so what fails before the request, such as resolving the
 * context, isn't converted.
 */
async function decisionResult(decision: Promise<void>): Promise<ApprovalResult> {
  try {
    await decision;
    return undefined;
  } catch (failure) {
    if (failureField(failure, "code") === REAUTHORIZATION_REQUIRED) return REAUTHORIZATION_REQUIRED;
    throw failure;
  }
}

export const workItemApprovals = ({ client, context, executionOrigin }: WorkItemsCore) => ({
  async loadExecutionApproval(workspaceId: string, approvalId: string) {
    const { tenantId, bearer } = await context(workspaceId, approvalId);
    return parseWorkItemApprovalDetails(await client.getExecutionApprovalV1(tenantId, approvalId, bearer));
  },

  async loadExecutionApprovalFiles(workspaceId: string, approvalId: string) {
    const { tenantId, bearer } = await context(workspaceId, approvalId);
    return parseApprovalFiles(await client.listExecutionApprovalFilesV1(tenantId, approvalId, bearer));
  },

  async reauthorizeExecutionApproval(workspaceId: string, approvalId: string) {
    const { tenantId, bearer } = await context(workspaceId, approvalId);
    const digest = approvalReauthorizationIntent(desktopRequestIntentDigest, tenantId, approvalId);
    await executionOrigin.withOriginAssertion(workspaceId, digest, (assertion) => {
      // Unlike a retry, which can also be sent without an assertion, this operation takes it as an
      // argument, so its absence ends the call before the request.
      if (!assertion) throw new Error("EXECUTION_ORIGIN_ASSERTION_REQUIRED");
      return client.reauthorizeLocalExecutionApprovalV1(tenantId, approvalId, assertion, bearer);
    });
  },

  async approveExecution(workspaceId: string, approvalId: string, scope = "ONCE") {
    const { tenantId, bearer } = await context(workspaceId, approvalId);
    // A scope other than these two is refused here, so it can't be taken for a single approval.
    const isForTask = requestEnum(scope, ["ONCE", "TASK"], "WORK_APPROVAL_SCOPE_INVALID") === "TASK";
    return decisionResult(
      client[isForTask ? "approveExecutionTaskScopeV1" : "approveExecutionV1"](tenantId, approvalId, bearer),
    );
  },

  async denyExecution(
    workspaceId: string,
    approvalId: string,
    reason: string,
    mode?: "REVISION",
  ): Promise<ApprovalResult> {
    const { tenantId, bearer } = await context(workspaceId, approvalId);
    const body = { reason: executionReason(reason) };
    // A return for revision can come back with the reauthorization code. A plain denial below
    // throws that code like other failures.
    if (mode === "REVISION")
      return decisionResult(client.returnExecutionForRevisionV1(tenantId, approvalId, body, bearer));
    await client.denyExecutionV1(tenantId, approvalId, body, bearer);
    return undefined;
  },
});

/**
 * Each method goes through `requireRequest`, directly or by way of `load`, before it reads a draft
 * or sends anything.
 */
export function workItemHumanRequests(core: WorkItemsCore) {
  const { client, context } = core;

  /** The work item's id is empty for an execution that has none, such as an agent's test. */
  async function requireRequest(workspaceId: string, workItemId: string, requestId: string) {
    // An empty item id becomes undefined for the context and null for the scope check below, where
    // it has to equal the execution's own value.
    const call = await context(workspaceId, workItemId || undefined, requestId);
    const details = parseWorkItemHumanRequestDetails(
      await client.getExecutionHumanRequestV1(call.tenantId, requestId, call.bearer),
    );
    // The caller doesn't name the attempt. It is taken from the request's details, which is why
    // they are loaded first.
    await requireExecutionScope(core, call, workItemId || null, details.attemptId);
    return { ...call, details };
  }

  // Adds the reply files to the request. Each file is normalised against this tenant and this
  // request's id.
  async function load(workspaceId: string, workItemId: string, requestId: string) {
    const { tenantId, bearer, details } = await requireRequest(workspaceId, workItemId, requestId);
    const files = await client.listHumanReplyFilesV1(tenantId, workspaceId, requestId, bearer);
    const attachments = responseList(files, RESPONSE_INVALID).map((file) =>
      normalizeFile(file, tenantId, ["HUMAN_REQUEST"], requestId),
    );
    return { tenantId, bearer, request: { ...details, attachments } };
  }

  return {
    loadExecutionHumanRequest: async (...ids: Parameters<typeof load>) => (await load(...ids)).request,

    async loadExecutionHumanRequestDraft(workspaceId: string, workItemId: string, requestId: string) {
      // `load` also reads the attachments, so a draft can't be read or saved while their list
      // fails.
      const { tenantId, bearer } = await load(workspaceId, workItemId, requestId);
      return parseWorkItemHumanRequestDraft(
        await client.getExecutionHumanRequestDraftV1(tenantId, requestId, bearer),
      );
    },

    async saveExecutionHumanRequestDraft(
      workspaceId: string,
      workItemId: string,
      requestId: string,
      answers: object,
      activeQuestionId: string | undefined,
      expectedVersion: number,
    ) {
      const { tenantId, bearer } = await load(workspaceId, workItemId, requestId);
      // The answers travel as one JSON string, not as nested fields.
      const body = { answers: JSON.stringify(answers), expectedVersion, activeQuestionId };
      return parseWorkItemHumanRequestDraft(
        await client.saveExecutionHumanRequestDraftV1(tenantId, requestId, body, bearer),
      );
    },

    async resolveExecutionHumanRequest(
      workspaceId: string,
      workItemId: string,
      requestId: string,
      response: string,
      userText: string,
    ) {
      // The scope check is enough here, so the attachments that `load` would read are skipped.
      const { tenantId, bearer } = await requireRequest(workspaceId, workItemId, requestId);
      const body = {
        response: requestText(response, 5000, "DESKTOP_WORK_HUMAN_RESPONSE_INVALID"),
        userText,
      };
      await client.resolveExecutionHumanRequestV1(tenantId, requestId, body, bearer);
    },
  };
}
