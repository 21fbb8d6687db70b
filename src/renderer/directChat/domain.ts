/*
 * Registers the direct chat page, whose module is imported on demand.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const directChatDomain = pageDomain({
  pages: { directChat: async () => (await import("./DesktopDirectChatPage.tsx")).DesktopDirectChatPage },
});
