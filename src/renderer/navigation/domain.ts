/*
 * Registers the search page, two sidebar slots and the pin provider; the page and slots load on
 * demand, the provider at once.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { ResourcePinsProvider } from "./ResourcePinsProvider.tsx";

export const navigationDomain = pageDomain({
  pages: { search: async () => (await import("./SearchPage.tsx")).SearchPage },
  slots: {
    pinnedActions: async () => (await import("./DesktopQuickActions.tsx")).DesktopQuickActions,
    sidebarSections: async () => (await import("./ResourcePins.tsx")).ResourcePins,
  },
  provider: ResourcePinsProvider,
});
