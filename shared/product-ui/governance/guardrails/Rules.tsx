/*
 * Shows a guardrail policy with its mode, default effect and rules, and lets the newest version be
 * edited. Those changes gather in `edit` until they're saved together, whereas the cross-computer
 * switch sends its change at once. Picking an older version swaps the displayed policy and makes
 * its fields read-only without touching the pending edit. A rule opens in `RuleSheet`, and what is
 * applied there goes back into `edit`.
 */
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
import type { useRuleEdit } from "./useRuleEdit.ts";

/**
 * Whatever loads the execution location has to use this key, or the invalidation after a change
 * won't reach it.
 */
export const EXECUTION_LOCATION_KEY = ["governance", "execution-location"] as const;

/**
 * Takes no policy, because the page also shows it alone when the guardrails couldn't be loaded.
 */
export function CrossComputerSetting({ api, location }: Pick<RulesProps, "api" | "location">) {
  const t = useTranslate();
  const { data, error } = location;
  // Missing data reads as not allowed. The switch is disabled then, so this is no more than a
  // resting position.
  const isAllowed = data?.mode === "MEMBER_SELECTABLE";
  // Sends the version that the switch was drawn from, so that a change based on an outdated one
  // can be refused as a version conflict. The 0 isn't reached from the switch, which is disabled
  // without data. While the request runs, the switch shows the pending input and so moves at once.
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
  // Missing support locks the switch only while it's off. If the mode still allows it, the switch
  // stays usable so that it can be turned off. Comparing with false keeps data that hasn't loaded
  // from counting as unsupported.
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

interface RulesProps {
  readonly api: Pick<GovernanceApi, "updateCrossComputerExecution">;
  readonly policies: readonly GuardrailPolicy[];
  readonly location: AsyncState<ExecutionLocationPolicy>;
  readonly isOnlyAdministrator: boolean;
  readonly edit: ReturnType<typeof useRuleEdit>;
}

export function Rules({ api, policies, location, isOnlyAdministrator, edit }: RulesProps) {
  const [t, format, confirm] = [useTranslate(), useFormat(), useConfirm()];
  const [newest] = policies;
  const [viewedVersion, setViewedVersion] = useState<number>();
  // A new rule isn't part of `edit` until it's applied, so opening the sheet and cancelling
  // doesn't add to the count of changes.
  const [isAdding, setAdding] = useState(false);
  // Picking the newest version counts as viewing none, because that one is shown through `edit`
  // and stays editable. With versions 3, 2 and 1, picking 2 finds version 2, while picking 3 gives
  // undefined. A version that has left the list gives undefined as well.
  const viewed = policies.find(({ version }) => version === viewedVersion && version !== newest?.version);
  // A rule opened from an older version is held here and not in `edit`, which deals with rules of
  // the policy being edited.
  const [viewedRule, setViewedRule] = useState<GuardrailRule>();
  const policy: GuardrailPolicyMutation = viewed ?? edit.policy;
  const readOnly = viewed !== undefined;

  const submit = async () => {
    // Asks only when saving would newly make ALLOW the default. Going from DENY to ALLOW asks, and
    // saving another change while ALLOW is already in force doesn't. Without a saved policy
    // `newest` is undefined, so ALLOW asks there too.
    const isNewRisk = edit.policy.defaultEffect === "ALLOW" && newest?.defaultEffect !== "ALLOW";
    const isConfirmed =
      !isNewRisk ||
      (await confirm({
        title: t("guardrails.defaultAllowTitle"),
        description: t("guardrails.defaultAllowDescription"),
        confirmLabel: t("guardrails.defaultAllowConfirm"),
      }));
    // Declining leaves the edit as it is, with its bar still open to save or discard.
    if (isConfirmed) await edit.save();
  };

  // When DENY is enforced by default, a model call needs a rule that allows it, and agents can't
  // work without one. A policy whose only rule allows `agent.step` gets the warning, and so does
  // one that merely requires approval for `model.call`. One ALLOW rule for `model.call` ends it,
  // whatever its resource. This looks at the displayed policy, so unsaved changes count at once.
  const stopsAgents =
    policy.mode === "ENFORCING" &&
    policy.defaultEffect === "DENY" &&
    !policy.rules.some(({ capability, effect }) => capability === "model.call" && effect === "ALLOW");
  // At most one sheet is open. A rule being added comes first, then one from an older version,
  // then the one opened for editing.
  const openedRule = isAdding ? newRule() : (viewedRule ?? edit.opened);
  // Resets each source that `openedRule` draws on. If one were left set, the sheet would stay open
  // or show another rule in place of the closed one.
  const close = () => {
    setAdding(false);
    setViewedRule(undefined);
    edit.close();
  };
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
              onValueChange={(mode) => edit.change({ mode })}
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
              onValueChange={(defaultEffect) => edit.change({ defaultEffect })}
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
                  onClick={() => setAdding(true)}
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
                  onOpen={() => (readOnly ? setViewedRule(rule) : edit.open(rule))}
                />
              ))}
            </div>
          )}
        </Section>
      </div>
      {edit.changes > 0 && !readOnly && (
        <div className="flex shrink-0 items-center gap-2 border-t border-line px-6 py-3">
          <span className="shrink-0 font-medium">{t("guardrails.changes", { count: edit.changes })}</span>
          <FormError text={edit.error} className="min-w-0 grow" />
          <Button className="ml-auto" disabled={edit.isSaving} onClick={edit.discard}>
            {t("guardrails.discard")}
          </Button>
          <Button tone="primary" busy={edit.isSaving} onClick={() => void submit()}>
            {t("common.save")}
          </Button>
        </div>
      )}
      {openedRule && (
        <RuleSheet
          rule={openedRule}
          isNew={isAdding}
          readOnly={readOnly}
          isOnlyAdministrator={isOnlyAdministrator}
          onApply={(rule) => {
            // A new rule is added, while an edited one takes the place of the rule that `edit`
            // holds as opened. This has to come before `close`, which ends that opening.
            if (isAdding) edit.add(rule);
            else edit.replaceOpened(rule);
            close();
          }}
          onDelete={() => {
            // Passing no replacement is how a rule is deleted. The sheet offers this only for a
            // rule that isn't new, and not in an older version, so one is open in `edit` at this
            // point. The deletion is a pending change like the others and takes effect on saving.
            edit.replaceOpened();
            close();
          }}
          onClose={close}
        />
      )}
    </>
  );
}
