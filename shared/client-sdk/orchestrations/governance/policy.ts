/*
 * Defines the settings of a workspace's policy once, as a table of schemas, and derives from it
 * both their type and the check of a write. `settings` builds the table, taking choices from the
 * exported lists and many of its ranges from `POLICY_LIMITS`. The schemas sit behind `z.lazy`, so
 * they're built at first use and not while the module loads. A policy and a write each add a
 * version to the settings. The records of audits, usage access and cleanups are plain types, which
 * check nothing at run time.
 */
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import { boundedString, filled, integer, list, mapped, uniqueBy, uuid } from "../../validation/schemas.ts";
import type { NumberedOrchestrationPage } from "../productRecords.ts";

/** Who may use orchestrations in a workspace, how far their runs may go, and what becomes of their data. */

export interface OrchestrationAssistantModel {
  readonly provider: string;
  readonly model: string;
}

/**
 * Bounds `accessMemberIds` and `webhookMemberIds` separately, not their sum.
 */
export const MAX_ACCESS_MEMBERS = 1000;
export const MICROS_PER_USD = 1_000_000;

/**
 * Repeated entries are merged by provider and model. The pattern allows no space in a provider, so
 * joining the two with a space can't make different pairs collide, even if a model's name has
 * spaces. The Map keeps the place of the first entry of a pair. A model with blanks at either end
 * is refused, not trimmed.
 */
const assistantModels = z.lazy(() =>
  mapped(
    list(
      z.object({
        provider: z.string().check(z.regex(/^[A-Z][A-Z0-9_]*$/)),
        model: filled(500).check(z.refine((model) => model === model.trim())),
      }),
      1000,
    ),
    (models): readonly OrchestrationAssistantModel[] => [
      ...new Map(models.map((entry) => [`${entry.provider} ${entry.model}`, entry])).values(),
    ],
  ),
);

/** An empty list leaves the choice to the workspace's default model. */
const DEFAULT_ASSISTANT_MODELS: readonly OrchestrationAssistantModel[] = [];

/**
 * Null and undefined count as an empty list, while another malformed value fails with the given
 * code.
 */
export const readOrchestrationAssistantModels = (value: unknown): readonly OrchestrationAssistantModel[] =>
  parse(assistantModels, value ?? DEFAULT_ASSISTANT_MODELS, "ORCHESTRATION_ASSISTANT_MODELS_INVALID");

/**
 * "DETAILED", "HIGH" and 1,000,000 tokens are the highest values that `settings` accepts. The
 * default policy spreads this object, so a change here changes the defaults too.
 */
export const UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY = {
  allowCreativeMode: true,
  allowDeepResponse: true,
  maxOutputLength: "DETAILED",
  maxOutputTokens: 1_000_000,
  maxReasoningEffort: "HIGH",
  generationPolicyViolationAction: "AUTO_ADJUST",
} as const;

/**
 * Also spread into the default policy, so a stricter value here tightens the defaults.
 */
export const UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY = {
  allowExternalNetwork: true,
  requireDangerousNodeApproval: false,
  denyDangerousNodes: false,
  externalHostAllowlist: [],
} as const;

/** The lowest and the highest value of each number. */
export const POLICY_LIMITS = {
  defaultTimeoutSeconds: [1, 86_400],
  maxConcurrentRuns: [1, 1000],
  defaultRetryCount: [0, 10],
  runRetentionDays: [1, 3650],
  debugRetentionDays: [1, 3650],
  snapshotRetentionDays: [1, 3650],
  maxRunDurationSeconds: [60, 30 * 86_400],
  maxNodeCount: [1, 500],
  maxLoopIterations: [1, 10_000],
  webhookRateLimitPerMinute: [1, 10_000],
  publishedVersionRetention: [1, 1000],
} as const;

/**
 * The name has to be a key of `POLICY_LIMITS`, so a setting without a range fails to compile.
 * `maxRunDurationSeconds`, for one, runs from 60 to 2,592,000 seconds, which is 30 days.
 */
function limited(name: keyof typeof POLICY_LIMITS) {
  const [lowest, highest] = POLICY_LIMITS[name];
  return integer(lowest, highest);
}
/**
 * A member listed twice is refused here, whereas repeated models are merged.
 */
const members = () => list(uuid, MAX_ACCESS_MEMBERS).check(uniqueBy());
/**
 * The ceiling is a million dollars: 1,000,000 × 1,000,000 = 10^12 micros, well within the integers
 * that a number holds exactly (about 9 × 10^15).
 */
const micros = () => integer(0, 1_000_000 * MICROS_PER_USD);

