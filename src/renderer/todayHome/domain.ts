import { pageDomain } from "../routes/pageDomain.ts";

export const todayHomeDomain = pageDomain({
  pages: {
    home: async () => (await import("./DesktopWorkbenchHomePage.tsx")).DesktopWorkbenchHomePage,
  },
});
