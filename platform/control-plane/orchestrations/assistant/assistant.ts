import { orchestrationAssistantOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrationAssistant.ts";
import { controlPlaneModule } from "../../module.ts";
import { provide } from "../../services.ts";
import { orchestrationRemovalObservers } from "../services.ts";
import { AssistantBuilds, assistantBuilds, requireAssistant } from "./builds.ts";
import { changeCatalog, deleteScenario, pageScenarios, saveScenario } from "./scenarios.ts";
import { operateSession, operateWorkspace } from "./sessions.ts";
import { storeSources } from "./sources.ts";
import { assistantMigrations, deleteConversationsOf } from "./store.ts";
import { deleteSuitesOf, operateTestSuite, suiteTable } from "./testSuites.ts";

/** Builds orchestrations from descriptions, and tests them. */
export const orchestrationAssistant = controlPlaneModule({
  name: "orchestration-assistant",
  dependsOn: ["orchestrations", "orchestration-runs", "models"],
  operations: orchestrationAssistantOperations,
  migrations: {
    ...assistantMigrations,
    "create-orchestration-test-suites": suiteTable.createTable(),
  },
  provides: [
    provide(assistantBuilds, (plane) => new AssistantBuilds(plane)),
    provide(orchestrationRemovalObservers, (plane) => (scope, id) => {
      deleteConversationsOf(plane, scope, id);
      deleteSuitesOf(plane, scope, id);
    }),
  ],
  start: (plane) => () => plane.service(assistantBuilds).stop(),
  handlers(plane) {
    const builds = plane.service(assistantBuilds);
    return {
      buildOrchestrationAssistantV1: (caller, _tenant, _workspace, id, request) =>
        builds.build(caller, id, request),
      resumeOrchestrationAssistantV1: (caller, _tenant, _workspace, id, { progressOnly }) =>
        builds.resume(caller, id, progressOnly),
      repairOrchestrationAssistantV1: (caller, _tenant, _workspace, id, request) =>
        builds.repair(caller, id, request),
      bindOrchestrationAssistantV1: (caller, _tenant, _workspace, id, bindings) =>
        builds.bind(caller, id, bindings),
      operateOrchestrationAssistantSessionV1: (caller, _tenant, _workspace, id, request) =>
        operateSession(plane, caller, id, request, () => builds.forget(caller, id)),
      operateOrchestrationAssistantWorkspaceV1: (caller, _tenant, _workspace, request) =>
        operateWorkspace(plane, caller, request),
      async uploadOrchestrationAssistantSourcesV1(caller, _tenant, _workspace, { sources }) {
        requireAssistant(plane, caller);
        return { sources: await storeSources(plane, caller, sources) };
      },
      generateOrchestrationGraphDiffV1: (caller, _tenant, _workspace, id, request) =>
        builds.graphDiff(caller, id, request),
      generateOrchestrationConfigurationDiffV1: (caller, _tenant, _workspace, id, request) =>
        builds.configurationDiff(caller, id, request),

      operateOrchestrationTestSuiteV1: (caller, _tenant, _workspace, id, { operation, originAssertion }) =>
        operateTestSuite(plane, caller, id, operation, originAssertion),

      pageOrchestrationScenariosV1: (caller, _tenant, _workspace, request) =>
        pageScenarios(plane, caller, request),
      saveOrchestrationScenarioV1: (caller, _tenant, _workspace, input) => saveScenario(plane, caller, input),
      mutateOrchestrationScenariosV1: (caller, _tenant, _workspace, command) =>
        changeCatalog(plane, caller, command),
      deleteOrchestrationScenarioV1: (caller, _tenant, _workspace, id, tag) =>
        deleteScenario(plane, caller, id, tag),
    };
  },
});
