import * as z from "zod/mini";
import {
  assistantSessionRequest,
  assistantSources,
  assistantWorkspaceRequest,
  buildBindings,
  buildRepair,
  buildRequest,
  MAX_ORCHESTRATION_SOURCES,
  ORCHESTRATION_SOURCE_MAX_BYTES,
  type AssistantSession,
  type AssistantWorkspace,
  type ConfigurationDiff,
  type GraphDiff,
  type OrchestrationBuildResponse,
} from "../../orchestrations/assistant/build.ts";
import {
  scenarioCatalogCommand,
  scenarioInput,
  type AssistantScenario,
  type ScenarioPage,
  type ScenarioPageRequest,
} from "../../orchestrations/assistant/scenarios.ts";
import { suiteOperation, type OrchestrationSuiteAnswer } from "../../orchestrations/assistant/testSuites.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import { count, filled, list, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const ASSISTANT = `${WORKSPACE}/orchestrations/{orchestrationId}/assistant`;
const SCENARIOS = `${WORKSPACE}/orchestration-scenarios`;
const workspace = ["tenantId", "workspaceId"] as const;
const orchestration = [...workspace, "orchestrationId"] as const;

/** A model may need several answers. */
const GENERATION_TIMEOUT_MS = 10 * 60_000;
/** Base64 takes a third more. */
const MAX_SOURCES_BYTES = MAX_ORCHESTRATION_SOURCES * ORCHESTRATION_SOURCE_MAX_BYTES * 1.4;

const diff = () => ({ expectedVersion: count, nodeIds: list(uuid, 100), prompt: filled(4000) });

export const orchestrationAssistantOperations = {
  /** Goes on when the connection breaks: `resumeOrchestrationAssistant` then has the answer. */
  buildOrchestrationAssistant: operation(`POST ${ASSISTANT}/builds`, ...orchestration, body(buildRequest))
    .timeout(GENERATION_TIMEOUT_MS)
    .maxBody(MAX_SOURCES_BYTES)
    .returns<OrchestrationBuildResponse>(),
  /** The member's last build; undefined when there is none for this version. */
  resumeOrchestrationAssistant: operation(
    `POST ${ASSISTANT}:resume`,
    ...orchestration,
    body(
      z.lazy(() =>
        z.strictObject({ expectedVersion: count, nodeIds: list(uuid, 100), progressOnly: z.boolean() }),
      ),
    ),
  ).returns<OrchestrationBuildResponse | undefined>(),
  repairOrchestrationAssistant: operation(`POST ${ASSISTANT}:repair`, ...orchestration, body(buildRepair))
    .timeout(GENERATION_TIMEOUT_MS)
    .returns<OrchestrationBuildResponse>(),
  bindOrchestrationAssistant: operation(
    `POST ${ASSISTANT}:bind`,
    ...orchestration,
    body(buildBindings),
  ).returns<OrchestrationBuildResponse>(),
  orchestrationAssistantSession: operation(
    `POST ${ASSISTANT}/session`,
    ...orchestration,
    body(assistantSessionRequest),
  )
    .maxBody(8 * 1024 * 1024)
    .returns<AssistantSession>(),
  orchestrationAssistantWorkspace: operation(
    `POST ${WORKSPACE}/orchestration-assistant`,
    ...workspace,
    body(assistantWorkspaceRequest),
  ).returns<AssistantWorkspace>(),
  /** Their texts serve later builds. */
  uploadOrchestrationAssistantAttachments: operation(
    `POST ${WORKSPACE}/orchestration-assistant/sources`,
    ...workspace,
    body(assistantSources),
  )
    .timeout(GENERATION_TIMEOUT_MS)
    .maxBody(MAX_SOURCES_BYTES)
    .returns<{ readonly sources: readonly { readonly id: string; readonly name: string }[] }>(),
  generateOrchestrationGraphDiff: operation(
    `POST ${ASSISTANT}:graph-diff`,
    ...orchestration,
    body(z.lazy(() => z.strictObject({ ...diff(), repair: z.boolean() }))),
  )
    .timeout(GENERATION_TIMEOUT_MS)
    .returns<GraphDiff>(),
  generateOrchestrationConfigurationDiff: operation(
    `POST ${ASSISTANT}:configuration-diff`,
    ...orchestration,
    body(z.lazy(() => z.strictObject({ ...diff(), nodeIds: list(uuid, 20, 1) }))),
  )
    .timeout(GENERATION_TIMEOUT_MS)
    .returns<ConfigurationDiff>(),

  operateOrchestrationTestSuite: operation(
    `POST ${WORKSPACE}/orchestrations/{orchestrationId}/test-suites`,
    ...orchestration,
    body(
      z.lazy(() =>
        z.strictObject({ operation: suiteOperation, originAssertion: z.optional(originAssertionSchema) }),
      ),
    ),
  )
    .timeout(GENERATION_TIMEOUT_MS)
    .returns<OrchestrationSuiteAnswer>(),

  loadOrchestrationScenarioPage: operation(
    `GET ${SCENARIOS}`,
    ...workspace,
    query<ScenarioPageRequest>(),
  ).returns<ScenarioPage>(),
  saveOrchestrationScenario: operation(`POST ${SCENARIOS}`, ...workspace, body(scenarioInput))
    .creates()
    .role("ADMIN")
    .returns<AssistantScenario>(),
  mutateOrchestrationScenarioCatalog: operation(
    `POST ${SCENARIOS}:change`,
    ...workspace,
    body(scenarioCatalogCommand),
  ).role("ADMIN"),
  deleteOrchestrationScenario: operation(
    `DELETE ${SCENARIOS}/{scenarioId}`,
    ...workspace,
    "scenarioId",
    entityTag,
  ).role("ADMIN"),
};
