/*
 * Keeps an administrator's unsaved changes to the guardrail policy apart from the stored one and
 * lays them over it at each render. For this a policy is split into fields, one for the mode, one
 * for the default effect and one for each rule name, and `policyOf` joins them again for display
 * and saving. A rule is edited by `open`, then `replaceOpened` or `close`; the result waits in
 * `changes` until `save` or `discard`.
 */
import type {
  GuardrailPolicy,
  GuardrailPolicyMutation,
  GuardrailRule,
} from "@corvane/client-sdk/governance/guardrails.ts";
import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useState } from "react";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { GovernanceApi } from "../api.ts";
import { capabilityLabel, EFFECT_KEYS, resourceLabel } from "./RuleSheet.tsx";

export const GUARDRAILS_KEY = ["governance", "guardrails"] as const;

/**
 * Stands in where no policy is stored yet, and supplies the mode and default effect when a field
 * is missing.
 */
const NO_POLICY: GuardrailPolicyMutation = { mode: "ENFORCING", defaultEffect: "ALLOW", rules: [] };

type Rules = readonly GuardrailRule[];

/** All rules of one name are one field, as in the audit log, so that two administrators can change different ones. */
type PolicyFields = Partial<Pick<GuardrailPolicyMutation, "mode" | "defaultEffect">> &
  Record<`rules:${string}`, Rules | undefined>;

/**
 * The prefix keeps a rule that is named "mode" apart from the policy's own `mode` field.
 */
const fieldOf = (name: string) => `rules:${name}` as const;

/**
 * Grouping keeps the order of rules within a name, and the names in the order of their first
 * appearance.
 */
const fieldsOf = ({ mode, defaultEffect, rules }: GuardrailPolicyMutation = NO_POLICY): PolicyFields => ({
  mode,
  defaultEffect,
  ...Object.fromEntries(Map.groupBy(rules, ({ name }) => fieldOf(name))),
});

/**
 * Rules of one name come out side by side: a1, b1, a2 becomes a1, a2, b1. A field that is
 * undefined adds no rules, which is how a removed name disappears.
 */
const policyOf = ({ mode, defaultEffect, ...rules }: PolicyFields): GuardrailPolicyMutation => ({
  mode: mode ?? NO_POLICY.mode,
  defaultEffect: defaultEffect ?? NO_POLICY.defaultEffect,
  rules: Object.values(rules as Record<string, Rules | undefined>).flatMap((each = []) => each),
});

/**
 * An edited rule counts once, not as one removed and one added. With three rules of which one is
 * edited, two are kept and 3 - 2 = 1; with a fourth added, 4 - 3 = 1. A different order alone
 * counts as nothing.
 */
function countChanges(from: GuardrailPolicyMutation, to: GuardrailPolicyMutation): number {
  const length = Math.max(from.rules.length, to.rules.length);
  const kept = from.rules.filter((rule) => to.rules.some((each) => isSame(each, rule))).length;
  return Number(from.mode !== to.mode) + Number(from.defaultEffect !== to.defaultEffect) + length - kept;
}

/** A rule that is open, with those of its name as they were then. */
export interface OpenedRule {
  readonly rule: GuardrailRule;
  readonly shown: Rules;
}

