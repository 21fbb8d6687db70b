/*
 * Registers the skill pages and the cleanup reminder as dynamic imports, so that registering them
 * loads none of their modules.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const skillsDomain = pageDomain({
  pages: {
    skill: async () => (await import("./DesktopSkillDetailPage.tsx")).DesktopSkillDetailPage,
    skills: async () => (await import("./SkillsPage.tsx")).SkillsPage,
  },
  slots: {
    services: async () => (await import("./DesktopSkillCleanupReminder.tsx")).DesktopSkillCleanupReminder,
  },
});
