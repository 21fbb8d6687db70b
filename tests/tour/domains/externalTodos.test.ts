/*
 * Seeds external to-dos and visits their list, the approval drawer and the settings for automatic
 * approval. The two helpers at the top open a view and wait for its content, and the approval-rule
 * stop goes on from where one of them ends.
 */
import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { seedExternalTodos } from "../seeds/externalTodos.ts";
import { tour } from "../tour.ts";

const openFirst = async (page: Page) => {
  await page.locator("a[data-work-item]").first().click();
  await page.locator("[data-slot=approval-drawer] dl").first().waitFor();
};

/**
 * The button is found by its icon, so the step does not depend on the interface language.
 */
const openAutomaticApproval = async (page: Page) => {
  await page.locator("[data-slot=today-home] button:has(svg.lucide-bot)").click();
  await page.locator("[role=dialog] [data-slot=settings-row]").first().waitFor();
};

tour("externalTodos", async (app) => {
  const { close } = await seedExternalTodos(app);
  // The prepare steps can run only after this function has returned, so closing here or in a
  // finally block would come too early. Vitest calls close when the test has finished.
  onTestFinished(close);
  return [
    {
      name: "list",
      route: "/external-todos",
      prepare: (page) => page.locator("a[data-work-item]").first().waitFor(),
    },
    { name: "drawer", route: "/external-todos", prepare: openFirst },
    { name: "automatic-approval", route: "/home?section=unified", prepare: openAutomaticApproval },
    {
      name: "approval-rule",
      route: "/home?section=unified",
      // The plus button is inside the dialog that the helper opens, so the helper has to finish
      // first.
      async prepare(page) {
        await openAutomaticApproval(page);
        await page.locator("[role=dialog] button:has(svg.lucide-plus)").first().click();
        await page.locator("[role=dialog] form").waitFor();
      },
    },
    {
      name: "judging-agent",
      route: "/settings?tab=unified-todos&judge",
      // Opens the first row's menu and picks the entry with the bot icon, then waits for the
      // preformatted text in the dialog.
      async prepare(page) {
        await page.locator("[data-slot=settings-row] [aria-haspopup=menu]").first().click();
        await page.locator("[role=menuitem]:has(svg.lucide-bot)").click();
        await page.locator("[role=dialog] p.whitespace-pre-wrap").waitFor();
      },
    },
    {
      name: "settings",
      route: "/settings?tab=unified-todos",
      prepare: (page) => page.locator("[data-slot=settings-row]").first().waitFor(),
    },
  ];
});
