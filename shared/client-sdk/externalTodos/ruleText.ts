import type { Formatter, Translate } from "@corvane/localization";
import type { AutoApprovalEntry, AutoApprovalMutation, AutoApprovalRequirement } from "./autoApproval.ts";
import { simpleDecisionCombinator } from "./autoApprovalRules.ts";
import { isRuleGroup, needsNoValue, type RuleGroup } from "./ruleTrees.ts";

export interface RuleField {
  readonly key: string;
  readonly label: string;
}

/** The conditions as a sentence. */
export function conditionsText(group: RuleGroup, fields: readonly RuleField[], t: Translate): string {
  const labelOf = (key: string) => fields.find((field) => field.key === key)?.label ?? key;
  const parts = group.rules.map((rule) => {
    if (isRuleGroup(rule)) return `(${conditionsText(rule, fields, t)})`;
    const value = needsNoValue(rule) ? "" : rule.valueSource === "field" ? labelOf(rule.value) : rule.value;
    return [labelOf(rule.field), t(`autoApproval.operator.${rule.operator}`), value]
      .filter(Boolean)
      .join(" ");
  });
  const text = parts.join(` ${t(`autoApproval.joined.${group.combinator}`)} `);
  return group.not ? t("autoApproval.joined.not", { text }) : text;
}

/** The rule as a sentence. */
export function ruleText(
  { requirements, decisionRules }: AutoApprovalEntry,
  t: Translate,
  format: Formatter,
): string {
  const isAny = simpleDecisionCombinator(requirements, decisionRules) === "or";
  return t("autoApproval.ruleText", {
    requirements: format.list(requirements.map(({ text }) => text)),
    mode: t(isAny ? "autoApproval.any" : "autoApproval.all"),
    decision: t(`autoApproval.decision.${decisionRules[0]?.action ?? "HUMAN"}`),
  });
}

/** Nothing that is written into a rule looks like a line of its own. */
const lineOf = (t: Translate, label: string, value: string) =>
  t("autoApproval.line", { label, value: value.replaceAll(/\s*\n\s*/g, " ⏎ ") });

/** By what is computed, where something is: the text beside it may say anything. */
export function requirementText(
  {
    text,
    fields,
    requirementTree,
    conditionTree,
  }: Pick<AutoApprovalRequirement, "text" | "requirementTree" | "conditionTree"> & {
    readonly fields: readonly RuleField[];
  },
  t: Translate,
): string {
  const required = requirementTree ? conditionsText(requirementTree, fields, t) : text;
  return conditionTree
    ? t("autoApproval.onlyIf", { condition: conditionsText(conditionTree, fields, t), text: required })
    : required;
}

function decisionText(when: RuleGroup, requirements: readonly AutoApprovalRequirement[], t: Translate) {
  const checks = requirements.map((each) => ({ key: `check:${each.id}`, label: requirementText(each, t) }));
  const inWords = (group: RuleGroup): RuleGroup => ({
    ...group,
    rules: group.rules.map((rule) =>
      isRuleGroup(rule)
        ? inWords(rule)
        : { ...rule, value: t(rule.value === "PASS" ? "autoApproval.holds" : "autoApproval.holdsNot") },
    ),
  });
  return conditionsText(inWords(when), checks, t);
}

function ruleLines(entry: AutoApprovalEntry, t: Translate, format: Formatter): readonly string[] {
  const { name, workflows, workflowEnabled, nodes, requirements, decisionRules, otherwise, opinion } = entry;
  const namesOf = (values: AutoApprovalEntry["nodes"]) => format.list(values.map((each) => each.name));
  const joint = simpleDecisionCombinator(requirements, decisionRules);
  const line = (label: string, value: string) => `  ${lineOf(t, label, value)}`;
  return [
    lineOf(
      t,
      t("autoApproval.rule"),
      [name, t(workflowEnabled ? "autoApproval.on" : "autoApproval.off")].join(" · "),
    ),
    line(t("autoApproval.workflows"), namesOf(workflows)),
    line(t("autoApproval.nodes"), nodes.length > 0 ? namesOf(nodes) : t("autoApproval.allNodes")),
    ...requirements.map((each) =>
      line(
        t("autoApproval.requirement"),
        [
          t(`autoApproval.mode.${each.mode}`),
          each.scope === "DETAIL" && t("autoApproval.everyRow"),
          requirementText(each, t),
        ]
          .filter(Boolean)
          .join(" · "),
      ),
    ),
    ...decisionRules.map(({ when, action }) =>
      line(
        t(`autoApproval.decision.${action}`),
        joint
          ? t(joint === "or" ? "autoApproval.any" : "autoApproval.all")
          : decisionText(when, requirements, t),
      ),
    ),
    ...(otherwise === "HUMAN" ? [`  ${t("autoApproval.otherwise")}`] : []),
    ...(opinion ? [line(t("externalTodos.signatureOpinion"), opinion)] : []),
  ];
}

/** All that a member's settings make automatic approval do, line by line. */
export function autoApprovalText(
  { enabled, scanIntervalMinutes, entries }: AutoApprovalMutation,
  t: Translate,
  format: Formatter,
): string {
  return [
    lineOf(t, t("autoApproval.enabled"), t(enabled ? "autoApproval.on" : "autoApproval.off")),
    lineOf(t, t("autoApproval.interval"), t("autoApproval.everyMinutes", { count: scanIntervalMinutes })),
    ...entries.flatMap((entry) => ruleLines(entry, t, format)),
  ].join("\n");
}
