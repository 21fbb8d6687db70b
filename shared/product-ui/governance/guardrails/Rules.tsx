import {
  DEFAULT_EFFECTS,
  GUARDRAIL_MODES,
  MAX_RULES,
  type GuardrailPolicy,
  type GuardrailPolicyMutation,
  type GuardrailRule,
} from "@corvane/client-sdk/governance/guardrails.ts";
import type { ExecutionLocationPolicy } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import Plus from "lucide-react/icons/plus";
import ShieldCheck from "lucide-react/icons/shield-check";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { GovernanceApi } from "../api.ts";
import { capabilityLabel, EFFECT_KEYS, newRule, resourceLabel, RuleSheet } from "./RuleSheet.tsx";
import { GuardrailEffectBadge } from "./ruleSettings.tsx";

export const GUARDRAILS_KEY = ["governance", "guardrails"] as const;
export const EXECUTION_LOCATION_KEY = ["governance", "execution-location"] as const;

const NO_POLICY: GuardrailPolicyMutation = { mode: "ENFORCING", defaultEffect: "ALLOW", rules: [] };

export function CrossComputerSetting({ api, location }: Pick<RulesProps, "api" | "location">) {
  const t = useTranslate();
  const { data, error } = location;
  const isAllowed = data?.mode === "MEMBER_SELECTABLE";
  const change = useMutation(
    (allowCrossComputerExecution: boolean) =>
      api.updateCrossComputerExecution({
        allowCrossComputerExecution,
        expectedVersion: data?.rollout.version ?? 0,
      }),
    {
      // Agents' forms offer computers only while members may choose one.
      invalidates: [EXECUTION_LOCATION_KEY, ["agents"]],
      errors: {
        CROSS_COMPUTER_EXECUTION_UNSUPPORTED: "guardrails.crossComputerUnsupported",
        VERSION_CONFLICT: "common.error.versionConflict",
        fallback: "executionLocation.error.update",
      },
    },
  );
  const isFixed = data?.crossComputerSupported === false && !isAllowed;
  return (
    <SettingsRow
      label={t("guardrails.crossComputer")}
      description={t(isFixed ? "guardrails.crossComputerUnsupported" : "guardrails.crossComputerDescription")}
      error={error && !data ? t("executionLocation.error.load") : undefined}
    >
      <Switch
        disabled={!data || isFixed || change.isPending}
        checked={change.pendingInputs[0] ?? isAllowed}
        onCheckedChange={change.mutate}
      />
    </SettingsRow>
  );
}

const contentOf = ({ mode, defaultEffect, rules }: GuardrailPolicyMutation): GuardrailPolicyMutation => ({
  mode,
  defaultEffect,
  rules,
});

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

function countChanges(from: GuardrailPolicyMutation, to: GuardrailPolicyMutation): number {
  const length = Math.max(from.rules.length, to.rules.length);
  const kept = from.rules.filter((rule) => to.rules.includes(rule)).length;
  return Number(from.mode !== to.mode) + Number(from.defaultEffect !== to.defaultEffect) + length - kept;
}

interface Edit {
  /** The version that it began with. */
  readonly base: GuardrailPolicy | undefined;
  readonly policy: GuardrailPolicyMutation;
}

/** Survives a look at the other tabs. */
export const useRuleEdit = () => useState<Edit>();

interface RulesProps {
  readonly api: Pick<GovernanceApi, "configurePolicy" | "listPolicies" | "updateCrossComputerExecution">;
  readonly policies: readonly GuardrailPolicy[];
  readonly location: AsyncState<ExecutionLocationPolicy>;
  readonly isOnlyAdministrator: boolean;
  readonly editing: ReturnType<typeof useRuleEdit>;
}

