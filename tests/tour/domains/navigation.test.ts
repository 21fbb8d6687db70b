import { seedWorkItems } from "../seeds/workItems.ts";
import { tour } from "../tour.ts";

tour("navigation", async (app) => {
  // The palette lists what was opened last.
  await seedWorkItems(app);
  return [
    {
      name: "search",
      route: "/search",
      prepare: (page) => page.getByRole("option").first().waitFor(),
    },
  ];
});
