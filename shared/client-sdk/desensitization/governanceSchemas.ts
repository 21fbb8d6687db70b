import * as z from "zod/mini";
import { desensitizationStrategies, desensitizationTypes } from "./policy.ts";
import { desensitizationRuleSchema } from "./rules.ts";

/** What the governance operations that pages use take. */

export const MAX_SAMPLE_LENGTH = 10_000;
const MAX_CONTEXTS = 500;
const MAX_TRIAL_RULES = 100;

/** A conversation, a draft or a work item. */
export const CONTEXT_ID_PATTERN = /^(?:session|draft|task):[A-Za-z0-9_-]{1,80}$/;

const strategy = z.enum(desensitizationStrategies);
const typeSettings = z.lazy(() =>
  z.partialRecord(z.enum(desensitizationTypes), z.enum([...desensitizationStrategies, "inherit", "off"])),
);
const contextId = z.string().check(z.regex(CONTEXT_ID_PATTERN));
const expectedVersion = z.int().check(z.nonnegative());

/** Members that are absent keep their value; so do types that are not named. */
const settings = {
  strategy: z.optional(strategy),
  types: z.optional(typeSettings),
  ocrEnabled: z.optional(z.boolean()),
};

export const governanceSchemas = {
  configuration: z.lazy(() => z.object({})),
  /** The workspace's switch and its methods, for administrators. */
  tenant: z.lazy(() => z.object({ expectedVersion, enabled: z.optional(z.boolean()), ...settings })),
  /** The member's own methods, which apply wherever the member has switched redaction on. */
  common: z.lazy(() => z.object({ expectedVersion, ...settings })),
  context: z.lazy(() => z.object({ contextId })),
  sessionStates: z.lazy(() => z.object({ contextIds: z.array(contextId).check(z.maxLength(MAX_CONTEXTS)) })),
  saveContext: z.lazy(() =>
    z.object({
      context: z.object({
        contextId,
        enabled: z.boolean(),
        /** On unless this is false. */
        personalRules: z.optional(z.boolean()),
      }),
    }),
  ),
  resolve: z.lazy(() => z.object({ contextId })),
  /** Redacts a sample as a file would be. */
  test: z.lazy(() =>
    z.object({
      text: z.string().check(z.minLength(1), z.maxLength(MAX_SAMPLE_LENGTH)),
      /** Methods to try before they are saved. */
      settings: z.optional(z.object(settings)),
      /** Only these rules, and none of the types. Otherwise everything that applies to the member's files. */
      rules: z.optional(z.array(desensitizationRuleSchema).check(z.maxLength(MAX_TRIAL_RULES))),
    }),
  ),
};