export function Rules({
  api,
  policies,
  location,
  isOnlyAdministrator,
  editing: [edit, setEdit],
}: RulesProps) {
  const [t, format, confirm] = [useTranslate(), useFormat(), useConfirm()];
  const [newest] = policies;
  const [viewedVersion, setViewedVersion] = useState<number>();
  const [opened, setOpened] = useState<number | "new">();
  const viewed = policies.find(({ version }) => version === viewedVersion && version !== newest?.version);
  const base = edit ? edit.base : newest;
  const policy: GuardrailPolicyMutation = viewed ?? edit?.policy ?? newest ?? NO_POLICY;
  const readOnly = viewed !== undefined;
  const changes = edit ? countChanges(edit.base ?? NO_POLICY, edit.policy) : 0;

  const change = (fields: Partial<GuardrailPolicyMutation>) => {
    const next = contentOf({ ...policy, ...fields });
    setEdit(isSame(next, contentOf(base ?? NO_POLICY)) ? undefined : { base, policy: next });
  };
  const changeRule = (index: number, ...replacement: GuardrailRule[]) => {
    change({ rules: policy.rules.toSpliced(index, 1, ...replacement) });
    setOpened(undefined);
  };

  const save = useMutation(
    async (input: GuardrailPolicyMutation) => {
      // The host writes over whatever is newest, so a colleague's version has to be seen first.
      const [current] = await api.listPolicies();
      if (current?.version !== base?.version) {
        // Saved by an attempt whose response was lost.
        if (current && isSame(contentOf(current), input)) return current;
        throw new Error("GUARDRAILS_CHANGED");
      }
      return api.configurePolicy({ ...input, allowRiskConfirmed: input.defaultEffect === "ALLOW" });
    },
    {
      invalidates: [GUARDRAILS_KEY],
      errors: {
        GUARDRAILS_CHANGED: "governance.notice.guardrailChanged",
        VERSION_CONFLICT: "governance.notice.guardrailChanged",
        fallback: "governance.notice.guardrailSaveFailed",
      },
      inlineError: true,
      successMessage: t("governance.notice.guardrailSaved"),
      onSuccess: () => setEdit(undefined),
    },
  );
  const submit = async () => {
    if (!edit) return;
    const isNewRisk = edit.policy.defaultEffect === "ALLOW" && base?.defaultEffect !== "ALLOW";
    const isConfirmed =
      !isNewRisk ||
      (await confirm({
        title: t("guardrails.defaultAllowTitle"),
        description: t("guardrails.defaultAllowDescription"),
        confirmLabel: t("guardrails.defaultAllowConfirm"),
      }));
    if (isConfirmed) save.mutate(edit.policy);
  };

  const stopsAgents =
    policy.mode === "ENFORCING" &&
    policy.defaultEffect === "DENY" &&
    !policy.rules.some(({ capability, effect }) => capability === "model.call" && effect === "ALLOW");
  const openedRule = opened === "new" ? newRule() : opened === undefined ? undefined : policy.rules[opened];
  return (
    <>
      <div className="flex min-h-0 grow flex-col gap-6 overflow-y-auto px-6 pt-2 pb-6">
        {viewed && (
          <Alert
            tone="info"
            action={
              <Button size="compact" onClick={() => setViewedVersion(undefined)}>
                {t("guardrails.versionCurrent")}
              </Button>
            }
          >
            {t("guardrails.versionReadOnly")}
          </Alert>
        )}
        <div className="shrink-0 divide-y divide-line rounded-lg border border-line bg-surface">
          <SettingsRow label={t("guardrails.mode")} description={t("guardrails.modeDescription")}>
            <Select
              value={policy.mode}
              disabled={readOnly}
              choices={GUARDRAIL_MODES.map((value) => ({ value, label: t(`guardrails.mode.${value}`) }))}
              onValueChange={(mode) => change({ mode })}
            />
          </SettingsRow>
          <SettingsRow
            label={t("guardrails.default")}
            description={t("guardrails.defaultDescription")}
            error={stopsAgents ? t("guardrails.defaultDenyWarning") : undefined}
          >
            <Select
              value={policy.defaultEffect}
              disabled={readOnly}
              choices={DEFAULT_EFFECTS.map((value) => ({ value, label: t(EFFECT_KEYS[value]) }))}
              onValueChange={(defaultEffect) => change({ defaultEffect })}
            />
          </SettingsRow>
          <CrossComputerSetting api={api} location={location} />
        </div>
        <Section
          title={t("guardrails.tab.rules")}
          description={t(policy.rules.length >= MAX_RULES ? "guardrails.rulesFull" : "guardrails.rulesOrder")}
          actions={
            <>
              {policies.length > 1 && (
                <Select
                  aria-label={t("guardrails.version")}
                  className="w-auto"
                  value={String(viewed?.version ?? newest?.version)}
                  choices={policies.map(({ version, configuredAt }) => ({
                    value: String(version),
                    label: t("guardrails.versionName", { version, time: format.dateTime(configuredAt) }),
                  }))}
                  onValueChange={(version) => setViewedVersion(Number(version))}
                />
              )}
              {!readOnly && (
                <Button
                  icon={Plus}
                  disabled={policy.rules.length >= MAX_RULES}
                  onClick={() => setOpened("new")}
                >
                  {t("guardrails.addRule")}
                </Button>
              )}
            </>
          }
        >
          <p className="mb-2.5 text-sm text-muted">{t("guardrails.stepReach")}</p>
          {policy.rules.length === 0 ? (
            <EmptyState
              icon={ShieldCheck}
              title={t("guardrails.noRules")}
              description={t("guardrails.noRulesDescription")}
            />
          ) : (
            <div className="rounded-lg border border-line bg-surface p-1">
              {policy.rules.map((rule, index) => (
                <ListRow
                  // oxlint-disable-next-line react/no-array-index-key -- Rules have no ids, and equal ones may exist.
                  key={index}
                  title={rule.name}
                  description={`${capabilityLabel(t, rule.capability)} · ${resourceLabel(t, rule.resourceId)}`}
                  meta={<GuardrailEffectBadge effect={rule.effect} />}
                  onOpen={() => setOpened(index)}
                />
              ))}
            </div>
          )}
        </Section>
      </div>
      {edit && !readOnly && (
        <div className="flex shrink-0 items-center gap-2 border-t border-line px-6 py-3">
          <span className="shrink-0 font-medium">{t("guardrails.changes", { count: changes })}</span>
          <FormError text={save.errorText} className="min-w-0 grow" />
          <Button
            className="ml-auto"
            disabled={save.isPending}
            onClick={() => {
              save.reset();
              setEdit(undefined);
            }}
          >
            {t("guardrails.discard")}
          </Button>
          <Button tone="primary" busy={save.isPending} onClick={() => void submit()}>
            {t("common.save")}
          </Button>
        </div>
      )}
      {openedRule && (
        <RuleSheet
          rule={openedRule}
          isNew={opened === "new"}
          readOnly={readOnly}
          isOnlyAdministrator={isOnlyAdministrator}
          onApply={(rule) => changeRule(opened === "new" ? policy.rules.length : (opened as number), rule)}
          onDelete={() => changeRule(opened as number)}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  );
}
