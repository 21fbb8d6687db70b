/*
 * Provides the operations of the orchestration assistant, its scenarios and its test suites for
 * one orchestration scope. A typical operation checks its arguments first, then obtains an API
 * from one of three contexts, and sends the checked request. Many calls run inside a wrapper that
 * rewrites failures so that their code and status survive as text. Test suite runs can also carry
 * an assertion of where the execution came from.
 */
import {
  encodeOrchestrationApiError,
  OrchestrationApiError,
} from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import {
  validateOrchestrationAssistantWorkspace,
  validateOrchestrationBuildBindings,
  validateOrchestrationBuildRepair,
  validateOrchestrationBuildRequest,
  type AssistantSessionRequest,
  type AssistantWorkspaceRequest,
  type ConfigurationDiffRequest,
  type GraphDiffRequest,
  type OrchestrationBuildBindings,
  type OrchestrationBuildRepair,
  type OrchestrationBuildRequest,
  type OrchestrationSource,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  validateOrchestrationScenarioCatalogCommand,
  validateOrchestrationScenarioId,
  validateOrchestrationScenarioPageRequest,
  validateOrchestrationScenarioSaveInput,
  validateOrchestrationScenarioVersion,
  type ScenarioCatalogCommand,
  type ScenarioInput,
  type ScenarioPageRequest,
} from "@corvane/client-sdk/orchestrations/assistant/scenarios.ts";
import {
  validateOrchestrationSuiteOperation,
  type OrchestrationSuiteOperation,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import { orchestrationRunIntent } from "@corvane/client-sdk/orchestrations/runIntent.ts";
import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";
import { requireOrchestrationId, requireUuid, strongVersion, type OrchestrationScope } from "./scope.ts";

const MAX_PROMPT_LENGTH = 4000;

/** Of a failure only the message reaches a page, so its code and status travel in it. */
export async function orchestrationAssistantRequest<Result>(call: () => Promise<Result>): Promise<Result> {
  try {
    // The await is needed: returning the bare promise would let a rejection pass by the catch
    // block.
    return await call();
  } catch (failure) {
    // Only a message that is entirely a code counts. ORCHESTRATION_BUILD_STALE matches, but the
    // same text followed by a space and details does not, and leaves the code empty.
    const code =
      failure instanceof Error && /^ORCHESTRATION_[A-Z_]+$/.test(failure.message) ? failure.message : "";
    // Codes about outdated versions become a conflict: ORCHESTRATION_VERSION_CONFLICT gives 409,
    // while ORCHESTRATION_INPUT_INVALID gives 422.
    const status = /STALE|VERSION_CONFLICT/.test(code) ? 409 : 422;
    // A failure that can be encoded as it is takes precedence; the code found above is the
    // fallback. With neither, the message is empty and the original failure is thrown unchanged. A
    // rewritten error keeps the original as its cause.
    const message =
      encodeOrchestrationApiError(failure) ??
      (code && encodeOrchestrationApiError(new OrchestrationApiError({ code, message: code, status })));
    throw message ? new Error(message, { cause: failure }) : failure;
  }
}

/**
 * Both ends of the node range are allowed. A missing prompt is accepted, but a blank one is not,
 * and the length limit counts surrounding blanks too. So 4000 characters pass and 4001 fail.
 */
function requireRequest(
  {
    expectedVersion,
    nodeIds,
    prompt,
  }: Pick<GraphDiffRequest, "expectedVersion" | "nodeIds"> & { readonly prompt?: string },
  [minimum, maximum]: readonly [number, number],
): void {
  const isValid =
    isCount(expectedVersion) &&
    nodeIds.length >= minimum &&
    nodeIds.length <= maximum &&
    (prompt === undefined || (prompt.length <= MAX_PROMPT_LENGTH && prompt.trim() !== ""));
  if (!isValid) throw new Error("DESKTOP_ORCHESTRATION_COMMAND_INVALID");
  // Ids are checked after the count, so an oversized list is refused without going through its
  // entries.
  for (const id of nodeIds) requireUuid(id, "DESKTOP_ORCHESTRATION_ID_INVALID");
}

/** The build assistant, its scenarios and the test suites. */
export function assistantOperations(
  { context, accessContext, manageContext }: OrchestrationScope,
  executionOrigin: ExecutionOrigin | undefined,
) {
  // The contexts differ by task: assistant operations use accessContext, reading scenarios and
  // running test suites use context, and changing scenarios uses manageContext. A new operation
  // has to pick the one that fits its effect.
  return {
    async generateConfigurationDiff(
      workspaceId: string,
      orchestrationId: string,
      request: ConfigurationDiffRequest,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      // A configuration diff needs at least one node and takes up to 20. Its API failures are
      // passed on without the wrapper.
      requireRequest(request, [1, 20]);
      const { api } = await accessContext(workspaceId);
      return api.generateOrchestrationConfigurationDiff(orchestrationId, request);
    },
    async generateGraphDiff(
      workspaceId: string,
      orchestrationId: string,
      request: GraphDiffRequest,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      // Here the node list may be empty, so a graph diff can be requested without selecting nodes.
      requireRequest(request, [0, 100]);
      const { api } = await accessContext(workspaceId);
      return api.generateOrchestrationGraphDiff(orchestrationId, request);
    },
    async resumeAssistant(
      workspaceId: string,
      orchestrationId: string,
      expectedVersion: number,
      nodeIds: readonly string[],
      _locale: Locale,
      progressOnly = false,
    ) {
      requireOrchestrationId(orchestrationId);
      // No prompt is passed, so the prompt check is skipped and just version and nodes are tested.
      requireRequest({ expectedVersion, nodeIds }, [0, 100]);
      const { api } = await accessContext(workspaceId);
      const request = { expectedVersion, nodeIds, progressOnly };
      return orchestrationAssistantRequest(() => api.resumeOrchestrationAssistant(orchestrationId, request));
    },
    async buildAssistant(
      workspaceId: string,
      orchestrationId: string,
      request: OrchestrationBuildRequest,
      locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      // The locale argument is set after the spread, so it replaces one in the request, and it is
      // validated with the rest.
      const valid = validateOrchestrationBuildRequest({ ...request, locale });
      const { api } = await accessContext(workspaceId);
      return orchestrationAssistantRequest(() => api.buildOrchestrationAssistant(orchestrationId, valid));
    },
    async repairAssistant(
      workspaceId: string,
      orchestrationId: string,
      request: OrchestrationBuildRepair,
      locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      // As with a build, the caller's locale overrides the request's before validation, and the
      // validated value is what gets sent.
      const valid = validateOrchestrationBuildRepair({ ...request, locale });
      const { api } = await accessContext(workspaceId);
      return orchestrationAssistantRequest(() => api.repairOrchestrationAssistant(orchestrationId, valid));
    },
    async bindAssistant(
      workspaceId: string,
      orchestrationId: string,
      request: OrchestrationBuildBindings,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      const valid = validateOrchestrationBuildBindings(request);
      const { api } = await accessContext(workspaceId);
      return orchestrationAssistantRequest(() => api.bindOrchestrationAssistant(orchestrationId, valid));
    },
    async uploadAssistantAttachments(
      workspaceId: string,
      orchestrationId: string | undefined,
      sources: readonly OrchestrationSource[],
      _locale: Locale,
    ) {
      // The id may be absent and is then not checked. It is not part of the upload call in either
      // case, so the returned sources are not tied to an orchestration here.
      if (orchestrationId !== undefined) requireOrchestrationId(orchestrationId);
      const { api } = await accessContext(workspaceId);
      return (await api.uploadOrchestrationAssistantAttachments({ sources })).sources;
    },
    async assistantSession(
      workspaceId: string,
      orchestrationId: string,
      request: AssistantSessionRequest,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      const { api } = await accessContext(workspaceId);
      // Pages find its two codes in the message, which is the code of any refusal.
      return api.orchestrationAssistantSession(orchestrationId, request);
    },
    async assistantWorkspace(workspaceId: string, request: AssistantWorkspaceRequest, _locale: Locale) {
      const valid = validateOrchestrationAssistantWorkspace(request);
      // Reached only after the request has passed validation, so an invalid one costs no scope
      // lookup.
      const { api } = await accessContext(workspaceId);
      return orchestrationAssistantRequest(() => api.orchestrationAssistantWorkspace(valid));
    },

    async loadScenarioPage(workspaceId: string, request: ScenarioPageRequest, _locale: Locale) {
      const valid = validateOrchestrationScenarioPageRequest(request);
      const { api } = await context(workspaceId);
      return orchestrationAssistantRequest(() => api.loadOrchestrationScenarioPage(valid));
    },
    async mutateScenarioCatalog(workspaceId: string, command: ScenarioCatalogCommand, _locale: Locale) {
      const valid = validateOrchestrationScenarioCatalogCommand(command);
      const { api } = await manageContext(workspaceId);
      // Awaited without returning, so callers learn that the change succeeded but get no data
      // back.
      await orchestrationAssistantRequest(() => api.mutateOrchestrationScenarioCatalog(valid));
    },
    async saveScenario(workspaceId: string, input: ScenarioInput) {
      const valid = validateOrchestrationScenarioSaveInput(input);
      const { api } = await manageContext(workspaceId);
      return orchestrationAssistantRequest(() => api.saveOrchestrationScenario(valid));
    },
    async deleteScenario(workspaceId: string, scenarioId: string, version: number, _locale: Locale) {
      const id = validateOrchestrationScenarioId(scenarioId);
      // The version is validated as a number first and then turned into the tag the API expects,
      // so the deletion names the version the caller last saw.
      const tag = strongVersion(validateOrchestrationScenarioVersion(version));
      const { api } = await manageContext(workspaceId);
      await orchestrationAssistantRequest(() => api.deleteOrchestrationScenario(id, tag));
    },

    async testSuite(
      workspaceId: string,
      orchestrationId: string,
      operation: OrchestrationSuiteOperation,
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      const { api } = await context(workspaceId);
      // Validated once, after the context is resolved; both the request and the run intent below
      // use this result rather than the raw operation.
      const valid = validateOrchestrationSuiteOperation(operation);
      // The optional origin is spread beside the operation. Called without an argument it adds no
      // key, so both ways of sending share one request shape and one error wrapper.
      const send = (origin = {}) =>
        orchestrationAssistantRequest(() =>
          api.operateOrchestrationTestSuite(orchestrationId, { operation: valid, ...origin }),
        );
      // Operations other than RUN are sent directly, and so is a RUN when no execution origin was
      // supplied.
      if (valid.type !== "RUN" || !executionOrigin) return send();
      // The intent covers the workspace, the orchestration and the run's inputs, so it has to be
      // built from the same validated inputs that are sent. Inputs that are not an acceptable JSON
      // record fail here, before any request.
      const intent = orchestrationRunIntent(
        desktopRequestIntentDigest,
        workspaceId,
        "ORCHESTRATION_DEBUG_RUN_START",
        orchestrationId,
        undefined,
        boundedJsonRecord(valid.inputs, "DESKTOP_ORCHESTRATION_INPUT_INVALID"),
      );
      // The request is sent from inside the callback, once the assertion is at hand. If the
      // callback receives none, the run still goes out, just without that key.
      return executionOrigin.withOriginAssertion(workspaceId, intent, (originAssertion) =>
        send(originAssertion ? { originAssertion } : {}),
      );
    },
  };
}