/**
 * The lists are run-time values for `z.enum`, and `as const` keeps their literal types for the
 * settings. Removing a value makes the schema refuse settings that still hold it.
 */
export const ACCESS_SCOPES = ["ADMINS", "SPECIFIED", "WORKSPACE"] as const;
export const WEBHOOK_SCOPES = ["ADMINS", "SPECIFIED", "CREATORS"] as const;
export const OUTPUT_LENGTHS = ["SHORT", "STANDARD", "DETAILED"] as const;
export const REASONING_EFFORTS = ["LOW", "MEDIUM", "HIGH"] as const;
export const VIOLATION_ACTIONS = ["AUTO_ADJUST", "REJECT"] as const;
export const NOTIFICATION_SCOPES = ["STARTER", "ADMINS", "ALL_MEMBERS"] as const;
export const COST_LIMIT_ACTIONS = ["BLOCK_NEW", "STOP_ACTIVE"] as const;
export const DEBUG_SCOPES = ["ADMINS", "EDITORS"] as const;
export const EXECUTION_DISPLAYS = ["STEPS", "CANVAS"] as const;

/**
 * A function, so that the table is built when a lazy schema first asks for it. A setting added
 * here becomes a required member of the policy and of its defaults, and of a write too unless
 * `policyWrite` makes it optional.
 */
const settings = () => ({
  assistantAllowedModels: assistantModels,
  webhookConfigurationScope: z.enum(WEBHOOK_SCOPES),
  webhookMemberIds: members(),
  accessScope: z.enum(ACCESS_SCOPES),
  accessMemberIds: members(),
  allowCreativeMode: z.boolean(),
  allowDeepResponse: z.boolean(),
  maxOutputLength: z.enum(OUTPUT_LENGTHS),
  maxOutputTokens: integer(1, 1_000_000),
  maxReasoningEffort: z.enum(REASONING_EFFORTS),
  generationPolicyViolationAction: z.enum(VIOLATION_ACTIONS),
  defaultTimeoutSeconds: limited("defaultTimeoutSeconds"),
  maxConcurrentRuns: limited("maxConcurrentRuns"),
  defaultRetryCount: limited("defaultRetryCount"),
  allowExternalNetwork: z.boolean(),
  requireDangerousNodeApproval: z.boolean(),
  runRetentionDays: limited("runRetentionDays"),
  debugRetentionDays: limited("debugRetentionDays"),
  snapshotRetentionDays: limited("snapshotRetentionDays"),
  maxRunDurationSeconds: limited("maxRunDurationSeconds"),
  maxNodeCount: limited("maxNodeCount"),
  maxLoopIterations: limited("maxLoopIterations"),
  notifyOnSuccess: z.boolean(),
  notifyOnFailure: z.boolean(),
  notifyOnTimeout: z.boolean(),
  notificationRecipientScope: z.enum(NOTIFICATION_SCOPES),
  denyDangerousNodes: z.boolean(),
  externalHostAllowlist: list(boundedString(253, 1), 500),
  webhooksEnabled: z.boolean(),
  webhookRateLimitPerMinute: limited("webhookRateLimitPerMinute"),
  /** Such as "10.0.0.0/8", or one address. An empty list lets everybody call. */
  webhookSourceCidrs: list(boundedString(64, 1), 200),
  /** In millionths of a US dollar; 0 is no limit. */
  perRunCostLimitMicros: micros(),
  monthlyCostLimitMicros: micros(),
  costLimitAction: z.enum(COST_LIMIT_ACTIONS),
  publishManagersOnly: z.boolean(),
  autoActivatePublishedVersion: z.boolean(),
  publishedVersionRetention: limited("publishedVersionRetention"),
  assistantEnabled: z.boolean(),
  debugEnabled: z.boolean(),
  debugVisibilityScope: z.enum(DEBUG_SCOPES),
  executionDetailDisplay: z.enum(EXECUTION_DISPLAYS),
});

/**
 * Each member is checked by itself: the scope "SPECIFIED" passes with an empty list of members.
 */
const policySettings = z.lazy(() => z.object(settings()));
export type OrchestrationPolicySettings = Readonly<z.output<typeof policySettings>>;

export interface OrchestrationWorkspacePolicy extends OrchestrationPolicySettings {
  /** 0 until somebody has changed anything. */
  readonly version: number;
}

/** What a write may leave out stays as it is. */
export const policyWrite = z.lazy(() =>
  z.strictObject({
    ...settings(),
    assistantAllowedModels: z.optional(assistantModels),
    webhookConfigurationScope: z.optional(z.enum(WEBHOOK_SCOPES)),
    webhookMemberIds: z.optional(members()),
    version: integer(0),
  }),
);
/**
 * The strict object refuses unknown members, where `policySettings` drops them. Three settings may
 * be left out, but `version` may not.
 */