/** The newest policy with what this administrator has changed. It survives a look at the page's other tabs. */
export function useRuleEdit(
  api: Pick<GovernanceApi, "configurePolicy" | "listPolicies">,
  newest: GuardrailPolicy | undefined,
) {
  const t = useTranslate();
  // Holds only fields that differ from the stored policy. A key with the value undefined means
  // that all rules of that name were removed, a missing key that the name is untouched.
  const [changes, setChanges] = useState<PolicyFields>({});
  const [opened, setOpened] = useState<OpenedRule>();
  const stored = fieldsOf(newest);
  // What a colleague makes of the opened rule meanwhile hasn't been seen.
  const seen: PolicyFields = opened ? { [fieldOf(opened.rule.name)]: opened.shown } : {};
  // Later spreads win: own changes go over what was shown on opening, and that over the stored
  // fields.
  const edited: PolicyFields = { ...stored, ...seen, ...changes };
  // Leaves out `seen`, since merely opening a rule is no change.
  const policy = policyOf({ ...stored, ...changes });
  const textOf = (rules: Rules | undefined) =>
    (rules ?? [])
      .map(({ effect, capability, resourceId }) =>
        [t(EFFECT_KEYS[effect]), capabilityLabel(t, capability), resourceLabel(t, resourceId)].join(" · "),
      )
      .join("\n");
  const write = useSharedEdit<GuardrailPolicy | undefined, PolicyFields>(newest, edited, {
    fieldsOf,
    // Only the first policy is used. An empty list gives undefined, which `fieldsOf` treats as
    // `NO_POLICY`.
    load: async () => (await api.listPolicies())[0],
    chosen: { ...stored, ...changes },
    labels: {
      mode: [t("guardrails.mode"), (mode) => (mode ? t(`guardrails.mode.${mode}`) : "")],
      defaultEffect: [t("guardrails.default"), (effect) => (effect ? t(EFFECT_KEYS[effect]) : "")],
      ...Object.fromEntries(
        Object.keys(edited).flatMap((field) =>
          field.startsWith("rules:") ? [[field, [field.slice("rules:".length), textOf]]] : [],
        ),
      ),
    },
  });
  const save = useMutation(
    () =>
      write(async (fields, shown) => {
        const next = policyOf(fields);
        // Saved by an attempt whose response was lost.
        if (shown && isSame(fieldsOf(shown), fields)) return;
        // Version 0 is sent where no policy existed.
        await api.configurePolicy(
          { ...next, allowRiskConfirmed: next.defaultEffect === "ALLOW" },
          shown?.version ?? 0,
        );
      }),
    {
      invalidates: [GUARDRAILS_KEY],
      errors: { fallback: "governance.notice.guardrailSaveFailed" },
      inlineError: true,
      successMessage: t("governance.notice.guardrailSaved"),
    },
  );

  const change = (fields: PolicyFields) =>
    setChanges((current) => {
      const next = { ...current, ...fields };
      // Drops a field that was set back to its stored value. It compares by content because
      // `fieldsOf` builds new arrays at each render.
      const isChange = ([name, value]: [string, unknown]) =>
        !isSame(value, stored[name as keyof PolicyFields]);
      return Object.fromEntries(Object.entries(next).filter(isChange)) as PolicyFields;
    });
  const rulesOf = (name: string): Rules => edited[fieldOf(name)] ?? [];
  return {
    policy,
    add: (rule: GuardrailRule) => change({ [fieldOf(rule.name)]: [...rulesOf(rule.name), rule] }),
    changes: countChanges(newest ?? NO_POLICY, policy),
    isSaving: save.isPending,
    error: save.errorText,
    change,
    opened: opened?.rule,
    open: (rule: GuardrailRule) => setOpened({ rule, shown: rulesOf(rule.name) }),
    close: () => setOpened(undefined),
    /** Puts another rule in the place of the opened one, or none. */
    replaceOpened(next?: GuardrailRule) {
      if (!opened) return;
      const { rule, shown } = opened;
      // Found by identity. At -1 a replacement of the same name is appended, and nothing is taken
      // out.
      const index = shown.indexOf(rule);
      const others = index < 0 ? shown : shown.toSpliced(index, 1);
      // Also true without `next`, so a removal takes the path of `others`.
      const isRenamed = next?.name !== rule.name;
      const own = next && !isRenamed ? shown.toSpliced(index < 0 ? shown.length : index, 1, next) : others;
      // With A and B shown and A opened, a replacement of the same name gives A', B. A renamed one
      // leaves B and joins the rules of its new name. An emptied name becomes undefined because
      // `fieldsOf` makes no field for it either, so a rule that was added and removed again leaves
      // no change.
      change({
        [fieldOf(rule.name)]: own.length > 0 ? own : undefined,
        ...(next && isRenamed && { [fieldOf(next.name)]: [...rulesOf(next.name), next] }),
      });
      setOpened(undefined);
    },
    discard: () => {
      save.reset();
      setChanges({});
    },
    /** What was changed meanwhile stays. */
    async save() {
      // Kept from before the wait, to tell afterwards which values were part of this save.
      const sent = changes;
      // After a failure the changes stay for another attempt.
      if (!(await save.run())) return;
      setChanges((current) => {
        // Compares by identity: `change` passes untouched values on as they are, so only a field
        // that was set anew during the save differs from `sent`.
        const isNew = ([name, value]: [string, unknown]) => value !== sent[name as keyof PolicyFields];
        return Object.fromEntries(Object.entries(current).filter(isNew)) as PolicyFields;
      });
    },
  };
}
