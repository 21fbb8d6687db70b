import { seedWorkItems } from "../seeds/workItems.ts";
import type { Tour } from "../tour.ts";

const tour: Tour = async (app) => {
  // The palette lists what was opened last.
  await seedWorkItems(app);
  return [
    {
      name: "search",
      route: "/search",
      prepare: (page) => page.getByRole("option").first().waitFor(),
    },
  ];
};

export default tour;
