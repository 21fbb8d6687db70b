/*
 * Puts a rule into one translated sentence from the texts of its requirements, how they combine
 * and the action of its first decision rule.
 */
import type { AutoApprovalEntry } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { simpleDecisionCombinator } from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import type { Formatter, Translate } from "@corvane/localization";

/** The rule as a sentence. */
export function ruleText(
  { requirements, decisionRules }: AutoApprovalEntry,
  t: Translate,
  format: Formatter,
): string {
  // Anything but "or" reads as "all", including undefined for decision rules that aren't simple.
  // Without a decision rule, the decision reads as HUMAN.
  const isAny = simpleDecisionCombinator(requirements, decisionRules) === "or";
  return t("autoApproval.ruleText", {
    requirements: format.list(requirements.map(({ text }) => text)),
    mode: t(isAny ? "autoApproval.any" : "autoApproval.all"),
    decision: t(`autoApproval.decision.${decisionRules[0]?.action ?? "HUMAN"}`),
  });
}
