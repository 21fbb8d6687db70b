import { DESKTOP_ASSISTANT_CHANNELS_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";

export const assistantChannelsBridge = bridgeExtension("assistantChannels", ({ subscribe }) => ({
  /** Says only that one of the workspace's channels has changed. */
  subscribe: (workspaceId: string, notify: () => void) =>
    subscribe(DESKTOP_ASSISTANT_CHANNELS_CHANGED_CHANNEL, (changed) => {
      if (changed === workspaceId) notify();
    }),
}));
