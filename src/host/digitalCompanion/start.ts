/*
 * Wires the digital companion into the host: its memory, its service, its windows and the refresh
 * of its memory files. The three parts are lazy and build on each other, windows on the companion
 * and the companion on memory, so the step itself mostly registers callbacks and provides the
 * parts to others. Changes of identity reach both the windows and the memory refresh, while
 * realtime messages and a returning connection reach the refresh alone or together with waiting
 * moment work. Work that can wait holds until host.calm before it loads anything.
 */
import { TODAY_COMPANION_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { CompanionMemoryService } from "../../main/digitalCompanion/memory/requests.ts";
import type { DesktopDigitalCompanionService } from "../../main/digitalCompanion/service.ts";
import { requireService } from "../../main/requestRows.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import {
  DESKTOP_DIGITAL_COMPANION_CHANGED_CHANNEL,
  DESKTOP_DIGITAL_COMPANION_PET_DRAG_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { recordDesktopError, recordDesktopFileSelection } from "../diagnostics/log.ts";
import { companionMemoryExport } from "../files/textExports.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { todayHomeTools } from "../todayHome/tokens.ts";
import { navigationRules } from "../window/configureWindow.ts";
import { installContextMenu } from "../window/contextMenu.ts";
import { showDesktopPage, showDesktopWindow } from "../window/desktopWindow.ts";
import { installExternalNavigation } from "../window/navigation.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { surfaceWindows } from "../window/surfaceWindow.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { forgetInConversations, workbenchRuntime } from "../workbench/tokens.ts";
import { createMemoryRefresh } from "./memoryRefresh.ts";

/** For the windows, the home page and the brief. */
export const digitalCompanionService = serviceToken<Lazy<DesktopDigitalCompanionService>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);
export const companionMemoryService = serviceToken<Lazy<CompanionMemoryService>>(
  "IPC_CAPABILITY_UNAVAILABLE",
);

