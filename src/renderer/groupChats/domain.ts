/*
 * Declares where chats appear: as a page, a rail button, a drawer and a background service, each
 * imported on demand.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const groupChatsDomain = pageDomain({
  pages: {
    groupChat: async () => (await import("./GroupChatPage.tsx")).GroupChatPage,
  },
  slots: {
    railTools: async () => (await import("./drawer/ChatDrawerButton.tsx")).ChatDrawerButton,
    assistant: async () => (await import("./drawer/ChatDrawer.tsx")).ChatDrawer,
    services: async () => (await import("./ChatServices.tsx")).ChatServices,
  },
});
