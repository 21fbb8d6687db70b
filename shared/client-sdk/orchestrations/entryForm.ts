import * as z from "zod/mini";
import { count, uuid } from "../validation/schemas.ts";
import type { ValueRecord } from "../validation/values.ts";

/** What a published orchestration asks of whoever starts it. */
export const entryFormSchema = z.lazy(() =>
  z.looseObject({
    /** The published version that the form belongs to; a start names it. */
    snapshotId: uuid,
    definitionVersion: count,
    orchestrationName: z.optional(z.string()),
    /** Without it the orchestration starts as it is. */
    collectInput: z.boolean(),
    showInput: z.boolean(),
    inputRequired: z.boolean(),
    defaultInput: z.string(),
    acceptFiles: z.boolean(),
    filesRequired: z.optional(z.boolean()),
    fields: z.array(z.looseObject({ name: z.string(), type: z.string() })),
  }),
);

export type OrchestrationEntryForm = z.infer<typeof entryFormSchema>;

/** What a published version does. Secrets are masked. */
export interface OrchestrationSteps {
  readonly name: string;
  readonly snapshotId: string;
  readonly steps: readonly { readonly componentKey: string; readonly config: ValueRecord }[];
}
