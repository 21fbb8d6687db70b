/*
 * Wires up the services for group chats, their work, the assistant and direct chats, each behind a
 * lazy value so that starting the host imports none of them. Three of them build on one shared
 * context. The message workbench hangs on that context too, and is also driven by identity changes
 * and realtime events, which resume open work for the current owner.
 */
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ExecutionOrigin } from "../../main/hostProgram/executionOrigin.ts";
import type { GroupChatContext } from "../../main/groupChats/context.ts";
import type { DesktopMessageWorkbench } from "../../main/messageWorkbench/rooms/messageWorkbench.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { agentsService } from "../agents/start.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { currentOwner } from "../identity/currentOwner.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

const RESUME_FAILED = "MESSAGE_WORKBENCH_RESUME_FAILED";

/** Answers what a room's messages ask of agents, and delivers later what could not be delivered at once. */
function messageWorkbench(host: DesktopHost, core: Lazy<GroupChatContext>): Lazy<DesktopMessageWorkbench> {
  const root = host.memberFolder("work-messages/workspaces", async (deleted, folder) =>
    (await import("./work/journals.ts")).messageOwnerData(folder, deleted),
  );
  // Loads its modules and the runtime side by side, then waits for the shared context, which the
  // transport needs.
  const workbench = lazy(async () => {
    const [
      { DesktopMessageWorkbench: Workbench },
      { createMessageTransport },
      { messageWorkbenchFiles },
      { messageWorkbenchPorts },
      runtime,
    ] = await Promise.all([
      import("../../main/messageWorkbench/rooms/messageWorkbench.ts"),
      import("../../main/groupChats/work/transport.ts"),
      import("./work/journals.ts"),
      import("../workbench/messagePorts.ts"),
      host.use(workbenchRuntime).load(),
    ]);
    const created = new Workbench({
      host: runtime.messageWorkbench,
      directories: runtime.messageDirectories,
      files: messageWorkbenchFiles(root),
      transport: createMessageTransport(await core.load()),
      ...messageWorkbenchPorts(host),
    });
    // Registered once a workbench exists, so a run that never loads one has nothing to dispose of.
    host.quit.cleanup.push(() => created.dispose());
    return created;
  });

  // Shared by the follower and the online listener below. Its object identity tells a waiting
  // resume whether it is still current.
  let owner: WorkbenchOwnerScope | undefined;
  async function resume(next: WorkbenchOwnerScope): Promise<void> {
    await host.calm;
    const { hasOpenMessages } = await import("./work/journals.ts");
    // Checked after the waits, since the owner may have changed or a quit may have begun
    // meanwhile. Looking for open messages on disk first avoids loading the workbench when there
    // is nothing to deliver.
    if (host.quitRequested || next !== owner || !(await hasOpenMessages(root))) return;
    await (await workbench.load()).resume(next);
  }
  host.identityFollowers.push({
    failureCode: RESUME_FAILED,
    async reconcile(state) {
      const next = currentOwner(state);
      // An unchanged owner keeps the old object, so a resume that is still waiting stays valid and
      // no second one starts.
      if (next && owner && sameWorkbenchOwner(next, owner)) return;
      // Signing out sets this to undefined, which also stops a resume that hasn't passed its check
      // yet.
      owner = next;
      if (next) await resume(next);
    },
  });
  host.use(hostRealtime).onlineListeners.push((workspaceId) => {
    // Coming back online retries the open work, but just for the current owner's workspace. No one
    // awaits this call, so its failure is logged here.
    if (owner?.workspaceId === workspaceId)
      resume(owner).catch((failure: unknown) => recordDesktopError(RESUME_FAILED, failure));
  });
  host.use(hostRealtime).interceptors.push((message) => {
    // Reads the current workbench without loading it, so an event alone doesn't start one.
    if (message.kind === "event") workbench.current?.hear(message.event);
    return false;
  });
  return workbench;
}

/** Rooms, and conversations with single workers. */
export const groupChats: StartStep = {
  name: "group chats",
  after: [realtime],
  run(host) {
    const { client, service: identity, baseUrl, workspaceClient } = host.use(desktopAuth);
    // The host supervisor starts later.
    const origin: ExecutionOrigin = {
      // The token is looked up at each call, not while this step runs, when its provider isn't
      // there yet.
      withOriginAssertion: async (...values) => host.use(executionOrigin).withOriginAssertion(...values),
    };
    // The context and the workbench refer to each other. That works because the context gets the
    // lazy value, not a loaded workbench, and because neither factory runs before both constants
    // are set. Loading the context right here would fail on the workbench constant below.
    const core: Lazy<GroupChatContext> = lazy(async () => {
      const { createGroupChatContext } = await import("../../main/groupChats/context.ts");
      return createGroupChatContext({
        client,
        identity,
        baseUrl,
        executionOrigin: origin,
        messageWorkbench: workbench,
      });
    });
    const workbench = messageWorkbench(host, core);
    const service = lazy(async () => {
      const { DesktopGroupChatService } = await import("../../main/groupChats/service.ts");
      return new DesktopGroupChatService(await core.load());
    });
    host.services.groupChats = service;
    const work = lazy(async () => {
      const { DesktopGroupChatWorkService } = await import("../../main/groupChats/work/service.ts");
      return new DesktopGroupChatWorkService(await core.load());
    });
    host.services.groupChatWork = work;
    // The port hands out the same lazy value as the service above, so senders and callers share
    // one work service.
    host.provide(workbenchPorts.workMessageSender, work);
    host.services.assistant = lazy(async () => {
      const [{ DesktopAssistantService }, shared] = await Promise.all([
        import("../../main/assistant/service.ts"),
        core.load(),
      ]);
      // Later entries win over the spread context, so these two must stay below it.
      return new DesktopAssistantService({
        ...shared,
        executionOrigin: origin,
        // Counting unread messages must not load it.
        refreshStatuses: async (...values) =>
          (await host.use(agentsService).load()).refreshStatuses(...values),
      });
    });
    // Doesn't touch the shared context, so a direct chat can open without loading the group chat
    // modules.
    host.services.directChat = lazy(async () => {
      const { DesktopDirectChatService } = await import("../../main/directChat/service.ts");
      return new DesktopDirectChatService({ workspaceClient, identity, executionOrigin: origin });
    });
  },
};
