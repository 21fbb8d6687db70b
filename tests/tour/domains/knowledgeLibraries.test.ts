/*
 * Seeds knowledge libraries and visits the lists, one library, the ways of adding to it and the
 * related settings. Pages with a table share one wait, and the three adding stops share a helper
 * that differs only in the menu entry chosen.
 */
import type { Page } from "playwright-core";
import { seedKnowledge } from "../seeds/knowledgeLibraries.ts";
import { tour } from "../tour.ts";

/**
 * Needs a table that is no longer busy and has a row, so a page whose table stays empty would time
 * out here.
 */
const table = (page: Page) => page.locator("table[aria-busy=false] tbody tr").first().waitFor();

tour("knowledgeLibraries", async (app) => {
  const { libraryId } = await seedKnowledge(app);
  const library = `/knowledge/libraries/${libraryId}`;
  // The entry is a position in the menu, counted from 0: files, page, blank. Reordering the menu
  // would open the wrong dialog without an error here.
  const openAdding = async (page: Page, entry: number) => {
    await table(page);
    await page.locator("[data-slot=page-header] [data-tone=primary]").click();
    await page.getByRole("menuitem").nth(entry).click();
    await page.getByRole("dialog").waitFor();
  };
  return [
    { name: "list", route: "/knowledge/libraries", prepare: table },
    { name: "library", route: library, prepare: table },
    {
      name: "selected",
      route: library,
      async prepare(page) {
        await table(page);
        // Starts at index 1, leaving the first checkbox on the page alone, so two further ones are
        // ticked.
        await page.getByRole("checkbox").nth(1).click();
        await page.getByRole("checkbox").nth(2).click();
      },
    },
    { name: "adding-files", route: library, prepare: (page) => openAdding(page, 0) },
    { name: "adding-page", route: library, prepare: (page) => openAdding(page, 1) },
    { name: "adding-blank", route: library, prepare: (page) => openAdding(page, 2) },
    { name: "recycle-bin", route: "/knowledge/recycle-bin", prepare: table },
    { name: "settings", route: "/settings/knowledge" },
    { name: "library-settings", route: `/settings/knowledge/libraries/${libraryId}` },
    { name: "limits", route: "/settings/knowledge?view=limits" },
    {
      name: "search-algorithm",
      route: "/settings/knowledge?view=limits",
      async prepare(page) {
        await page.getByRole("button", { name: /^(查看详情|Show details)$/ }).click();
        await page.getByRole("dialog").waitFor();
      },
    },
    { name: "contributions", route: "/settings/knowledge?view=contributions", prepare: table },
  ];
});
