import { pageDomain } from "../routes/pageDomain.ts";

export const groupChatsDomain = pageDomain({
  pages: {
    groupChat: async () => (await import("./GroupChatPage.tsx")).GroupChatPage,
  },
  slots: { services: async () => (await import("./ChatServices.tsx")).ChatServices },
});
