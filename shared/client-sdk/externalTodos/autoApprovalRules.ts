import type {
  AutoApprovalDecisionRule,
  AutoApprovalEntry,
  AutoApprovalRequirement,
  AutoApprovalRun,
} from "./autoApproval.ts";
import { isRuleGroup, isRuleTreeValid, type RuleGroup } from "./ruleTrees.ts";

/** How screens read a member's rules and what came of them. */

const FIELD_KEY = /^(?:field|detail):./s;

/** Whether a requirement that is computed refers only to what it names. */
export function isGoRulesRequirementValid({
  mode,
  scope,
  fields,
  requirementTree,
  conditionTree,
}: AutoApprovalRequirement): boolean {
  if (mode !== "GORULES") return true;
  const keys = new Set(fields.map(({ key }) => key));
  return (
    fields.length > 0 &&
    keys.size === fields.length &&
    fields.every(({ key, label }) => FIELD_KEY.test(key) && label.trim() !== "") &&
    !(scope === "DOCUMENT" && fields.some(({ key }) => key.startsWith("detail:"))) &&
    requirementTree !== undefined &&
    isRuleTreeValid(requirementTree, keys) &&
    (conditionTree === undefined || isRuleTreeValid(conditionTree, keys))
  );
}

/** "and" or "or" when the decision is no more than that of every requirement's check. */
export function simpleDecisionCombinator(
  requirements: readonly Pick<AutoApprovalRequirement, "id">[],
  decisionRules: readonly Pick<AutoApprovalDecisionRule, "when">[],
): RuleGroup["combinator"] | undefined {
  const [rule] = decisionRules;
  if (!rule || decisionRules.length > 1) return undefined;
  const { not = false, combinator, rules } = rule.when;
  const open = new Set(requirements.map(({ id }) => `check:${id}`));
  if (not || rules.length !== requirements.length) return undefined;
  const isPlain = rules.every(
    (leaf) =>
      !isRuleGroup(leaf) &&
      leaf.operator === "=" &&
      leaf.value === "PASS" &&
      (leaf.valueSource ?? "value") === "value" &&
      open.delete(leaf.field),
  );
  return isPlain ? combinator : undefined;
}

export const passingRule = (
  requirements: readonly Pick<AutoApprovalRequirement, "id">[],
  combinator: RuleGroup["combinator"],
): RuleGroup => ({
  combinator,
  rules: requirements.map(({ id }) => ({ field: `check:${id}`, operator: "=", value: "PASS" })),
});

/** Gives the chosen workflows the rules of `sourceEntries`, and takes them from those that they had. */
export function assignEntriesToWorkflows(
  entries: readonly AutoApprovalEntry[],
  sourceEntries: readonly AutoApprovalEntry[],
  workflows: AutoApprovalEntry["workflows"],
  workflowEnabled: boolean,
  newId: () => string = () => crypto.randomUUID(),
): readonly AutoApprovalEntry[] {
  if (workflows.length === 0) throw new Error("AUTO_APPROVAL_WORKFLOW_REQUIRED");
  const chosen = new Set(workflows.map(({ id }) => id));
  // One without workflows is offered for all of them.
  const matched = sourceEntries.filter(
    (entry) => entry.workflows.length === 0 || entry.workflows.some(({ id }) => chosen.has(id)),
  );
  const isIn = (list: readonly AutoApprovalEntry[], id: string) => list.some((entry) => entry.id === id);
  const kept = entries.flatMap((entry) => {
    if (entry.workflows.length === 0)
      return isIn(matched, entry.id) || !isIn(sourceEntries, entry.id) ? [] : [entry];
    const rest = entry.workflows.filter(({ id }) => !chosen.has(id));
    if (rest.length === entry.workflows.length) return [entry];
    return rest.length > 0 ? [{ ...entry, workflows: rest }] : [];
  });
  return [
    ...kept,
    ...matched.map((entry) => ({
      ...entry,
      id: isIn(kept, entry.id) ? newId() : entry.id,
      workflows: [...workflows],
      workflowEnabled,
    })),
  ];
}

export interface AutoApprovalStage {
  readonly stage: "idle" | "working" | "person" | "ended";
  readonly action?: "answer" | "blocked" | "failed" | "queued";
}

const ENDED = ["SUCCEEDED", "CANCELLED", "SKIPPED", "OBSERVED"];
const QUEUED = ["CLAIMED", "DISCOVERED", "READY", "DISPATCHING"];

/** Who has to do something about a run. */
export function autoApprovalStage(status: string | undefined, failed = false): AutoApprovalStage {
  if (status !== undefined && ENDED.includes(status)) return { stage: "ended" };
  if (status === "AWAITING_INPUT") return { stage: "person", action: "answer" };
  if (status === "UNKNOWN") return { stage: "person", action: "blocked" };
  if (status === "FAILED" || failed) return { stage: "person", action: "failed" };
  if (status !== undefined && QUEUED.includes(status)) return { stage: "working", action: "queued" };
  return { stage: status === undefined ? "idle" : "working" };
}

export const unavailableMessage = (reason: string | undefined) =>
  (
    {
      FEATURE_DISABLED: "autoApproval.unavailableFeatureDisabled",
      APPLICATION_DISABLED: "autoApproval.unavailableApplicationDisabled",
      AGENT_NOT_BOUND: "autoApproval.unavailableAgentNotBound",
      AGENT_UNAVAILABLE: "autoApproval.unavailableAgent",
      SESSION_MISSING: "autoApproval.unavailableSession",
    } as const
  )[reason ?? ""] ?? "autoApproval.unavailable";

export function judgmentView({ judgment, action }: Pick<AutoApprovalRun, "judgment" | "action">) {
  const found = judgment ?? action;
  if (found === "APPROVE" || found === "REJECT")
    return { tone: "success", message: "autoApproval.process.matches" } as const;
  if (found === "NO_MATCH") return { tone: "warning", message: "autoApproval.process.mismatch" } as const;
  return {
    tone: "neutral",
    message: found === "HUMAN" ? "autoApproval.workbench.waiting" : "autoApproval.process.notEvaluated",
  } as const;
}

interface ModelEntry {
  readonly provider: string;
  readonly model: string;
  readonly isDefault: boolean;
  readonly reasoningEfforts?: readonly string[] | undefined;
  readonly defaultReasoningEffort?: string | undefined;
}

interface ModelSelection {
  readonly provider: string;
  readonly model: string;
  readonly reasoningEffort?: string | undefined;
}

/** The model that answers for a stored selection, which may be gone. */
export function chooseModelSelection(
  models: readonly ModelEntry[],
  stored: ModelSelection | undefined,
): ModelSelection | undefined {
  const known = models.find((each) => each.provider === stored?.provider && each.model === stored.model);
  const entry = known ?? models.find(({ isDefault }) => isDefault) ?? models[0];
  if (!entry) return undefined;
  const wanted = known && stored?.reasoningEffort;
  const effort =
    wanted !== undefined && entry.reasoningEfforts?.includes(wanted) ? wanted : entry.defaultReasoningEffort;
  return {
    provider: entry.provider,
    model: entry.model,
    ...(effort !== undefined && { reasoningEffort: effort }),
  };
}
