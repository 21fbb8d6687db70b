/*
 * Starts whole runs, single nodes and debug runs, and holds the checks on policies and answers
 * that the following of runs shares. A start first checks its ids, then loads the current
 * definition to see whether a local tool is involved, which demands an execution origin. Files are
 * uploaded next, since the intent that the origin assertion covers is made from the final values.
 * The answer must be about the same orchestration before a loop for local tool calls is started.
 */
import { orchestrationRunIntent, type RunStartAction } from "@corvane/client-sdk/orchestrations/runIntent.ts";
import type { ManualRunAttachment } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { DebugRunPolicy } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import {
  invalidResponse,
  parseOrchestrationRun,
  type OrchestrationRun,
} from "@corvane/client-sdk/orchestrations/records.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import {
  isCount,
  isRecord,
  isTextList,
  valueAt,
  type ValueRecord,
  present,
} from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { NamedInput } from "../../../shared/ipc/contract.ts";
import type { orchestrationsRequests } from "../../../shared/orchestrations/requests.ts";
import type { ExecutionOrigin } from "../../hostProgram/executionOrigin.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import type { WorkspaceApiScope } from "../../identity/workspaceScope.ts";
import { requireOrchestrationId, requireUuid, withEncodedErrors, type OrchestrationScope } from "../scope.ts";
import { uploadManualRunAttachments, type RunFileTransport } from "./files.ts";
import { hasLocalMcpNode, LOCAL_MCP_COMPONENT, type LocalMcpRuns } from "./localMcp.ts";

const POLICY_INVALID = "DESKTOP_ORCHESTRATION_DEBUG_POLICY_INVALID";

/** A page's own fields beside the policy's are dropped. */
export function parseDebugRunPolicy(value: unknown): DebugRunPolicy {
  // Bounds the record as a whole before its fields are looked at. A missing field fails just like
  // one of the wrong type, as there are no defaults.
  const policy = boundedJsonRecord(value, POLICY_INVALID);
  const { enabled, breakBeforeNodeIds, conditionalBreakpoints, mockOutputs, variableOverrides } = policy;
  const { allowSideEffects } = policy;
  const isValid =
    typeof enabled === "boolean" &&
    typeof allowSideEffects === "boolean" &&
    isTextList(breakBeforeNodeIds) &&
    Array.isArray(conditionalBreakpoints) &&
    conditionalBreakpoints.every(isRecord) &&
    isRecord(mockOutputs) &&
    isRecord(variableOverrides);
  if (!isValid) throw new Error(POLICY_INVALID);
  return {
    enabled,
    breakBeforeNodeIds,
    conditionalBreakpoints,
    mockOutputs,
    variableOverrides,
    allowSideEffects,
  };
}

/** The answer, if it is about this orchestration. */
export function runOf(orchestrationId: string, answer: unknown): OrchestrationRun {
  // Parsing comes first, so the comparison works on a well-formed run.
  const run = parseOrchestrationRun(answer);
  if (run.orchestrationId !== orchestrationId) throw invalidResponse();
  return run;
}

/**
 * An empty id is refused like a missing one. The id is what lets a repeated start find the run
 * that the first one led to, so none is made up here.
 */
const requireRequestId = (requestId: string | undefined): string => {
  if (!requestId) throw new Error("DESKTOP_ORCHESTRATION_REQUEST_ID_REQUIRED");
  return requestId;
};

const requireVersion = (version: unknown) => {
  if (!isCount(version)) throw new Error("DESKTOP_ORCHESTRATION_VERSION_INVALID");
};

export interface RunStartPorts {
  /** Without it, nothing runs that acts on this desktop. */
  readonly executionOrigin?: ExecutionOrigin | undefined;
  readonly files: RunFileTransport;
}

