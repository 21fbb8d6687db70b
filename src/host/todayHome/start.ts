/*
 * Registers the services of the today home as one step of the host's start: records, insights,
 * moments, briefs and a tool service. The step itself looks up the sign-in and the companion,
 * registers folders and callbacks, and sets up lazy entries; their modules are imported and their
 * services built at first use. It names digitalCompanion as the step to come before it.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { digitalCompanion, digitalCompanionService } from "../digitalCompanion/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { requireService } from "../../main/requestRows.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { todayHomeTools } from "./tokens.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { todayBriefs } from "./briefs.ts";
import { todayMoments } from "./moments.ts";

export const todayHome: StartStep = {
  name: "today home",
  after: [digitalCompanion],
  run(host) {
    const { client, service } = host.use(desktopAuth);
    const companion = host.use(digitalCompanionService);
    host.services.todayRecords = lazy(async () => {
      const { createDesktopTodayRecordsService } = await import("../../main/todayHome/records.ts");
      return createDesktopTodayRecordsService(client, service);
    });
    const tools = lazy(async () => {
      // The modules and both services load side by side. records comes from the entry set above;
      // productSettings isn't set in this step and is looked up when the tools are loaded, not
      // during the start.
      const [
        { DesktopTodayHomeToolService },
        { canUseWorkbenchWorkspace, identityChanged },
        { workspaceScope },
        { SETTINGS_SCOPE },
        records,
        settings,
      ] = await Promise.all([
        import("../../main/todayHome/agentTools.ts"),
        import("../../main/identity/ownerAccess.ts"),
        import("../../main/identity/workspaceScope.ts"),
        import("../../main/productSettings/core.ts"),
        requireService(host.services, "todayRecords").load(),
        requireService(host.services, "productSettings").load(),
      ]);
      const scopeOf = workspaceScope(service, SETTINGS_SCOPE, client);
      return new DesktopTodayHomeToolService({
        async hasSystems(workspaceId) {
          const { api } = await scopeOf(workspaceId);
          // What counts is the list of counts per application, not the to-dos returned: if it is
          // empty, there are no outside systems.
          const directory = await api.listExternalTodosV1("ALL", "", "", 1, 1, "true", "", "");
          return directory.applicationCounts.length > 0;
        },
        records,
        // Members for to-dos of outside systems, where the service has them.
        todos: settings as object,
        // Every message of the workbench asks, so it must not wait for the control plane.
        async assertWorkbenchActor(workspaceId, actorId) {
          const state = await service.localStatus();
          const isCurrent = state.authenticated && state.actorId === actorId;
          // The actor who asks must be the one signed in, and that sign-in must be able to use the
          // workspace. Either failing is reported as a changed identity.
          if (!isCurrent || !canUseWorkbenchWorkspace(state, workspaceId)) throw identityChanged();
        },
      });
    });
    host.provide(todayHomeTools, tools);
    // Both tokens get the same lazy entry, so their users share it.
    host.provide(workbenchPorts.todayHomeTool, tools);
    // The store below and the removal by conversation work on this same folder value, so it has to
    // be registered before them.
    const insights = host.memberFolder("today-insights", async (owner, folder) =>
      (await import("./insightStore.ts")).removeInsightsOf(folder, owner),
    );
    host.conversationData.push(async (sessionId) =>
      (await import("./insightStore.ts")).removeConversationInsights(insights, sessionId),
    );
    host.services.todayInsights = lazy(async () => {
      const [{ createDesktopTodayInsightsService }, { createInsightStore }] = await Promise.all([
        import("../../main/todayHome/insights.ts"),
        import("./insightStore.ts"),
      ]);
      return createDesktopTodayInsightsService({
        identity: service,
        // Handed over as a function, so the companion's service is loaded when the insights call
        // for it and not when they are built.
        companion: () => companion.load(),
        store: createInsightStore(insights),
      });
    });
    // Called during the start although its service is lazy, because the call also registers the
    // folder of the work receipts.
    host.services.todayMoments = todayMoments(host);
    host.services.todayBriefs = todayBriefs(host);
  },
};
