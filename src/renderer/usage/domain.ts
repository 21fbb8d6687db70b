/*
 * Registers the billing and usage pages, each imported when its loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const usageDomain = pageDomain({
  pages: {
    billing: async () => (await import("./DesktopBillingPage.tsx")).DesktopBillingPage,
    usage: async () => (await import("./UsagePage.tsx")).UsagePage,
  },
});
