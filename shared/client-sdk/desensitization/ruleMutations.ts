import * as z from "zod/mini";
import { desensitizationRuleSchema, MAX_DESENSITIZATION_RULES } from "./rules.ts";

/** What each rule action takes besides its name. */

/** What an import does with a row. One with a conflict has to be mended first. */
export const importOutcomes = ["added", "updated", "duplicate", "conflict"] as const;
export type ImportOutcome = (typeof importOutcomes)[number];

const expectedVersion = z.int().check(z.nonnegative());
const ids = z.array(z.string()).check(z.minLength(1), z.maxLength(MAX_DESENSITIZATION_RULES));
const jobId = z.uuid();

/** As a row of the workbook gives it; the service says which values it can't take. */
const importedRule = z.object({
  row: z.int(),
  name: z.optional(z.string()),
  kind: z.optional(z.string()),
  pattern: z.string(),
  type: z.optional(z.string()),
  strategy: z.optional(z.string()),
  replacement: z.optional(z.string()),
  enabled: z.optional(z.boolean()),
});
export type ImportedRule = z.infer<typeof importedRule>;

export const ruleMutationSchemas = {
  create: z.lazy(() => z.object({ expectedVersion, rule: desensitizationRuleSchema })),
  update: z.lazy(() => z.object({ expectedVersion, rule: desensitizationRuleSchema })),
  delete: z.lazy(() => z.object({ expectedVersion, ids })),
  setEnabled: z.lazy(() => z.object({ expectedVersion, ids, enabled: z.boolean() })),
  import: z.lazy(() =>
    z.object({
      expectedVersion,
      rules: z.array(z.unknown()).check(z.maxLength(MAX_DESENSITIZATION_RULES)),
    }),
  ),
  export: z.lazy(() => z.object({})),
  jobStart: z.lazy(() =>
    z.object({
      expectedVersion,
      jobId,
      /** "preview" only compares; "import" also stores, unless a row has a conflict. */
      jobAction: z.enum(["preview", "import"]),
      source: z.object({ rows: z.array(importedRule).check(z.maxLength(MAX_DESENSITIZATION_RULES)) }),
    }),
  ),
  jobStatus: z.lazy(() =>
    z.object({
      jobId,
      previewQuery: z.optional(
        z.object({
          outcome: z.optional(z.enum(importOutcomes)),
          page: z.optional(z.int().check(z.gte(1))),
          pageSize: z.optional(z.int().check(z.gte(1), z.lte(100))),
        }),
      ),
      /** Asks for the rows with a conflict, as JSON in `archive`. */
      downloadErrors: z.optional(z.boolean()),
    }),
  ),
  jobCancel: z.lazy(() => z.object({ jobId })),
};

export interface ImportRow {
  /** Its number in the workbook. */
  readonly row: number;
  readonly outcome: ImportOutcome;
  readonly name: string;
  readonly pattern: string;
  /** Why it can't be imported. */
  readonly errorCode?: string;
}

/** Each outcome's number of rows, and one page of them. */
export interface ImportPreview {
  readonly added: number;
  readonly updated: number;
  readonly duplicates: number;
  readonly conflicts: number;
  readonly rows: readonly ImportRow[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}
