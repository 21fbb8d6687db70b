/*
 * Gives each channel a small front object whose start, keep and resume calls go to one shared
 * workbench, created on first need. The transport given to connect is held back and handed to the
 * channel when it loads, so connecting alone loads nothing. Failures of messages passed over go
 * straight to the diagnostics log. The session id of the conversation comes from the caller, which
 * lets the workbench share it with other parts of the host.
 */
import path from "node:path";
import type { ChannelMessageWorkbench } from "@corvane/assistant-runtime/channels/contract.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

/** The folder in which the assistant works for messages, below the application's managed folder. */
export const ASSISTANT_DIRECTORY = "Zado";

export const messagesRoot = (channelsRoot: string): string => path.join(channelsRoot, "messages");

/**
 * A workbench for each channel; behind them is one, since all channels continue the owner's one conversation. It
 * is loaded by the first message.
 */
export function assistantMessageWorkbenches(
  host: DesktopHost,
  channelsRoot: string,
  sharedSessionId: (owner: WorkbenchOwnerScope) => Promise<string>,
): (provider: AssistantChannelProvider) => ChannelMessageWorkbench {
  const root = messagesRoot(channelsRoot);
  const workbench = lazy(async () => {
    const [{ ChannelWorkbench }, { messageWorkbenchFiles }, { messageWorkbenchPorts }, runtime] =
      await Promise.all([
        import("../../main/messageWorkbench/channels/channelWorkbench.ts"),
        import("../groupChats/work/journals.ts"),
        import("../workbench/messagePorts.ts"),
        host.use(workbenchRuntime).load(),
      ]);
    const created = new ChannelWorkbench({
      ...messageWorkbenchPorts(host),
      host: runtime.workbench,
      directories: runtime.directories,
      files: messageWorkbenchFiles(root),
      conversation: async (owner) => ({
        sessionId: await sharedSessionId(owner),
        directory: await runtime.directories.createManagedAndApprove(owner, ASSISTANT_DIRECTORY),
      }),
    });
    // Registered only once the workbench exists, so a run without messages has nothing to dispose
    // of at quit.
    host.quit.cleanup.push(() => created.dispose());
    return created;
  });
  return (provider) => {
    // Holds what connect was given until the channel loads. Connect has to come before the first
    // start, keep or resume, because the loader below reads this while loading and hands over
    // nothing if it is still unset.
    let connect: ((channel: ChannelMessageWorkbench) => void) | undefined;
    const channel = lazy(async () => {
      const loaded = (await workbench.load()).channel(provider);
      connect?.(loaded);
      return loaded;
    });
    return {
      connect: (transport) => {
        connect = (loaded) => loaded.connect(transport);
      },
      start: async (owner, message) => (await channel.load()).start(owner, message),
      keep: async (owner, message) => (await channel.load()).keep(owner, message),
      passedOver: (failure) => void recordDesktopError("ASSISTANT_CHANNEL_MESSAGE_PASSED_OVER", failure),
      async resume(owner, returnedAt) {
        // Looks into the messages folder first, so a start with no open messages does not load the
        // workbench.
        const { hasOpenMessages } = await import("../groupChats/work/journals.ts");
        if (await hasOpenMessages(root)) await (await channel.load()).resume(owner, returnedAt);
      },
    };
  };
}
