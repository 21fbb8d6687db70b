/*
 * Registers the knowledge page and the workspace's knowledge services, each behind a dynamic
 * import.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const knowledgeDomain = pageDomain({
  pages: {
    knowledge: async () => (await import("./DesktopKnowledgeCenterPage.tsx")).DesktopKnowledgeCenterPage,
  },
  slots: { services: async () => (await import("./KnowledgeServices.tsx")).KnowledgeServices },
});
