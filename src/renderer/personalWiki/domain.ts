/*
 * Maps two wiki page names to loaders that import a module only when called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const personalWikiDomain = pageDomain({
  pages: {
    wiki: async () => (await import("./DesktopPersonalWikiPage.tsx")).PersonalWikiTab,
    wikiCopies: async () => (await import("./WikiCopiesPage.tsx")).WikiCopiesPage,
  },
});
