import * as z from "zod/mini";
import { boundedString } from "../../validation/schemas.ts";

/** Names the run of one edition and proves that this desktop is the one that composes it. */
export const briefExecutionRefSchema = z.lazy(() =>
  z.strictObject({ id: boundedString(100, 1), leaseToken: boundedString(200, 1) }),
);
export type TodayBriefExecutionRef = z.infer<typeof briefExecutionRefSchema>;
