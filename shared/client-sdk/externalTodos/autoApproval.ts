import { isSupportedLocale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import {
  emptyAsAbsent,
  filled,
  integer,
  list,
  matching,
  multiline,
  trimmed,
  uniqueBy,
  uuid,
} from "../validation/schemas.ts";
import { workflowActions } from "./workflow.ts";
import { ruleGroupSchema } from "./ruleTrees.ts";

/** Rules by which a member's agent handles Kelt to-dos. Each entry covers some workflows of one application. */

export const requirementModes = ["FACT", "SEMANTIC", "HUMAN", "GORULES"] as const;
export type RequirementMode = (typeof requirementModes)[number];

const requirementSchema = z.lazy(() =>
  z.object({
    id: filled(100),
    mode: z.enum(requirementModes),
    /** "DOCUMENT" judges the whole form, "DETAIL" each row of its tables. */
    scope: z.enum(["DOCUMENT", "DETAIL"]),
    /** What must hold, in the member's words; a "HUMAN" requirement asks it. */
    text: trimmed(2000, false),
    fields: list(z.object({ key: filled(200), label: trimmed(300, false) }), 50),
    requirementTree: z.optional(ruleGroupSchema),
    conditionTree: z.optional(ruleGroupSchema),
  }),
);
export type AutoApprovalRequirement = z.output<typeof requirementSchema>;

export const autoApprovalDecisions = ["APPROVE", "REJECT", "HUMAN"] as const;
export type AutoApprovalDecision = (typeof autoApprovalDecisions)[number];

const decisionRuleSchema = z.lazy(() =>
  z.object({
    /** Its leaves name requirements as "check:" and the id, with the value "PASS" or "FAIL". */
    when: ruleGroupSchema,
    action: z.enum(autoApprovalDecisions),
  }),
);
export type AutoApprovalDecisionRule = z.output<typeof decisionRuleSchema>;

const workflowSchema = z.lazy(() => z.object({ id: filled(200), name: trimmed(300, false) }));

const entrySchema = z.lazy(() =>
  z.object({
    id: filled(100),
    name: trimmed(200, false),
    /** Without workflows it is a template that the others are made from. */
    workflows: list(workflowSchema, 200),
    workflowEnabled: z.boolean(),
    requirements: list(requirementSchema, 50).check(uniqueBy(({ id }) => id)),
    decisionRules: list(decisionRuleSchema, 50),
    /** What is done when no decision rule applies. */
    otherwise: z.enum(["HUMAN", "NONE"]),
    opinion: multiline(2000),
    /** Only these nodes; all of them when empty. */
    nodes: list(z.object({ id: filled(200), name: trimmed(300, false) }), 200),
  }),
);
export type AutoApprovalEntry = z.output<typeof entrySchema>;

const entries = z.lazy(() => list(entrySchema, 200).check(uniqueBy(({ id }) => id)));

const mutationSchema = z.lazy(() =>
  z.object({
    enabled: z.boolean(),
    scanIntervalMinutes: integer(1, 1440),
    entries,
  }),
);
export type AutoApprovalMutation = z.output<typeof mutationSchema>;

const adminMutationSchema = z.lazy(() =>
  z.object({
    enabled: z.boolean(),
    /** The agent that judges; none switches automatic approval off. */
    agentId: emptyAsAbsent(uuid),
    /** The `changedAgent` by which the agent is to judge from now on. */
    confirmedAgent: emptyAsAbsent(trimmed(100)),
    /** What members' entries may do at most. */
    allowedActions: list(z.enum(workflowActions), workflowActions.length),
    entries,
  }),
);
export type AutoApprovalAdminMutation = z.output<typeof adminMutationSchema>;

const locale = z.lazy(() => matching(isSupportedLocale));
const pageFields = () => ({ page: integer(1, 1_000_000), pageSize: integer(1, 100) });

export const autoApprovalActivityFilters = ["ALL", "APPROVED", "REJECTED", "WAITING", "FAILED"] as const;

const activityQuerySchema = z.lazy(() =>
  z.object({
    ...pageFields(),
    /** "QUESTIONS" are the runs that wait for the member. */
    section: z.enum(["RUNS", "QUESTIONS"]),
    workflowTypeId: emptyAsAbsent(trimmed(200)),
    runId: emptyAsAbsent(uuid),
    keyword: emptyAsAbsent(trimmed(200)),
    filter: emptyAsAbsent(z.enum(autoApprovalActivityFilters)),
    itemId: emptyAsAbsent(trimmed(200)),
    nodeId: emptyAsAbsent(trimmed(200)),
  }),
);
export type AutoApprovalActivityQuery = z.input<typeof activityQuerySchema>;
export type ParsedActivityQuery = z.output<typeof activityQuerySchema>;

const workflowQuerySchema = z.lazy(() =>
  z.object({
    ...pageFields(),
    query: trimmed(200, false),
    locale,
    status: z.enum(["ALL", "ENABLED", "DISABLED"]),
  }),
);
export type AutoApprovalWorkflowQuery = z.output<typeof workflowQuerySchema>;

const trialSchema = z.lazy(() => z.object({ todoId: uuid, entry: entrySchema, locale }));
/** Tries an entry out on a to-do, without acting. */
export type AutoApprovalTrialInput = z.output<typeof trialSchema>;

const INVALID = "AUTO_APPROVAL_REQUEST_INVALID";

export const parseAutoApprovalActivityQuery = (value: unknown) => parse(activityQuerySchema, value, INVALID);
export const parseAutoApprovalWorkflowQuery = (value: unknown) => parse(workflowQuerySchema, value, INVALID);
export const parseAutoApprovalTrial = (value: unknown) => parse(trialSchema, value, INVALID);
export const parseAutoApprovalMutation = (value: unknown) => parse(mutationSchema, value, INVALID);
export const parseAutoApprovalAdminMutation = (value: unknown) => parse(adminMutationSchema, value, INVALID);

export const autoApprovalUnavailable = [
  "FEATURE_DISABLED",
  "APPLICATION_DISABLED",
  "AGENT_NOT_BOUND",
  "AGENT_UNAVAILABLE",
  "SESSION_MISSING",
] as const;

/** A member's settings for one application. */
export interface AutoApprovalSettings extends AutoApprovalMutation {
  readonly applicationId: string;
  readonly systemName: string;
  readonly version: number;
  readonly unavailableReason?: (typeof autoApprovalUnavailable)[number];
  /** Questions that wait for the member. */
  readonly questionCount: number;
  /** What administrators offer to start from. */
  readonly sourceEntries: readonly AutoApprovalEntry[];
  readonly lastScan?: AutoApprovalScanSummary & { readonly finishedAt: string };
}

export interface AutoApprovalOverview {
  readonly applications: readonly AutoApprovalSettings[];
}

export interface AutoApprovalAdminSettings extends AutoApprovalAdminMutation {
  readonly applicationId: string;
  readonly version: number;
  /** What the agent has become since it was named or confirmed. It judges as before. */
  readonly changedAgent?: {
    readonly fingerprint: string;
    readonly instructions: string;
    readonly model?: string;
  };
}

export interface AutoApprovalScanSummary {
  readonly total: number;
  readonly approved: number;
  readonly rejected: number;
  readonly unapproved: number;
  readonly unmatched: number;
  /** Judged without acting. */
  readonly observed?: number;
}

export const scanFailureCodes = [
  "AUTO_APPROVAL_SCAN_RUNNING",
  "AUTO_APPROVAL_DISABLED",
  "AUTO_APPROVAL_AGENT_NOT_BOUND",
  "AUTO_APPROVAL_AGENT_UNAVAILABLE",
  "AUTO_APPROVAL_SESSION_REQUIRED",
  "OSTREL_KELT_PLATFORM_UNREACHABLE",
  "MODEL_REQUIRED",
] as const;

/** A scan that could not run is a result, which the screen shows in place. */
export type AutoApprovalScanResult =
  | AutoApprovalScanSummary
  | { readonly failure: (typeof scanFailureCodes)[number] };

export const autoApprovalRunStatuses = [
  "DISCOVERED",
  "READY",
  "CLAIMED",
  "DISPATCHING",
  "RUNNING",
  "AWAITING_INPUT",
  "SUCCEEDED",
  "OBSERVED",
  "SKIPPED",
  "CANCELLED",
  "FAILED",
  /** The action's response was lost. It is not sent again. */
  "UNKNOWN",
] as const;
export type AutoApprovalRunStatus = (typeof autoApprovalRunStatuses)[number];

/** Stands for a requirement where a text of the form tries to bring about the decision. */
export const INFLUENCE = "influence";

export interface RequirementJudgment {
  readonly requirementId: string;
  /** In the words of whoever wrote the rule. */
  readonly text: string;
  readonly result: "PASS" | "FAIL" | "HUMAN" | "UNKNOWN";
  /** In a model's words, or in those of the form. */
  readonly reason?: string;
  /** No model has judged it, since none could see the whole request. */
  readonly isPartial?: boolean;
  /** It depends on what attachments say or show, of which a model sees only the names. */
  readonly isUnseen?: boolean;
}

export interface AutoApprovalRun {
  readonly id: string;
  readonly todoId: string;
  readonly title: string;
  readonly workflowTypeId: string;
  readonly workflowName?: string;
  readonly status: AutoApprovalRunStatus;
  readonly judgment?: AutoApprovalDecision | "NO_MATCH";
  readonly action?: AutoApprovalDecision | "NO_MATCH";
  readonly startedAt: string;
  readonly finishedAt?: string;
  readonly code?: string;
  readonly judgments: readonly RequirementJudgment[];
  readonly question?: AutoApprovalQuestion;
}

/** Asks whether to approve. The product words that itself, since others have written the rest. */
export interface AutoApprovalQuestion {
  readonly requestId: string;
  readonly todoId: string;
  readonly title: string;
  /** The sum that the form is about. */
  readonly amount?: string;
  /** What could not be decided. */
  readonly judgments: readonly RequirementJudgment[];
  readonly askedAt: string;
}

interface Page<Item> {
  readonly items: readonly Item[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

export type AutoApprovalActivityPage = Page<AutoApprovalRun>;
export type AutoApprovalQuestionPage = Page<AutoApprovalQuestion>;
export type AutoApprovalWorkflowPage = Page<{
  readonly id: string;
  readonly name: string;
  readonly enabled: boolean;
  readonly todoCount: number;
}>;

export interface AutoApprovalTrialResult {
  readonly judgment: AutoApprovalDecision | "NO_MATCH";
  readonly judgments: readonly RequirementJudgment[];
}

export interface AutoApprovalDesktopPending {
  readonly available: boolean;
  readonly requestId?: string;
  readonly attemptId?: string;
}

/** What the home shows of a run's cloud desktop. */
export interface AutoApprovalDesktopView {
  readonly state: "connected" | "unavailable";
  readonly url?: string;
}
