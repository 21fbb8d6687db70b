/*
 * Exports two stops without seeding anything; the second right-clicks the first tab and waits for
 * its menu.
 */
import type { Tour } from "../tour.ts";

const tour: Tour = () => [
  { name: "fallback", route: "/nothing-here" },
  {
    name: "tabs",
    route: "/inbox",
    async prepare(page) {
      await page.getByRole("tab").first().click({ button: "right" });
      await page.getByRole("menu").waitFor();
    },
  },
];

export default tour;
