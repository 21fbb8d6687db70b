import type { Tour } from "../tour.ts";

const tour: Tour = () => [
  {
    name: "search",
    route: "/search",
    prepare: (page) => page.getByRole("option").first().waitFor(),
  },
];

export default tour;
