/*
 * Seeds companion memory, changes the companion's avatar and visits three views of the same
 * settings page. The stops share one route, so what sets them apart is their prepare steps.
 */
import type { DigitalCompanionSnapshot } from "../../../src/shared/digitalCompanion/types.ts";
import { seedCompanionMemory } from "../seeds/companionMemory.ts";
import { tour } from "../tour.ts";

const route = "/settings?tab=digital-companion";

tour("digitalCompanion", async (app) => {
  const { id } = app.workspace;
  await seedCompanionMemory(app);
  const { enabled, name, mission, personality, avatar } = await app.invoke<DigitalCompanionSnapshot>(
    "digitalCompanion.load",
    id,
  );
  // These values go into the update twice, as the base of the new settings and as the state last
  // read; the two differ in the avatar alone.
  const seen = { enabled, name, mission, personality, avatar };
  await app.invoke("digitalCompanion.update", id, { ...seen, avatar: "coralspark" }, seen);
  return [
    {
      name: "settings",
      route,
      prepare: (page) => page.locator("[data-slot=choice-card]").first().waitFor(),
    },
    {
      name: "about",
      route,
      async prepare(page) {
        const statement = page.locator("li button[aria-expanded]").first();
        await statement.click();
        // The tabs are scrolled to first and the time after them, so the time is what surely ends
        // up in view.
        await page.locator("[data-slot=tabs]").scrollIntoViewIfNeeded();
        await page.locator("li time").first().scrollIntoViewIfNeeded();
      },
    },
    {
      name: "library",
      route,
      async prepare(page) {
        await page.locator("[data-slot=tabs] [role=tab]").nth(1).click();
        await page.locator("li button[aria-expanded]").first().click();
        // Matches the pagination or a time, whichever comes last in the page, so the step also
        // works when there is no pagination.
        await page.locator("[data-slot=numbered-pagination], li time").last().scrollIntoViewIfNeeded();
      },
    },
  ];
});
