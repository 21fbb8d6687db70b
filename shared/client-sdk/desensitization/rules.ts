import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { desensitizationStrategies, desensitizationTypes } from "./policy.ts";

export const MAX_DESENSITIZATION_RULES = 10_000;
export const MAX_RULE_PATTERN_LENGTH = 2_000;

/** Whose rules: the platform's, the workspace's ("tenant") or the member's own. */
export const ruleScopes = ["platform", "tenant", "personal"] as const;
export type DesensitizationRuleScope = (typeof ruleScopes)[number];

export const desensitizationRuleSchema = z.lazy(() =>
  z.object({
    id: z.string().check(z.minLength(1), z.maxLength(128)),
    name: z.string().check(z.minLength(1), z.maxLength(100)),
    kind: z.enum(["keyword", "regex"]),
    /** The text itself, or the expression in the engine's syntax. */
    pattern: z.string().check(z.minLength(1), z.maxLength(MAX_RULE_PATTERN_LENGTH)),
    /** Names what was found; it also decides what a "fake" value looks like. */
    type: z.enum([...desensitizationTypes, "custom"]),
    strategy: z.enum([...desensitizationStrategies, "inherit"]),
    /** For strategy "replace"; the type's label without it. */
    replacement: z.optional(z.string().check(z.maxLength(200))),
    enabled: z.boolean(),
  }),
);
export type DesensitizationRule = z.infer<typeof desensitizationRuleSchema>;

const rulesSchema = z.lazy(() =>
  z.array(desensitizationRuleSchema).check(z.maxLength(MAX_DESENSITIZATION_RULES)),
);

/** Throws "DESENSITIZATION_RULES_INVALID". Whether an expression compiles, only the engine can tell. */
export function validateDesensitizationRules(rules: unknown): DesensitizationRule[] {
  const parsed = parse(rulesSchema, rules, "DESENSITIZATION_RULES_INVALID");
  if (new Set(parsed.map(({ id }) => id)).size < parsed.length) {
    throw new Error("DESENSITIZATION_RULES_INVALID");
  }
  return parsed;
}

export interface DesensitizationRuleQuery {
  readonly scope?: DesensitizationRuleScope;
  readonly search?: string;
  readonly page?: number;
  readonly pageSize?: number;
}

export interface DesensitizationRulePage {
  readonly rules: readonly DesensitizationRule[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
  /** The scope's version; a mutation names it as `expectedVersion`. */
  readonly version: number;
}

export const ruleActions = [
  "create",
  "update",
  "delete",
  "setEnabled",
  "import",
  "preview",
  "export",
  "jobStart",
  "jobStatus",
  "jobCancel",
] as const;

/** What changes a scope's rules, or starts and follows a long operation on them. */
export interface DesensitizationRuleMutation {
  /** "tenant" by default. */
  readonly scope?: DesensitizationRuleScope;
  readonly action: (typeof ruleActions)[number];
  readonly expectedVersion?: number;
  readonly [field: string]: unknown;
}

export interface DesensitizationRuleJob {
  readonly id: string;
  readonly state: "queued" | "running" | "completed" | "failed" | "cancelled";
  readonly errorCode?: string;
}

export interface DesensitizationRuleResult {
  readonly version: number;
  readonly job?: DesensitizationRuleJob;
  readonly [field: string]: unknown;
}

/** "" or a query that begins with "?". */
export function desensitizationQueryString(query: object): string {
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== "");
  const text = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return text && `?${text}`;
}
