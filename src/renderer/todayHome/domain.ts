/*
 * Describes the home page to the router: the page and the brief's service are imported when their
 * functions are called, the provider at once.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { TodayBriefGenerationProvider } from "./brief/generationContext.tsx";

export const todayHomeDomain = pageDomain({
  pages: {
    home: async () => (await import("./DesktopWorkbenchHomePage.tsx")).DesktopWorkbenchHomePage,
  },
  provider: TodayBriefGenerationProvider,
  slots: {
    services: async () => (await import("./brief/DesktopTodayBrief.tsx")).DesktopTodayBrief,
  },
});
