/*
 * Passes on what a workbench conversation does with orchestrations: launching them, paging through
 * its launches and cancelling them. Input is checked first, then `context` gives the API to call.
 * A launch is the one request that may carry an origin assertion, bound to an intent made from the
 * message itself. Once its receipt is back, the started runs get loops that make their local tool
 * calls.
 */
import {
  workbenchLaunchIntent,
  workbenchLaunchSchema,
  type WorkbenchLaunchHistoryRequest,
  type WorkbenchOrchestrationReceipt,
} from "@corvane/client-sdk/orchestrations/launches.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { LaunchAttachments } from "../../../shared/orchestrations/launchRequests.ts";
import type { ExecutionOrigin } from "../../hostProgram/executionOrigin.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import type { OrchestrationScope } from "../scope.ts";
import type { LocalMcpRuns } from "./localMcp.ts";

const INVALID = "IPC_PAYLOAD_INVALID";

/** Uploads files of an authorised folder. */
export type StageLaunchAttachments = (
  workspaceId: string,
  attachments: LaunchAttachments,
) => Promise<readonly string[]>;

/**
 * Both may be missing. Without an origin, launches go out with no assertion; without a stager,
 * only requests that do have attachments are refused.
 */
export interface LaunchPorts {
  readonly executionOrigin?: ExecutionOrigin | undefined;
  readonly stageAttachments?: StageLaunchAttachments | undefined;
}

/**
 * Undefined passes, so that an optional run id can be checked along with the required ones.
 */
function requireUuids(...ids: readonly (string | undefined)[]): void {
  if (!ids.every((id) => id === undefined || isUuid(id))) throw new Error(INVALID);
}

/** What workbench conversations start. */
export function workbenchLaunches(
  { context }: OrchestrationScope,
  { executionOrigin, stageAttachments }: LaunchPorts,
  { startLocalMcpLoop }: LocalMcpRuns,
) {
  return {
    async prepareWorkbenchOrchestrationAttachments(workspaceId: string, input: LaunchAttachments) {
      // Comes before the port is looked at, so that a launch without files works where nothing can
      // be staged.
      if (input.attachmentIds.length === 0) return [];
      if (!stageAttachments) throw new Error("WORKBENCH_ATTACHMENT_SCOPE_DENIED");
      return stageAttachments(workspaceId, input);
    },

    async sendWorkbenchOrchestration(
      workspaceId: string,
      sessionId: string,
      given: unknown,
    ): Promise<WorkbenchOrchestrationReceipt> {
      requireUuids(sessionId);
      const message = parse(workbenchLaunchSchema, given, INVALID);
      const scope = await context(workspaceId);
      // A function, because the assertion exists only once `withOriginAssertion` calls back with
      // it; without an origin it is called with none.
      const send = (originAssertion?: OriginAssertion) =>
        scope.api.launchWorkbenchOrchestrationsV1(sessionId, {
          ...message,
          ...(originAssertion && { originAssertion }),
        });
      // All targets go in one request: half a launch would leave runs that nobody knows of.
      const intent = workbenchLaunchIntent(desktopRequestIntentDigest, workspaceId, sessionId, message);
      const receipt = await (executionOrigin
        ? executionOrigin.withOriginAssertion(workspaceId, intent, send)
        : send());
      // A launch without a run has nothing to serve: of three launches with one null `runId`, two
      // get loops. The graphs aren't looked at here; a loop ends by itself when its run has
      // finished.
      for (const { runId } of receipt.launches) if (runId !== null) startLocalMcpLoop(scope, runId);
      return receipt;
    },

    async loadWorkbenchOrchestrations(
      workspaceId: string,
      sessionId: string,
      page: number,
      pageSize: number,
    ) {
      requireUuids(sessionId);
      const { api } = await context(workspaceId);
      return api.pageWorkbenchOrchestrationsV1(sessionId, { page, pageSize });
    },

    async loadWorkbenchOrchestrationHistory(
      workspaceId: string,
      sessionId: string,
      request: WorkbenchLaunchHistoryRequest,
    ) {
      requireUuids(sessionId);
      const { api } = await context(workspaceId);
      return api.getWorkbenchOrchestrationHistoryV1(sessionId, request);
    },

    async loadWorkbenchOrchestrationSummaries(workspaceId: string, sessionIds: readonly string[]) {
      const { api } = await context(workspaceId);
      return api.summarizeWorkbenchOrchestrationsV1({ sessionIds: [...sessionIds] });
    },

    async cancelWorkbenchOrchestration(
      workspaceId: string,
      sessionId: string,
      runId?: string,
    ): Promise<void> {
      requireUuids(sessionId, runId);
      const { api } = await context(workspaceId);
      // With a run id the request names that run; without one it names only the session.
      await api.cancelWorkbenchOrchestrationsV1(sessionId, runId ? { runId } : {});
    },
  };
}