export type OrchestrationPolicyWrite = Readonly<z.output<typeof policyWrite>>;

/**
 * Typed as the full policy, so a new setting without a default here fails to compile. The cost
 * limits of 0 leave costs unlimited, while a run may last at most 86,400 seconds, which is one
 * day.
 */
export const DEFAULT_ORCHESTRATION_POLICY: OrchestrationWorkspacePolicy = {
  assistantAllowedModels: DEFAULT_ASSISTANT_MODELS,
  webhookConfigurationScope: "CREATORS",
  webhookMemberIds: [],
  accessScope: "WORKSPACE",
  accessMemberIds: [],
  ...UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY,
  defaultTimeoutSeconds: 300,
  maxConcurrentRuns: 50,
  defaultRetryCount: 0,
  ...UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY,
  externalHostAllowlist: [],
  runRetentionDays: 90,
  debugRetentionDays: 14,
  snapshotRetentionDays: 30,
  maxRunDurationSeconds: 86_400,
  maxNodeCount: 500,
  maxLoopIterations: 1000,
  notifyOnSuccess: false,
  notifyOnFailure: true,
  notifyOnTimeout: true,
  notificationRecipientScope: "STARTER",
  webhooksEnabled: true,
  webhookRateLimitPerMinute: 60,
  webhookSourceCidrs: [],
  perRunCostLimitMicros: 0,
  monthlyCostLimitMicros: 0,
  costLimitAction: "BLOCK_NEW",
  publishManagersOnly: false,
  autoActivatePublishedVersion: true,
  publishedVersionRetention: 100,
  assistantEnabled: true,
  debugEnabled: true,
  debugVisibilityScope: "EDITORS",
  executionDetailDisplay: "STEPS",
  version: 0,
};

export const POLICY_AUDIT_CATEGORIES = [
  "ACCESS",
  "RUNTIME",
  "COST",
  "NOTIFICATION",
  "WEBHOOK",
  "TOOLS",
  "RELEASE",
  "RETENTION",
  "SECURITY",
  "MODEL",
] as const;
export type PolicyAuditCategory = (typeof POLICY_AUDIT_CATEGORIES)[number];

export const POLICY_CHANGE_TYPES = ["CHANGED", "ALL", "NO_CHANGE"] as const;

export interface PolicyAuditRequest {
  readonly page: number;
  readonly pageSize: number;
  readonly actorId?: string | undefined;
  readonly from?: string | undefined;
  /** Exclusive. */
  readonly to?: string | undefined;
  /** In the names of those who made the changes, and in what changed. */
  readonly query?: string | undefined;
  /**
   * "ALL" is a choice of the filter and not in `POLICY_AUDIT_CATEGORIES`, since a change itself
   * has one definite category.
   */
  readonly category: "ALL" | PolicyAuditCategory;
  readonly changeType: (typeof POLICY_CHANGE_TYPES)[number];
}

/**
 * Lists hold text alone, so the allowed models, which are objects, have to be put into words to
 * appear in a change.
 */
export type PolicyValue = string | number | boolean | readonly string[];

export interface PolicyChange {
  /** A member of the policy, or a component's key. */
  readonly field: string;
  readonly category: PolicyAuditCategory;
  readonly before: PolicyValue;
  readonly after: PolicyValue;
}

export interface PolicyAuditEntry {
  readonly id: string;
  readonly actorId: string;
  readonly actorName: string;
  readonly createdAt: string;
  /** None when somebody saved the settings as they were. */
  readonly changes: readonly PolicyChange[];
}

export type PolicyAuditPage = NumberedOrchestrationPage<PolicyAuditEntry>;

/**
 * Belongs to a single orchestration, apart from the workspace's `ACCESS_SCOPES`: "PRIVATE" stands
 * here in the place of "ADMINS".
 */
export const USAGE_SCOPES = ["PRIVATE", "SPECIFIED", "WORKSPACE"] as const;

/** Who may start one orchestration. Its creator and administrators always may. */
export interface OrchestrationUsageAccess {
  readonly scope: (typeof USAGE_SCOPES)[number];
  readonly memberIds: readonly string[];
  readonly version: number;
  readonly canManage: boolean;
}

export interface CleanupResult {
  readonly purgedRuns: number;
  readonly clearedAttemptSnapshots: number;
  readonly clearedEventPayloads: number;
}
