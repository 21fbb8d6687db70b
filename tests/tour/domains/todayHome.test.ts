/*
 * Seeds the today page once and returns six stops that all open the same route. They differ only
 * in how they prepare the page: each clicks its way to a section, form or conversation and waits
 * for an element that proves it is there.
 */
import type { Page } from "playwright-core";
import { seedTodayHome } from "../seeds/todayHome.ts";
import { tour } from "../tour.ts";

/**
 * Both halves must be ready, the home items and the companion's composer, since they are awaited
 * separately.
 */
const loaded = async (page: Page) => {
  await page.locator("[data-slot=today-home] [data-home-item]").first().waitFor();
  await page.locator("[data-slot=today-companion] [data-slot=workbench-composer]").waitFor();
};

/**
 * The index counts from zero: 1 opens moments, 2 reminders and 3 memory, so reordering the tabs
 * would break these stops.
 */
const openSection = (page: Page, index: number) =>
  page.locator("[data-slot=today-home] [role=tab]").nth(index).click();

tour("todayHome", async (app) => {
  await seedTodayHome(app);
  return [
    { name: "today", route: "/home", prepare: loaded },
    {
      name: "conversation",
      route: "/home",
      async prepare(page) {
        await loaded(page);
        await page.locator("[data-slot=today-companion] header button").last().click();
        await page.locator("[data-slot=user-message]").first().waitFor();
      },
    },
    {
      name: "moments",
      route: "/home",
      async prepare(page) {
        await openSection(page, 1);
        const post = page.locator("[data-slot=moment]").first();
        // The comments must be there before the last expandable button is clicked; that click is
        // what should reveal the task.
        await post.locator("[data-slot=moment-comments]").waitFor();
        await post.locator("button[aria-expanded]").last().click();
        await post.locator("[data-slot=moment-task]").waitFor();
      },
    },
    {
      name: "reminders",
      route: "/home",
      async prepare(page) {
        await openSection(page, 2);
        await page.locator("[data-slot=time-line] button").first().click();
        await page.locator("[data-slot=reminder-form]").waitFor();
      },
    },
    {
      name: "settings",
      route: "/home",
      async prepare(page) {
        await page.locator("[data-slot=today-header] button").last().click();
        await page.locator("[data-slot=today-home] [role=checkbox]").last().waitFor();
      },
    },
    {
      name: "memory",
      route: "/home",
      async prepare(page) {
        await openSection(page, 3);
        await page.locator("[data-slot=today-home] [role=switch]").first().waitFor();
      },
    },
  ];
});
