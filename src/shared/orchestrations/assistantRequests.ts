import {
  validateOrchestrationAssistantSession,
  validateOrchestrationAssistantWorkspace,
  validateOrchestrationBuildBindings,
  validateOrchestrationBuildRepair,
  validateOrchestrationBuildRequest,
  type AssistantSession,
  type AssistantWorkspace,
  type ConfigurationDiff,
  type GraphDiff,
  type OrchestrationBuildResponse,
  type OrchestrationSource,
} from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  validateOrchestrationScenarioCatalogCommand,
  validateOrchestrationScenarioId,
  validateOrchestrationScenarioPageRequest,
  validateOrchestrationScenarioSaveInput,
  validateOrchestrationScenarioVersion,
  type AssistantScenario,
  type ScenarioPage,
} from "@corvane/client-sdk/orchestrations/assistant/scenarios.ts";
import {
  validateOrchestrationSuiteOperation,
  type OrchestrationSuiteAnswer,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  optional,
  orNull,
  parsed,
  record,
  request,
  text,
} from "../ipc/contract.ts";
import { readField, readStringArrayAllowEmpty, refusePayload } from "../ipc/payload.ts";

const workspace = text("workspaceId");
const orchestration = text("orchestrationId");
const locale = oneOf("locale", supportedLocales);

const nodeIds = (minimum: number, maximum: number) =>
  argument("nodeIds", (payload, key): readonly string[] => {
    const ids = readStringArrayAllowEmpty(payload, key, maximum);
    return ids.length >= minimum ? ids : refusePayload();
  });

/** The build request's own rules hold for its sources, so they are checked in one. */
const sources = argument("sources", (payload, key): readonly OrchestrationSource[] => {
  const { sources: valid = [] } = validateOrchestrationBuildRequest({
    action: "DESCRIBE",
    expectedVersion: 0,
    clientRequestId: crypto.randomUUID(),
    nodeIds: [],
    prompt: "upload",
    planId: null,
    locale: supportedLocales[0],
    sources: readField(payload, key),
  });
  return valid;
});

export const assistantRequests = {
  generateConfigurationDiff: request(
    workspace,
    orchestration,
    record("request", integer("expectedVersion"), nodeIds(1, 20), text("prompt")),
    locale,
  )
    .as("configuration-diff")
    .returns<ConfigurationDiff>(),
  generateGraphDiff: request(
    workspace,
    orchestration,
    record("request", integer("expectedVersion"), nodeIds(0, 100), text("prompt"), flag("repair")),
    locale,
  )
    .as("graph-diff")
    .returns<GraphDiff>(),
  resumeAssistant: request(
    workspace,
    orchestration,
    integer("expectedVersion"),
    nodeIds(0, 100),
    locale,
    optional(flag("progressOnly")),
  )
    .as("assistant-resume")
    .returns<OrchestrationBuildResponse | undefined>(),
  buildAssistant: request(
    workspace,
    orchestration,
    parsed("request", validateOrchestrationBuildRequest),
    locale,
  )
    .as("assistant-build")
    .returns<OrchestrationBuildResponse>(),
  repairAssistant: request(
    workspace,
    orchestration,
    parsed("request", validateOrchestrationBuildRepair),
    locale,
  )
    .as("assistant-repair")
    .returns<OrchestrationBuildResponse>(),
  bindAssistant: request(
    workspace,
    orchestration,
    parsed("request", validateOrchestrationBuildBindings),
    locale,
  )
    .as("assistant-bind")
    .returns<OrchestrationBuildResponse>(),
  uploadAssistantAttachments: request(workspace, orNull(orchestration), sources, locale)
    .as("assistant-attachments")
    .returns<readonly { readonly id: string; readonly name: string }[]>(),
  assistantSession: request(
    workspace,
    orchestration,
    parsed("request", validateOrchestrationAssistantSession),
    locale,
  ).returns<AssistantSession>(),
  assistantWorkspace: request(
    workspace,
    parsed("request", validateOrchestrationAssistantWorkspace),
    locale,
  ).returns<AssistantWorkspace>(),
  loadScenarioPage: request(
    workspace,
    parsed("request", validateOrchestrationScenarioPageRequest),
    locale,
  ).returns<ScenarioPage>(),
  mutateScenarioCatalog: request(
    workspace,
    parsed("command", validateOrchestrationScenarioCatalogCommand),
    locale,
  ),
  saveScenario: request(
    workspace,
    parsed("input", validateOrchestrationScenarioSaveInput),
  ).returns<AssistantScenario>(),
  deleteScenario: request(
    workspace,
    argument("scenarioId", (payload, key) => validateOrchestrationScenarioId(readField(payload, key))),
    argument("version", (payload, key) => validateOrchestrationScenarioVersion(readField(payload, key))),
    locale,
  ),
  testSuite: request(
    workspace,
    orchestration,
    parsed("operation", validateOrchestrationSuiteOperation),
    locale,
  ).returns<OrchestrationSuiteAnswer>(),
};
