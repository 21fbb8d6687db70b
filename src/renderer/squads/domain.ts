/*
 * Registers the squads page, whose module is imported when the page is asked for.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const squadsDomain = pageDomain({
  pages: { squads: async () => (await import("./DesktopSquadsPage.tsx")).DesktopSquadsPage },
});
