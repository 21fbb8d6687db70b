/*
 * Registers the quick-create page and, in the services slot, the dialog's opener, both imported on
 * demand.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const quickCreateDomain = pageDomain({
  pages: { quickCreate: async () => (await import("./QuickCreatePage.tsx")).QuickCreatePage },
  slots: { services: async () => (await import("./DesktopQuickCreate.tsx")).DesktopQuickCreate },
});