export const digitalCompanion: StartStep = {
  name: "digital companion",
  after: [realtime],
  run(host) {
    const { client, service: identity, baseUrl, network } = host.use(desktopAuth);
    const isSilent = () => network.isSilent;
    const pendingEdits = host.memberFolder("private-memory/pending-edits", async (owner, folder) => [
      (await import("./editQueue.ts")).pendingEditsFile(folder, owner),
    ]);
    const companions = host.memberFolder("digital-companions", async (owner, folder) => {
      const { createDigitalCompanionStore } = await import("./store.ts");
      return [await createDigitalCompanionStore(folder).removeOwner(owner)];
    });

    const memory = lazy(async () => {
      // The modules are imported inside the lazy parts, so starting the host doesn't wait for
      // them.
      const [{ createCompanionMemoryService }, { createCompanionMemoryEditQueue }] = await Promise.all([
        import("../../main/digitalCompanion/memory/requests.ts"),
        import("./editQueue.ts"),
      ]);
      const queue = createCompanionMemoryEditQueue(pendingEdits);
      return createCompanionMemoryService({ client, identity, baseUrl, fetchImpl: fetch, queue, isSilent });
    });

    const companion = lazy(async () => {
      const [
        { createDesktopDigitalCompanionService },
        { createDigitalCompanionStore },
        { createMemoryFilePicker },
        { createCompanionMemoryEvaluator },
        settings,
      ] = await Promise.all([
        import("../../main/digitalCompanion/service.ts"),
        import("./store.ts"),
        import("./memoryPicker.ts"),
        import("../../main/digitalCompanion/memory/evaluator.ts"),
        host.services.productSettings?.load(),
      ]);
      // Without a productSettings service the optional call gives undefined, and loading the
      // companion fails here before anything is built.
      if (!settings) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
      const { application, dialogs } = host.shell;
      const service = createDesktopDigitalCompanionService({
        identity,
        // Looked up at the call, not while the service is being built; onForgotten below does the
        // same.
        workbench: () => host.use(workbenchRuntime).load(),
        store: createDigitalCompanionStore(companions),
        preferences: { ...settings, ...(await memory.load()) },
        files: {
          ...host.use(companionMemoryExport),
          pick: createMemoryFilePicker({
            homeDirectory: application.paths.home,
            platform: process.platform,
            async showDialog(dialog) {
              // A destroyed window can't be the parent of a dialog, so the dialog then opens
              // without one.
              const parent = host.mainWindow?.destroyed ? undefined : host.mainWindow;
              // An empty selection gives undefined here, which the picker takes as a cancel.
              return (await dialogs.open({ ...dialog, parent, select: "file" }))[0];
            },
          }),
          reportSelection: recordDesktopFileSelection,
        },
        evaluator: createCompanionMemoryEvaluator(client, identity),
        isSilent,
        onForgotten: (factIds) => host.use(forgetInConversations)(factIds),
        async defaultModel(workspaceId) {
          const [{ conversationModel }, { workspaceScope }] = await Promise.all([
            import("../../main/modelProviders/conversationModel.ts"),
            import("../../main/identity/workspaceScope.ts"),
          ]);
          const { api } = await workspaceScope(
            identity,
            { denied: "DIGITAL_COMPANION_SCOPE_DENIED" },
            client,
          )(workspaceId);
          return conversationModel(api);
        },
        reportFailure: recordDesktopError,
      });
      // Asked for at each use, so a missing todayMoments service fails that one call and not the
      // loading of the companion.
      const moments = async () => requireService(host.services, "todayMoments").load();
      service.setMomentWorkPort({
        loadContext: async (...values) => ({
          ...(await (await moments()).loadTodayMomentsContext(...values)),
        }),
        async bind(...values) {
          await (await moments()).bindTodayMomentsWorkAction(...values);
        },
        async sync(...values) {
          // The companion learns only whether the result now has a source, not the result itself.
          return (await (await moments()).syncTodayMomentWorkResult(...values)).resultSource !== undefined;
        },
        reportFailure: (code) => recordDesktopError(code, new Error(code), { route: "desktop://home" }),
      });
      // The home tools are optional: find may give nothing, and the companion then works without
      // them.
      const homeTools = await host.find(todayHomeTools)?.load();
      if (homeTools) service.setTodayHomeTool(homeTools);
      // The subscription lasts as long as the service and is ended by the host's cleanup on quit.
      // Each snapshot goes to all windows, whichever are open at that moment.
      host.quit.cleanup.push(
        service.subscribe((snapshot) => {
          for (const window of host.shell.windows())
            sendToLiveWindow(window, DESKTOP_DIGITAL_COMPANION_CHANGED_CHANNEL, snapshot);
        }),
      );
      return service;
    });

    const windows = lazy(async () => {
      const [service, { ShellDigitalCompanionWindowManager }] = await Promise.all([
        companion.load(),
        import("./windows/manager.ts"),
      ]);
      const manager = new ShellDigitalCompanionWindowManager({
        companion: service,
        open: (options) => host.use(surfaceWindows).open(options),
        menus: host.shell.menus,
        mainWindow: () => host.mainWindow,
        openApplication: (route) =>
          route === undefined ? showDesktopWindow(host) : showDesktopPage(host, route),
        configure(window, t) {
          const openLink = installExternalNavigation(window, navigationRules(host));
          installContextMenu(host.shell, window, t, openLink);
        },
      });
      // The manager needs the service to be built, so the service gets its window port afterwards.
      // That lets the companion load without windows and avoids a circle between the two.
      service.setWindowPort(manager);
      return manager;
    });
    host.shell.requests.on(DESKTOP_DIGITAL_COMPANION_PET_DRAG_CHANNEL, (_dragging, { window }) => {
      // Uses the manager only if there is one already; a drag never loads it. The answer is true
      // in both cases.
      windows.current?.petDragged(window);
      return true;
    });
    let newest: DesktopAuthState | undefined;
    host.identityFollowers.push({
      failureCode: "DIGITAL_COMPANION_WINDOW_RECONCILE_FAILED",
      async reconcile(state) {
        // Noted before any waiting, so that an older call can tell that it has been overtaken.
        newest = state;
        // Signing out doesn't wait for calm and doesn't load a manager merely to reconcile it. It
        // still replaces the newest state, which stops a sign-in that is waiting below.
        if (!state.authenticated) return windows.ifLoaded((manager) => manager.reconcile(state));
        await host.calm;
        const manager = await windows.load();
        // If state A waits here while B arrives, A finds that newest is B and does nothing, so the
        // windows never go back to an outdated member or workspace.
        return newest === state ? manager.reconcile(state) : undefined;
      },
    });

    host.services.companionMemory = memory;
    host.services.digitalCompanion = companion;
    host.provide(companionMemoryService, memory);
    host.provide(digitalCompanionService, companion);
    // One lazy companion stands behind both ports and the service token, so they all share a
    // single instance.
    host.provide(workbenchPorts.companionMemoryTool, companion);
    host.provide(workbenchPorts.digitalCompanion, companion);

    const refresh = createMemoryRefresh({
      // Asks for the local status, which createMemoryRefresh compares with the wanted workspace
      // and member before it starts a run.
      status: () => identity.localStatus(),
      reportFailure: (failure) => recordDesktopError("COMPANION_MEMORY_FILE_SYNC_FAILED", failure),
      async refresh(workspaceId, actorId) {
        await host.calm;
        // Queued edits go first. If draining them fails, the files aren't refreshed in this run,
        // and the failure is reported.
        await (await memory.load()).drainCompanionMemoryEdits(workspaceId, actorId);
        await (await companion.load()).refreshMemoryFiles(workspaceId);
      },
    });
    const { interceptors, onlineListeners } = host.use(hostRealtime);
    // The state is at hand here, so start takes it directly; it ignores one that is signed out or
    // has no workspace.
    host.identityFollowers.push({
      failureCode: "COMPANION_MEMORY_FILE_SYNC_FAILED",
      reconcile: refresh.start,
    });
    onlineListeners.push((workspaceId) => {
      // No member is named, so whoever is working in this workspace gets the refresh.
      refresh.startFor(workspaceId);
      void host.calm
        .then(async () => (await companion.load()).resumeMomentWork(workspaceId))
        // Whoever has left the workspace meanwhile comes back to it with a connection.
        .catch(() => undefined);
    });
    interceptors.push((message) => {
      // A gap may carry an event too, and it counts like an ordinary one. Other kinds of message
      // leave this undefined and start nothing.
      const event = message.kind === "event" || message.kind === "gap" ? message.event : undefined;
      if (
        event?.eventType === TODAY_COMPANION_CHANGED_EVENT &&
        (event.payload as { readonly area?: unknown } | null)?.area === "memory"
      )
        refresh.startFor(message.workspaceId, event.targetUserId);
      return false;
    });
  },
};
