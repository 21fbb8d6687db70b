/*
 * Describes the policy page as data and converts between the stored policy, the texts and lists
 * its controls hold, and the form that is posted. POLICY_SECTIONS is the single source: its rows,
 * flattened into `policyRows`, drive the conversion in `policyFormValues` and the checks in
 * `policyFormErrors`. `policyForm` goes the other way, adding the version and the rules without a
 * control. A new row therefore has to fit one of the known kinds or bring handling for its own.
 */
import {
  ACCESS_SCOPES,
  COST_LIMIT_ACTIONS,
  DEBUG_SCOPES,
  EXECUTION_DISPLAYS,
  MICROS_PER_USD,
  NOTIFICATION_SCOPES,
  POLICY_LIMITS,
  UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY,
  UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY,
  WEBHOOK_SCOPES,
  type OrchestrationPolicySettings,
  type OrchestrationWorkspacePolicy,
  type PolicyAuditCategory,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { numberError } from "../../components/forms/limits.ts";
import { modelChoiceValue, parseModelChoice } from "../../models/modelChoices.tsx";
import type { OrchestrationForm } from "../commands/useOrchestrationCommand.ts";

type Limited = keyof typeof POLICY_LIMITS;
type CostLimit = "perRunCostLimitMicros" | "monthlyCostLimitMicros";
type Members = "accessMemberIds" | "webhookMemberIds";

/**
 * `kind` selects both the control and the conversion, and each kind admits only names whose stored
 * value suits it. This lets `policy[row.name]` have the right type once the kind has been checked.
 */
export type PolicyRow =
  | { readonly kind: "switch"; readonly name: keyof OrchestrationPolicySettings }
  | {
      readonly kind: "choice";
      readonly name: keyof OrchestrationPolicySettings;
      readonly values: readonly (
        | (typeof ACCESS_SCOPES)[number]
        | (typeof WEBHOOK_SCOPES)[number]
        | (typeof DEBUG_SCOPES)[number]
        | (typeof NOTIFICATION_SCOPES)[number]
        | (typeof COST_LIMIT_ACTIONS)[number]
        | (typeof EXECUTION_DISPLAYS)[number]
      )[];
    }
  | { readonly kind: "number"; readonly name: Limited }
  | { readonly kind: "usd"; readonly name: CostLimit }
  /** Shown while the scope above it names members. */
  | { readonly kind: "members"; readonly name: Members; readonly scope: keyof OrchestrationPolicySettings }
  | { readonly kind: "sources"; readonly name: "webhookSourceCidrs" }
  | { readonly kind: "models"; readonly name: "assistantAllowedModels" };

/**
 * The const assertion keeps "switch" a literal type; as a plain string it would not fit
 * `PolicyRow`.
 */
const switches = (...names: readonly (keyof OrchestrationPolicySettings)[]) =>
  names.map((name) => ({ kind: "switch", name }) as const);
const numbers = (...names: readonly Limited[]) => names.map((name) => ({ kind: "number", name }) as const);

/**
 * Sections and rows appear on the page in this order. Each "members" row follows the choice it
 * depends on.
 */
export const POLICY_SECTIONS: readonly (readonly [PolicyAuditCategory, readonly PolicyRow[]])[] = [
  [
    "ACCESS",
    [
      { kind: "choice", name: "accessScope", values: ACCESS_SCOPES },
      { kind: "members", name: "accessMemberIds", scope: "accessScope" },
      ...switches("debugEnabled"),
      { kind: "choice", name: "debugVisibilityScope", values: DEBUG_SCOPES },
    ],
  ],
  [
    "RUNTIME",
    [
      ...numbers(
        "maxConcurrentRuns",
        "maxRunDurationSeconds",
        "defaultTimeoutSeconds",
        "defaultRetryCount",
        "maxNodeCount",
        "maxLoopIterations",
      ),
      { kind: "choice", name: "executionDetailDisplay", values: EXECUTION_DISPLAYS },
    ],
  ],
  [
    "COST",
    [
      { kind: "usd", name: "perRunCostLimitMicros" },
      { kind: "usd", name: "monthlyCostLimitMicros" },
      { kind: "choice", name: "costLimitAction", values: COST_LIMIT_ACTIONS },
    ],
  ],
  [
    "NOTIFICATION",
    [
      ...switches("notifyOnSuccess", "notifyOnFailure", "notifyOnTimeout"),
      { kind: "choice", name: "notificationRecipientScope", values: NOTIFICATION_SCOPES },
    ],
  ],
  [
    "RETENTION",
    numbers("runRetentionDays", "debugRetentionDays", "snapshotRetentionDays", "publishedVersionRetention"),
  ],
  [
    "WEBHOOK",
    [
      ...switches("webhooksEnabled"),
      { kind: "choice", name: "webhookConfigurationScope", values: WEBHOOK_SCOPES },
      { kind: "members", name: "webhookMemberIds", scope: "webhookConfigurationScope" },
      ...numbers("webhookRateLimitPerMinute"),
      { kind: "sources", name: "webhookSourceCidrs" },
    ],
  ],
  ["RELEASE", switches("publishManagersOnly", "autoActivatePublishedVersion")],
  ["MODEL", [...switches("assistantEnabled"), { kind: "models", name: "assistantAllowedModels" }]],
];

/**
 * A field with no row here is neither converted nor checked.
 */
export const policyRows = POLICY_SECTIONS.flatMap(([, rows]) => rows);

/** As the controls hold it: numbers are texts, costs are in dollars, and false stands for the default model. */
export type PolicyFormValues = Readonly<Record<string, string | boolean | readonly string[]>>;

export const policyFormValues = (policy: OrchestrationWorkspacePolicy): PolicyFormValues =>
  Object.fromEntries(
    policyRows.map((row) => {
      // Numbers become text so that an input can hold unfinished entries.
      if (row.kind === "number") return [row.name, String(policy[row.name])];
      // At a million micros to the dollar, 2500000 becomes "2.5".
      if (row.kind === "usd") return [row.name, String(policy[row.name] / MICROS_PER_USD)];
      // One source per line, to match the text area that edits them.
      if (row.kind === "sources") return [row.name, policy[row.name].join("\n")];
      if (row.kind === "models") {
        const models = policy[row.name].map(({ provider, model }) => modelChoiceValue(provider, model));
        // An empty list turns into false here, since `0 > 0 && models` is false. Stored "no
        // models" thus shows up as the default choice, and an empty list in the form can only come
        // from editing.
        return [row.name, models.length > 0 && models];
      }
      // Switches, choices and member lists already have the shape their controls expect.
      return [row.name, policy[row.name] as string | boolean | readonly string[]];
    }),
  );

export interface NumberRules {
  readonly min: number;
  readonly max?: number;
  readonly step: string;
}

/**
 * Returns undefined for kinds that are not numeric; spreading that into an input adds nothing, and
 * `policyFormErrors` skips the row. Costs have a lower bound of 0 and no upper one, with a step of
 * one micro-dollar.
 */
export const numberRulesOf = (row: PolicyRow): NumberRules | undefined => {
  if (row.kind === "usd") return { min: 0, step: "0.000001" };
  if (row.kind !== "number") return undefined;
  const [min, max] = POLICY_LIMITS[row.name];
  return { min, max, step: "1" };
};

/** What keeps the settings from being saved, by the names of the fields. */
export function policyFormErrors(values: PolicyFormValues, t: Translate): Partial<Record<string, string>> {
  // Valid rows contribute an empty array, which `flatMap` removes, so just the failing ones
  // remain.
  const invalid = policyRows.flatMap((row) => {
    const [rules, value] = [numberRulesOf(row), values[row.name]];
    // The step decides about fractions: "1" forbids them, so "1.5" does not pass as a count, while
    // the dollar step allows it as a cost.
    const limits = rules && { ...rules, allowsFractions: rules.step !== "1" };
    // A missing or non-text value is checked as if the input were empty.
    const error = limits && numberError(isString(value) ? value : "", limits, t);
    return error ? [[row.name, error] as const] : [];
  });
  const models = values["assistantAllowedModels"];
  // False means the default models and needs no selection, so only a real list of length 0 is an
  // error, and only while the assistant is switched on.
  const needsModels = values["assistantEnabled"] === true && Array.isArray(models) && models.length === 0;
  return {
    ...Object.fromEntries(invalid),
    ...(needsModels && { assistantAllowedModels: t("orchestration.settings.assistantModelsRequired") }),
  };
}

/** The rules that the page has no control for keep their values. */
const keptRules = (policy: OrchestrationWorkspacePolicy) =>
  Object.fromEntries(
    Object.keys({
      ...UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY,
      ...UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY,
    }).map((name) => [name, policy[name as keyof OrchestrationPolicySettings]]),
  );

/** Costs are posted in dollars, under names of their own. */
export function policyForm(
  values: PolicyFormValues,
  policy: OrchestrationWorkspacePolicy,
): OrchestrationForm {
  // The two cost fields are taken out of `rest` because they hold dollars despite their names;
  // left in, they would also be posted as micros. The models are taken out because they are posted
  // as JSON.
  const { perRunCostLimitMicros, monthlyCostLimitMicros, assistantAllowedModels, ...rest } = values;
  const models = assistantAllowedModels as readonly string[] | false;
  // Default models, held as false, are posted as "null", whereas an empty list stays truthy and is
  // posted as "[]". Selected values are turned back into model records by `parseModelChoice`, the
  // counterpart of `modelChoiceValue`.
  return {
    command: "save-workspace-policy",
    version: policy.version,
    keptRules: JSON.stringify(keptRules(policy)),
    ...rest,
    perRunCostLimitUsd: perRunCostLimitMicros as string,
    monthlyCostLimitUsd: monthlyCostLimitMicros as string,
    assistantAllowedModels: JSON.stringify(models ? models.map(parseModelChoice) : null),
  };
}
