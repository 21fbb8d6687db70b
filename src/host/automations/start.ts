import type { AutomationCreator } from "../../main/agentRuntime/executionHost.ts";
import type { ConversationWorkbench } from "../../main/automations/scope.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workspaceModelGateway } from "../modelGateway/modelGateway.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

export const automations: StartStep = {
  name: "automations",
  run(host) {
    const { service: identity, workspaceClient, baseUrl } = host.use(desktopAuth);
    const runtime = async () => host.use(workbenchRuntime).load();
    // The workbench asks for the service while it is built, so it is loaded with the first call.
    const workbench: ConversationWorkbench = {
      getSession: async (sessionId) => (await runtime()).workbench.getSession(sessionId),
      listSessions: async (workspaceId) => (await runtime()).workbench.listSessions(workspaceId),
      findSessions: async (...search) => (await runtime()).workbench.findSessions(...search),
      createSession: async (request) => (await runtime()).workbench.createSession(request),
      stop: async (...session) => (await runtime()).workbench.stop(...session),
    };
    const bindingsFile = host.memberFolder(
      "automations/workspace-conversations.json",
      async ({ workspaceId, actorId }) => {
        await (await bindings.load()).deleteAll(workspaceId, actorId);
        return [];
      },
    );
    const bindings = lazy(async () => {
      const { JsonAutomationWorkspaceConversationStore } = await import("./bindingStore.ts");
      return new JsonAutomationWorkspaceConversationStore(bindingsFile);
    });
    const service = lazy(async () => {
      const [{ DesktopAutopilotsService: Service }, store] = await Promise.all([
        import("../../main/automations/service.ts"),
        bindings.load(),
      ]);
      return new Service({
        identity,
        workspaceClient,
        baseUrl,
        executionOrigin: host.use(executionOrigin),
        hasStepRules: (workspaceId) => host.use(workspaceModelGateway).hasStepRules(workspaceId),
        conversations: {
          workbench,
          directories: {
            approve: async (...selection) => (await runtime()).directories.approve(...selection),
            createManagedAndApprove: async (...directory) =>
              (await runtime()).directories.createManagedAndApprove(...directory),
          },
          store,
        },
      });
    });
    host.services.autopilots = service;
    const creator: AutomationCreator = {
      createAutomationFromWorkbench: async (...values) =>
        (await service.load()).createAutomationFromWorkbench(...values),
      listConnectorsFromWorkbench: async (...values) =>
        (await service.load()).listConnectorsFromWorkbench(...values),
      manageAutomationFromWorkbench: async (...values) =>
        (await service.load()).manageAutomationFromWorkbench(...values),
    };
    host.provide(
      workbenchPorts.automationCreator,
      lazy(() => creator),
    );
  },
};
