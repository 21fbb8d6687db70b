/*
 * Registers the workbench with the host without building it. The step sets up lazy loaders for the
 * runtime host, the usage reporter and the runtime, publishes tokens and services that load them
 * on demand, and hooks into identity changes, quit phases and data removal. The first use of the
 * runtime loads the runtime host, builds both engines over it and only then connects their changes
 * to the windows. Handlers that merely act on something already running go through current or
 * ifLoaded, so that leaving a workspace or quitting does not build it first.
 */
import { isNamedTimeZone } from "@corvane/client-sdk/identity/timeZones.ts";
import { followTimeZone } from "@corvane/node/timeZone.ts";
import { withoutWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import type { DesktopWorkbenchUsageReporter } from "../../main/workbench/usage/reporter.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import {
  DESKTOP_TIME_ZONE_CHANNEL,
  DESKTOP_WORKBENCH_CHANGED_CHANNEL,
  DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { DesktopAgentRuntimeLifecycle } from "../agentRuntime/lifecycle.ts";
import type { ShellAgentRuntimeHost } from "../agentRuntime/runtimeHost/agentRuntimeHost.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { ownerDirectory } from "../ownerData/removal.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { legacyProjectLookup } from "./files/start.ts";
import { endTurnsWithMembership } from "./membershipEnd.ts";
import type { ShellWorkbenchRuntime } from "./runtime.ts";
import { agentRuntimeLifecycle, forgetInConversations, workbenchRuntime } from "./tokens.ts";

/** Ties the runtime process to whoever is signed in, and ends it at quit after both engines have saved. */
function connectLifecycle(host: DesktopHost, runtimeHost: Lazy<ShellAgentRuntimeHost>) {
  // Needs workbenchRuntime to be provided already, so the step calls this function after providing
  // it.
  const runtime = host.use(workbenchRuntime);
  const prepareWorkbench = () => runtime.ifLoaded(({ workbench }) => workbench.prepareForQuit());
  const prepareMessages = () => runtime.ifLoaded(({ messageWorkbench }) => messageWorkbench.prepareForQuit());
  const stopHost = () => runtimeHost.ifLoaded((loaded) => loaded.stop());
  const lifecycle = new DesktopAgentRuntimeLifecycle({
    prepareWorkbench,
    prepareMessages,
    stopHost,
    // A conversation that needs it sooner starts it itself.
    async startHost() {
      await host.calm;
      // Asked after the wait, since a quit may have been requested during it; otherwise this would
      // start a process that the quit then has to stop.
      if (!host.quitRequested) await (await runtimeHost.load()).start();
    },
    // A runtime that was never built prepared nothing, so there is nothing to resume.
    resumeWorkbench: () => runtime.current?.workbench.resumeAfterAbortedQuit(),
    resumeMessages: () => runtime.current?.messageWorkbench.resumeAfterAbortedQuit(),
  });
  host.provide(agentRuntimeLifecycle, lifecycle);
  host.identityFollowers.push({
    failureCode: "WORKBENCH_RUNTIME_OWNER_RECONCILE_FAILED",
    unawaitedBy: ["identity:status", "identity:verify-code", "identity:restore", "identity:delete-workspace"],
    afterPush: true,
    reconcile: (state) => lifecycle.reconcile(state),
  });
  // Nothing may start the runtime again while the quit stops it.
  host.quit.atOnce.push(() => lifecycle.pauseForUpdate());
  // The host program waits for the formal runs of conversations, which end with their turns.
  host.quit.atOnce.push(prepareWorkbench, prepareMessages);
  // Both preparations are registered in the earlier phase too, so prepareForQuit has to bear being
  // called again. stopHost stands after them because the engines save before their process ends.
  host.quit.workbench.push(prepareWorkbench, prepareMessages, stopHost);
}

/** Connectors hold pages and sign-ins of a workspace, so they end when it is left. */
function endConnectorsWithWorkspace(host: DesktopHost, runtimeHost: Lazy<ShellAgentRuntimeHost>) {
  let workspaceId: string | undefined;
  host.identityFollowers.push({
    failureCode: "WORKBENCH_CONNECTORS_END_FAILED",
    reconcile(state) {
      const next = state.authenticated ? state.currentWorkspaceId : undefined;
      // The first state only sets the baseline. Going from undefined to "a" ends nothing, "a" to
      // "a" ends nothing, and "a" to "b" or to signed out ends the connectors. A runtime host that
      // was never loaded is not loaded for this.
      if (workspaceId !== undefined && next !== workspaceId) runtimeHost.current?.endConnectors();
      workspaceId = next;
    },
  });
}

/** The runtime host as sessions see it: it starts on demand only while the lifecycle allows that. */
function admittedOnly(host: DesktopHost, runtimeHost: ShellAgentRuntimeHost) {
  // Wraps a call so that admission is asked for each time, not once at creation. If admitStart
  // throws, the returned promise rejects and the runtime host is not touched.
  const admitted =
    <Result>(use: () => Promise<Result>) =>
    async () => {
      host.use(agentRuntimeLifecycle).admitStart();
      return use();
    };
  return {
    start: admitted(() => runtimeHost.start()),
    openChannel: admitted(() => runtimeHost.openChannel()),
    // Passes without admission, so connectors can still be ended while starts are refused.
    endConnectors: (sessionId?: string) => runtimeHost.endConnectors(sessionId),
  };
}

function connectUsageReporter(host: DesktopHost): Lazy<DesktopWorkbenchUsageReporter> {
  const { client, service } = host.use(desktopAuth);
  // The token is looked up inside the function because the step creates the reporter before it
  // provides the runtime. The reporter's queries below load the runtime if it is not there yet.
  const workbench = async () => (await host.use(workbenchRuntime).load()).workbench;
  const reporter = lazy(async () => {
    const { DesktopWorkbenchUsageReporter } = await import("../../main/workbench/usage/reporter.ts");
    return new DesktopWorkbenchUsageReporter(
      {
        // The two signatures differ in order: the reporter passes the bearer before the report,
        // the client takes it after.
        report: (tenantId, workspaceId, bearer, report) =>
          client.reportWorkbenchUsageV1(tenantId, workspaceId, report, bearer),
      },
      service,
      {
        listSessions: async (workspaceId) => (await workbench()).listSessions(workspaceId),
        usageSessions: async (workspaceId, ids) => (await workbench()).usageSessions(workspaceId, ids),
        usageSession: async (sessionId) => (await workbench()).usageSession(sessionId),
      },
      {
        onFailure: (failure, workspaceId) =>
          recordDesktopError("WORKBENCH_USAGE_REPORT_FAILED", failure, { workspaceId }),
      },
    );
  });
  host.identityFollowers.push({
    failureCode: "WORKBENCH_USAGE_RECONCILE_FAILED",
    // An identity change is what loads the reporter. Once it is loaded, reconcile is called at
    // once, without an await in between.
    reconcile: async (state) => (reporter.current ?? (await reporter.load())).reconcile(state),
  });
  host.quit.atOnce.push(() => reporter.ifLoaded((loaded) => loaded.dispose()));
  return reporter;
}

function connectPushes(
  host: DesktopHost,
  { workbench, messageWorkbench }: ShellWorkbenchRuntime,
  usage: Lazy<DesktopWorkbenchUsageReporter>,
): void {
  const broadcast = (channel: string, payload: unknown) => {
    // Windows are listed anew for each push, so one opened after the subscription gets later
    // changes too.
    for (const window of host.shell.windows()) sendToLiveWindow(window, channel, payload);
  };
  // Each subscription returns its own unsubscribe function, which goes straight into the cleanup
  // phase of the quit.
  host.quit.cleanup.push(
    workbench.subscribeChanges((change) => {
      // Uses the reporter only if it is loaded; a push to the windows never waits for it.
      usage.current?.scheduleChange(change);
      broadcast(DESKTOP_WORKBENCH_CHANGED_CHANNEL, change);
    }),
    workbench.subscribeHistoryDeltas((delta) => {
      usage.current?.scheduleHistoryDelta(delta);
      broadcast(DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL, delta);
    }),
    // Deltas only: a work message must not make pages reload the workbench's session list.
    messageWorkbench.subscribeHistoryDeltas((delta) =>
      broadcast(DESKTOP_WORKBENCH_HISTORY_DELTA_CHANNEL, delta),
    ),
  );
}

/** The first to know of a journey is the window. */
function followTimeZones(host: DesktopHost, runtimeHost: Lazy<ShellAgentRuntimeHost>): void {
  host.shell.requests.on(DESKTOP_TIME_ZONE_CHANNEL, (timeZone) => {
    // The value comes from a page and may be anything, so whatever is not a named time zone is
    // dropped before it reaches this process or the runtime host.
    if (!isNamedTimeZone(timeZone)) return;
    followTimeZone(timeZone);
    runtimeHost.current?.followTimeZone(timeZone);
  });
}

export const workbench: StartStep = {
  name: "workbench",
  run(host) {
    // The first caller may be acting with one owner's access, while the runtime host outlives that
    // call and serves others, so it is created outside any such access. The runtime below is built
    // the same way.
    const runtimeHost = lazy(async () => {
      const { createAgentRuntimeHost } = await import("../agentRuntime/sharedRuntime.ts");
      return withoutWorkbenchAccess(() => createAgentRuntimeHost(host));
    });
    const usage = connectUsageReporter(host);
    const runtime = lazy(() =>
      withoutWorkbenchAccess(async () => {
        const [{ createShellWorkbenchRuntime }, loadedHost] = await Promise.all([
          import("./runtime.ts"),
          runtimeHost.load(),
        ]);
        const created = await createShellWorkbenchRuntime(host, admittedOnly(host, loadedHost));
        // Connected before the runtime is returned, so nobody who awaits the load can cause a
        // change that the windows miss.
        connectPushes(host, created, usage);
        return created;
      }),
    );
    host.provide(workbenchRuntime, runtime);
    // Does nothing while no runtime host is loaded.
    host.provide(forgetInConversations, (factIds) => runtimeHost.current?.forgetMemory(factIds));
    host.provide(legacyProjectLookup, async (owner, directory) =>
      (await runtime.load()).findLocalProjectSelection(owner, directory),
    );
    host.services.workbench = lazy(async () => (await runtime.load()).workbench);
    host.services.workbenchRun = async (input) => (await runtime.load()).run(input);
    connectLifecycle(host, runtimeHost);
    endConnectorsWithWorkspace(host, runtimeHost);
    followTimeZones(host, runtimeHost);
    endTurnsWithMembership(host);
    for (const area of ["workbench/sessions", "work-messages/sessions", "workbench/agent-state"])
      host.memberFolder(area, async (owner, folder) => {
        // The owner's conversations are closed in both stores before the folder is handed back,
        // since their files may still be open. This repeats for each of the three areas, so
        // releaseOwner can run several times for one owner.
        await runtime.ifLoaded(({ releaseOwner }) => releaseOwner(owner));
        return ownerDirectory(owner, folder);
      });
  },
};
