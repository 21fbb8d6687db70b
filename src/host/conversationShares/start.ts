import { existsSync } from "node:fs";
import path from "node:path";
import type { SharedSessions } from "../../main/conversationShares/service.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

/** An empty file for each session. */
function sharedSessionsIn(folder: string): SharedSessions {
  const fileOf = (sessionId: string) => path.join(folder, encodeURIComponent(sessionId));
  return {
    add: (sessionId) => writeFileAtomically(fileOf(sessionId), ""),
    has: async (sessionId) => existsSync(fileOf(sessionId)),
  };
}

export const conversationShares: StartStep = {
  name: "conversation shares",
  run(host) {
    const { baseUrl, client, service, accessTokens } = host.use(desktopAuth);
    const workbench = async () => (await host.use(workbenchRuntime).load()).workbench;
    const shares = lazy(async () => {
      const { DesktopConversationShares } = await import("../../main/conversationShares/service.ts");
      return new DesktopConversationShares({
        baseUrl,
        client,
        appUrl: host.use(applicationEndpoints).appUrl,
        status: () => service.status(),
        loadAccessToken: () => accessTokens.load(),
        requireSession: async (sessionId) => (await workbench()).historyPage(sessionId, { limit: 1 }),
        readShareAttachment: async (sessionId, attachmentId) =>
          (await workbench()).readShareAttachment(sessionId, attachmentId),
        openUrl: (url) => host.shell.opener.openUrl(url),
        writeClipboard: (text) => host.shell.clipboard.writeText(text),
        sharedSessions: sharedSessionsIn(path.join(host.shell.application.paths.userData, "shared-sessions")),
      });
    });
    host.services.conversationShares = shares;
    host.provide(workbenchPorts.shareLinks, shares);
  },
};
