import { pageDomain } from "../routes/pageDomain.ts";

export const todayHomeDomain = pageDomain({
  pages: {
    home: async () => (await import("./DesktopWorkbenchHomePage.tsx")).DesktopWorkbenchHomePage,
  },
  slots: {
    services: async () => (await import("./brief/DesktopTodayBrief.tsx")).DesktopTodayBrief,
  },
});
