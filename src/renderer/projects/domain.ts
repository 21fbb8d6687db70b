/*
 * Registers the project list and detail pages, each behind a dynamic import that runs when its
 * loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const projectsDomain = pageDomain({
  pages: {
    projects: async () => (await import("./DesktopProjectsPage.tsx")).DesktopProjectsPage,
    project: async () => (await import("./DesktopProjectDetailPage.tsx")).DesktopProjectDetailPage,
  },
});
