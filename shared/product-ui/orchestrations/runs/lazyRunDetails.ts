import { lazyScreen } from "../../start/lazyScreen.tsx";

/** For the pages that runs were asked for from, which mostly never show them. */
export const OrchestrationRunDetails = lazyScreen(
  async () => (await import("./RunDetails.tsx")).RunDetails,
  null,
);
