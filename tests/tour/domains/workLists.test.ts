/*
 * Seeds work items and returns the same items in six list layouts, all prepared by one shared
 * wait.
 */
import type { Page } from "playwright-core";
import { seedWorkItems } from "../seeds/workItems.ts";
import { tour } from "../tour.ts";

/**
 * Filtering by visibility comes before first(); otherwise a hidden link earlier in the page would
 * keep the wait from ending.
 */
const listed = (page: Page) => page.locator("a[data-work-item]:visible").first().waitFor();

tour("workLists", async (app) => {
  const { item, others } = await seedWorkItems(app);
  return [
    { name: "inbox", route: `/inbox?workItem=${item.id}` },
    { name: "list", route: "/my-issues" },
    { name: "board", route: "/my-issues?view=board" },
    { name: "table", route: "/my-issues?view=table" },
    { name: "swimlanes", route: "/my-issues?view=swimlane" },
    { name: "pane", route: `/my-issues?priorities=URGENT,HIGH&workItem=${others[0]?.id}` },
  ].map((stop) => ({ ...stop, prepare: listed }));
});
