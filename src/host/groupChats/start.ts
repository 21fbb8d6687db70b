import type { ExecutionOrigin } from "../../main/hostProgram/executionOrigin.ts";
import type { DesktopGroupChatService } from "../../main/groupChats/service.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

export const groupChatService = serviceToken<Lazy<DesktopGroupChatService>>("IPC_CAPABILITY_UNAVAILABLE");

/** Rooms, and conversations with single workers. */
export const groupChats: StartStep = {
  name: "group chats",
  run(host) {
    const { client, service: identity, baseUrl, workspaceClient } = host.use(desktopAuth);
    // The host supervisor starts later.
    const origin: ExecutionOrigin = {
      withOriginAssertion: async (...values) => host.use(executionOrigin).withOriginAssertion(...values),
    };
    const service = lazy(async () => {
      const { DesktopGroupChatService } = await import("../../main/groupChats/service.ts");
      return new DesktopGroupChatService({ client, identity, baseUrl, executionOrigin: origin });
    });
    host.services.groupChats = service;
    host.provide(groupChatService, service);
    host.services.directChat = lazy(async () => {
      const { DesktopDirectChatService } = await import("../../main/directChat/service.ts");
      return new DesktopDirectChatService({ workspaceClient, identity, executionOrigin: origin });
    });
  },
};
