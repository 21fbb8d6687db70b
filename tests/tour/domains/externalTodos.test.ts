import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { seedExternalTodos } from "../seeds/externalTodos.ts";
import { tour } from "../tour.ts";

const openFirst = async (page: Page) => {
  await page.locator("a[data-work-item]").first().click();
  await page.locator("[data-slot=approval-drawer] dl").first().waitFor();
};

tour("externalTodos", async (app) => {
  const { close } = await seedExternalTodos(app);
  onTestFinished(close);
  return [
    {
      name: "list",
      route: "/external-todos",
      prepare: (page) => page.locator("a[data-work-item]").first().waitFor(),
    },
    { name: "drawer", route: "/external-todos", prepare: openFirst },
    {
      name: "settings",
      route: "/settings?tab=unified-todos",
      prepare: (page) => page.locator("[data-slot=settings-row]").first().waitFor(),
    },
  ];
});
