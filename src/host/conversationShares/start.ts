/*
 * Sets up conversation sharing when the host starts. The record of shared sessions is opened at
 * once, while the service that uses it is imported and built only when somebody asks for it. The
 * same lazy service goes to the host's services and to the workbench.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import { openSharedSessions, sharedSessionsOf } from "./sharedSessions.ts";

export const conversationShares: StartStep = {
  name: "conversation shares",
  run(host) {
    const { baseUrl, client, service } = host.use(desktopAuth);
    // Now, and not at the first use: what is created from here on is known to be unshared.
    const sharedSessions = openSharedSessions(
      host.memberFolder("shared-sessions", (owner, folder) => sharedSessionsOf(folder, owner)),
    );
    host.conversationData.push(sharedSessions.forget);
    // Looked up at each call and not in this step, because the workbench is in turn given the
    // share links below; neither has to be ready before the other.
    const workbench = async () => (await host.use(workbenchRuntime).load()).workbench;
    const shares = lazy(async () => {
      const { DesktopConversationShares } = await import("../../main/conversationShares/service.ts");
      return new DesktopConversationShares({
        baseUrl,
        client,
        appUrl: host.use(applicationEndpoints).appUrl,
        identity: service,
        // Reading a single entry of the history serves as the check; if that read fails, so does
        // the request to share.
        requireSession: async (sessionId) => (await workbench()).historyPage(sessionId, { limit: 1 }),
        readShareAttachment: async (sessionId, attachmentId) =>
          (await workbench()).readShareAttachment(sessionId, attachmentId),
        openUrl: (url) => host.shell.opener.openUrl(url),
        writeClipboard: (text) => host.shell.clipboard.writeText(text),
        sharedSessions,
      });
    });
    host.services.conversationShares = shares;
    host.provide(workbenchPorts.shareLinks, shares);
  },
};