export function runStarts(
  { context, current }: OrchestrationScope,
  { executionOrigin, files }: RunStartPorts,
  { startLocalMcpLoop }: LocalMcpRuns,
) {
  const inputsOf = (inputs: unknown) => boundedJsonRecord(inputs, "DESKTOP_ORCHESTRATION_INPUT_INVALID");

  // Only a start that involves a local tool needs the origin; others go ahead without it.
  const requireOrigin = (isLocal: boolean) => {
    if (isLocal && !executionOrigin) throw new Error("DESKTOP_MCP_LOCAL_ORIGIN_UNAVAILABLE");
  };

  // Wraps the three kinds of start. The intent covers the action, the ids and the values, so
  // `values` has to be exactly what `send` puts into the request: changed afterwards, the
  // assertion would speak of something else.
  function sendWithOrigin<Result>(
    workspaceId: string,
    action: RunStartAction,
    orchestrationId: string,
    nodeId: string | undefined,
    values: ValueRecord,
    send: (origin: { readonly originAssertion?: OriginAssertion }) => Promise<Result>,
  ): Promise<Result> {
    if (!executionOrigin) return send({});
    const intent = orchestrationRunIntent(
      desktopRequestIntentDigest,
      workspaceId,
      action,
      orchestrationId,
      nodeId,
      values,
    );
    // The callback may get no assertion, and then the field is left out altogether.
    return executionOrigin.withOriginAssertion(workspaceId, intent, (originAssertion) =>
      send(originAssertion ? { originAssertion } : {}),
    );
  }

  /** The run that an earlier start under the same id has led to, or else the values with the files uploaded. */
  async function upload(
    scope: WorkspaceApiScope,
    orchestrationId: string,
    requestId: string,
    values: ValueRecord,
    attachments: readonly ManualRunAttachment[],
  ): Promise<{ readonly run: OrchestrationRun } | { readonly values: ValueRecord }> {
    // Without files there is nothing to spare by looking for an earlier run; the request id still
    // goes along with the start.
    if (attachments.length === 0) return { values };
    // Asked before uploading, so that a start repeated after a lost answer returns its run and
    // doesn't upload the files again.
    const { runId } = await scope.api.loadOrchestrationRunForRequest({ kind: "MANUAL", requestId });
    if (runId) return { run: runOf(orchestrationId, await scope.api.getOrchestrationRunV1(runId)) };
    const uploaded = await uploadManualRunAttachments(files, scope, orchestrationId, values, attachments);
    // The upload yields new values, so they have to pass the same bounds as the page's own.
    return { values: inputsOf(uploaded) };
  }

  return {
    async startRun({
      workspaceId,
      orchestrationId,
      inputs,
      expectedDefinitionVersion,
      requestId: pageRequestId,
      attachments = [],
      userText,
    }: NamedInput<typeof orchestrationsRequests, "startRun">): Promise<OrchestrationRun> {
      const requestId = requireRequestId(pageRequestId);
      requireOrchestrationId(orchestrationId);
      // Optional here, unlike for a debug run: without a version, none is named in the request.
      if (expectedDefinitionVersion !== undefined) requireVersion(expectedDefinitionVersion);
      const scope = await context(workspaceId);
      // Settled before the upload, so a run that can't go ahead for want of an origin leaves no
      // files behind.
      requireOrigin(hasLocalMcpNode(await current(scope, orchestrationId)));
      const ready = await upload(scope, orchestrationId, requestId, inputsOf(inputs), attachments);
      // An earlier start under this id has already done the work, so nothing more is sent.
      if ("run" in ready) return ready.run;
      const { values } = ready;
      const answer = await withEncodedErrors(() =>
        sendWithOrigin(workspaceId, "ORCHESTRATION_RUN_START", orchestrationId, undefined, values, (origin) =>
          scope.api.startOrchestrationRunV1(orchestrationId, {
            inputs: present({ values, userText }),
            ...(expectedDefinitionVersion !== undefined && { expectedDefinitionVersion }),
            requestId,
            ...origin,
          }),
        ),
      );
      const run = runOf(orchestrationId, answer);
      // Goes by the snapshot in the answer, which is the run's own graph; the definition loaded
      // above may have changed in the meantime.
      if (hasLocalMcpNode(valueAt(answer, "definitionSnapshot"))) startLocalMcpLoop(scope, run.id);
      return run;
    },

    async startNodeRun(
      workspaceId: string,
      orchestrationId: string,
      nodeId: string,
      inputs: ValueRecord,
      _locale: Locale,
      pageRequestId?: string,
    ): Promise<OrchestrationRun> {
      const requestId = requireRequestId(pageRequestId);
      requireOrchestrationId(orchestrationId);
      requireUuid(nodeId, "DESKTOP_ORCHESTRATION_NODE_ID_INVALID");
      const scope = await context(workspaceId);
      const { nodes } = await current(scope, orchestrationId);
      // Only the node to be run counts: a local tool elsewhere in the graph asks for no origin. A
      // node that isn't in the definition gives false here, and the request is still sent.
      const isLocal = nodes.find(({ id }) => id === nodeId)?.componentKey === LOCAL_MCP_COMPONENT;
      requireOrigin(isLocal);
      const values = inputsOf(inputs);
      const answer = await sendWithOrigin(
        workspaceId,
        "ORCHESTRATION_NODE_RUN_START",
        orchestrationId,
        nodeId,
        values,
        (origin) =>
          scope.api.startOrchestrationNodeRunV1(orchestrationId, nodeId, {
            inputs: { values },
            requestId,
            ...origin,
          }),
      );
      const run = runOf(orchestrationId, answer);
      if (isLocal) startLocalMcpLoop(scope, run.id);
      return run;
    },

    async startDebugRun({
      workspaceId,
      orchestrationId,
      expectedDefinitionVersion,
      inputs,
      debugPolicy: policy,
      requestId: pageRequestId,
      attachments = [],
      userText,
    }: NamedInput<typeof orchestrationsRequests, "startDebugRun">): Promise<OrchestrationRun> {
      const requestId = requireRequestId(pageRequestId);
      requireOrchestrationId(orchestrationId);
      requireVersion(expectedDefinitionVersion);
      const scope = await context(workspaceId);
      const isLocal = hasLocalMcpNode(await current(scope, orchestrationId));
      requireOrigin(isLocal);
      const given = inputsOf(inputs);
      // Parsed before the upload, so that a malformed policy fails without a file having been
      // sent.
      const debugPolicy = parseDebugRunPolicy(policy);
      const ready = await upload(scope, orchestrationId, requestId, given, attachments);
      if ("run" in ready) return ready.run;
      const { values } = ready;
      const answer = await sendWithOrigin(
        workspaceId,
        "ORCHESTRATION_DEBUG_RUN_START",
        orchestrationId,
        undefined,
        values,
        (origin) =>
          scope.api.startOrchestrationDebugRunV1(orchestrationId, {
            expectedDefinitionVersion,
            inputs: present({ values, userText }),
            debugPolicy: {
              ...debugPolicy,
              breakBeforeNodeIds: [...debugPolicy.breakBeforeNodeIds],
              conditionalBreakpoints: [...debugPolicy.conditionalBreakpoints],
            },
            requestId,
            ...origin,
          }),
      );
      const run = runOf(orchestrationId, answer);
      // Stricter than an ordinary start: breakpoints and mocks name nodes of one definition, so a
      // run of version 8 where 7 was expected counts as an invalid response.
      if (run.definitionVersion !== expectedDefinitionVersion) throw invalidResponse();
      if (isLocal) startLocalMcpLoop(scope, run.id);
      return run;
    },
  };
}
