/*
 * Fills the services slot with the guide, imported on demand.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const guideDomain = pageDomain({
  slots: { services: async () => (await import("./FirstRunGuide.tsx")).FirstRunGuide },
});
