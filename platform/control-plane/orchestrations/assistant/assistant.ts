/*
 * Wires the orchestration assistant into the control plane: its migrations, the service that runs
 * builds, the clean-up when an orchestration is removed, and the handlers of its operations.
 * Handlers mostly pass their arguments on, and leave tenant and workspace unused because the
 * caller goes along to what they call. Builds go through the `AssistantBuilds` that the plane
 * gives out under `assistantBuilds`; it keeps running jobs in memory, so the handlers and the stop
 * function must get the same instance. Sessions, sources, scenarios and test suites are plain
 * functions that take the plane instead.
 */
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
      // Conversations and test suites are kept apart from the orchestration, so both have to be
      // deleted here or they would outlive it.
      deleteConversationsOf(plane, scope, id);
      deleteSuitesOf(plane, scope, id);
    }),
  ],
  // What `start` returns is the function that ends the module: it aborts the running builds and
  // waits until they have settled.
  start: (plane) => () => plane.service(assistantBuilds).stop(),
  handlers(plane) {
    const builds = plane.service(assistantBuilds);
    return {
      buildOrchestrationAssistant: (caller, _tenant, _workspace, id, request) =>
        builds.build(caller, id, request),
      resumeOrchestrationAssistant: (caller, _tenant, _workspace, id, { progressOnly }) =>
        builds.resume(caller, id, progressOnly),
      repairOrchestrationAssistant: (caller, _tenant, _workspace, id, request) =>
        builds.repair(caller, id, request),
      bindOrchestrationAssistant: (caller, _tenant, _workspace, id, bindings) =>
        builds.bind(caller, id, bindings),
      // The callback lets a session operation drop the build of this orchestration, with its
      // running job, without knowing `AssistantBuilds`.
      orchestrationAssistantSession: (caller, _tenant, _workspace, id, request) =>
        operateSession(plane, caller, id, request, () => builds.forget(caller, id)),
      orchestrationAssistantWorkspace: (caller, _tenant, _workspace, request) =>
        operateWorkspace(plane, caller, request),
      // The check comes first, so a caller who may not use the assistant is refused before
      // anything is stored.
      async uploadOrchestrationAssistantAttachments(caller, _tenant, _workspace, { sources }) {
        requireAssistant(plane, caller);
        return { sources: await storeSources(plane, caller, sources) };
      },
      generateOrchestrationGraphDiff: (caller, _tenant, _workspace, id, request) =>
        builds.graphDiff(caller, id, request),
      generateOrchestrationConfigurationDiff: (caller, _tenant, _workspace, id, request) =>
        builds.configurationDiff(caller, id, request),

      operateOrchestrationTestSuite: (caller, _tenant, _workspace, id, { operation, originAssertion }) =>
        operateTestSuite(plane, caller, id, operation, originAssertion),

      loadOrchestrationScenarioPage: (caller, _tenant, _workspace, request) =>
        pageScenarios(plane, caller, request),
      saveOrchestrationScenario: (caller, _tenant, _workspace, input) => saveScenario(plane, caller, input),
      mutateOrchestrationScenarioCatalog: (caller, _tenant, _workspace, command) =>
        changeCatalog(plane, caller, command),
      deleteOrchestrationScenario: (caller, _tenant, _workspace, id, tag) =>
        deleteScenario(plane, caller, id, tag),
    };
  },
});
