/*
 * Registers the runs page, whose module is imported only when its loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const runsDomain = pageDomain({
  pages: { runs: async () => (await import("./DesktopRunsPage.tsx")).DesktopRunsPage },
});
