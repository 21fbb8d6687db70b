/*
 * Edits a copy of one guardrail rule in a sheet, or just displays it. Changes stay in the sheet
 * until `onApply` gets the finished rule, so cancelling drops them. The capability leads the form:
 * it decides which resource field, effects and extra settings are offered, and changing it resets
 * what depends on it. Hosts are typed as free text beside the rule and join its settings only on
 * applying.
 */
import {
  ALL_RESOURCES,
  GUARDED_CAPABILITIES,
  GUARDED_TOOLS,
  isGuardrailHostEntry,
  MAX_SETTING_ENTRIES,
  type GuardedCapability,
  type GuardrailRule,
} from "@corvane/client-sdk/governance/guardrails.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  GuardrailInstructionSourceSettings,
  GuardrailReadScopeSettings,
  GuardrailSensitiveTypeSettings,
} from "./ruleSettings.tsx";

/**
 * `Object.keys` is typed as plain strings, so the cast is what lets the `isOneOf` checks below
 * narrow to a known capability.
 */
const CAPABILITIES = Object.keys(GUARDED_CAPABILITIES) as GuardedCapability[];

/**
 * Shared with the default effect in `Rules`, so that an effect has the same name in both places.
 */
export const EFFECT_KEYS = {
  DENY: "guardrails.effect.deny",
  REQUIRE_APPROVAL: "guardrails.effect.approval",
  ALLOW: "guardrails.effect.allow",
} as const;

/** A rule of a newer version may name an action that this one doesn't know. */
export const capabilityLabel = (t: Translate, capability: string): string =>
  isOneOf(capability, CAPABILITIES) ? t(`guardrails.capability.${capability}`) : capability;

/**
 * An id that is neither the entry for all resources nor a known tool is shown as it stands, for
 * instance a model name that was typed in.
 */
export function resourceLabel(t: Translate, resourceId: string): string {
  if (resourceId === ALL_RESOURCES) return t("guardrails.resource.all");
  return isOneOf(resourceId, GUARDED_TOOLS) ? t(`guardrails.tool.${resourceId}`) : resourceId;
}

/**
 * A function, so that each rule gets a `settings` object of its own. The blank name keeps the
 * apply button off until one is typed.
 */
export const newRule = (): GuardrailRule => ({
  name: "",
  capability: "agent.step",
  resourceType: "tool",
  resourceId: "run_command",
  effect: "REQUIRE_APPROVAL",
  settings: {},
});

/**
 * A setting that isn't an array reads as no hosts. The list ["a.example", "b.example"] becomes
 * "a.example b.example", which the sheet can split again.
 */
const hostsOf = ({ settings = {} }: GuardrailRule) =>
  Array.isArray(settings["hosts"]) ? settings["hosts"].join(" ") : "";

interface RuleSheetProps {
  readonly rule: GuardrailRule;
  readonly isNew: boolean;
  readonly readOnly: boolean;
  /** Nobody else could approve what this administrator's own agents ask for. */
  readonly isOnlyAdministrator: boolean;
  readonly onApply: (rule: GuardrailRule) => void;
  readonly onDelete: () => void;
  readonly onClose: () => void;
}

export function RuleSheet({
  rule: initial,
  isNew,
  readOnly,
  isOnlyAdministrator,
  onApply,
  onDelete,
  onClose,
}: RuleSheetProps) {
  const t = useTranslate();
  // Only the value of the first render counts. `Rules` passes a fresh `newRule()` on each render
  // while one is being added, and that doesn't overwrite what has been typed.
  const [rule, setRule] = useState(initial);
  // Kept as typed. If the field were rebuilt from the parsed list, a space or comma at the end
  // would vanish before the next host could follow.
  const [hosts, setHosts] = useState(hostsOf(initial));
  // Merges into the rule of the current render. Two calls in one handler would both start from the
  // same rule and the second would undo the first, so fields that change together go into one
  // call.
  const change = (fields: Partial<GuardrailRule>) => setRule({ ...rule, ...fields });
  const { capability, settings = {} } = rule;
  // Undefined for a capability that isn't in the table. The effect field then offers just the
  // effect that the rule has.
  const known = isOneOf(capability, CAPABILITIES) ? GUARDED_CAPABILITIES[capability] : undefined;
  const isStep = capability === "agent.step";
  // Takes spaces, line breaks and commas in any mix: "a.example, b.example" gives two entries. The
  // filter drops the empty pieces left by a separator at either end or by a blank field.
  const hostList = hosts.split(/[\s,]+/).filter(Boolean);
  // Finds the first bad entry, as the message names one host. A bad entry is reported before a
  // list that is too long. Both checks apply to steps only, since the field isn't shown for other
  // capabilities and an error there couldn't be corrected.
  const wrongHost = isStep ? hostList.find((host) => !isGuardrailHostEntry(host)) : undefined;
  const hostError =
    wrongHost !== undefined
      ? t("guardrails.hostInvalid", { host: wrongHost })
      : isStep && hostList.length > MAX_SETTING_ENTRIES
        ? t("guardrails.hostsTooMany", { count: MAX_SETTING_ENTRIES })
        : undefined;
  const canApply = rule.name.trim() !== "" && rule.resourceId.trim() !== "" && hostError === undefined;
  const settingsProps = {
    settings,
    disabled: readOnly,
    onChange: (next: typeof settings) => change({ settings: next }),
  };
  const apply = () => {
    // The stored hosts are taken out first, because the text field has the last word. If the rule
    // had hosts and the field was cleared, the result has no `hosts` key at all, not an empty
    // list. The other settings pass through unchanged.
    const { hosts: _hosts, ...others } = settings;
    onApply({ ...rule, settings: isStep && hostList.length > 0 ? { ...others, hosts: hostList } : others });
  };
  // A resource that isn't a known tool joins the choices, or the select couldn't show it. It's
  // read from `initial` and not from `rule`, so it can still be picked again after trying another.
  const tools = [
    ALL_RESOURCES,
    ...GUARDED_TOOLS,
    ...(isOneOf(initial.resourceId, [ALL_RESOURCES, ...GUARDED_TOOLS]) ? [] : [initial.resourceId]),
  ];
  const title = readOnly ? "guardrails.viewRule" : isNew ? "guardrails.addRule" : "guardrails.editRule";
  return (
    <Sheet
      isForm={!readOnly}
      title={t(title)}
      onClose={onClose}
      footer={
        readOnly ? undefined : (
          <>
            {!isNew && (
              <Button tone="danger" className="mr-auto" onClick={onDelete}>
                {t("guardrails.deleteRule")}
              </Button>
            )}
            <Button onClick={onClose}>{t("common.cancel")}</Button>
            <Button tone="primary" disabled={!canApply} onClick={apply}>
              {t("guardrails.applyRule")}
            </Button>
          </>
        )
      }
    >
      <fieldset disabled={readOnly} className="grid min-w-0 gap-1">
        <Field label={t("guardrails.name")}>
          <Input maxLength={160} value={rule.name} onValueChange={(name) => change({ name })} />
        </Field>
        <Field
          label={t("guardrails.action")}
          description={isStep ? t("guardrails.stepDescription") : undefined}
        >
          <Select
            value={capability}
            disabled={readOnly}
            choices={[...new Set([...CAPABILITIES, capability])].map((value) => ({
              value,
              label: capabilityLabel(t, value),
            }))}
            onValueChange={(next) => {
              // The rule's own unknown capability is among the choices, but there is no table
              // entry to take a resource type and effects from, so picking it does nothing.
              if (!isOneOf(next, CAPABILITIES)) return;
              const { resourceType, effects } = GUARDED_CAPABILITIES[next];
              // The effect is kept where the new capability offers it. Otherwise it becomes DENY,
              // the strictest: a rule with REQUIRE_APPROVAL that moves to a capability without
              // approvals ends up denying.
              const effect = isOneOf(rule.effect, effects) ? rule.effect : "DENY";
              // The old resource and settings were meant for the previous capability, so they
              // don't move along.
              change({ capability: next, resourceType, resourceId: ALL_RESOURCES, effect, settings: {} });
              // The text is separate state that the call above doesn't reach. Left in place, it
              // would be attached again when the capability is switched back to a step.
              setHosts("");
            }}
          />
        </Field>
        {isStep && (
          <Field
            label={t("guardrails.resource")}
            description={t(
              rule.resourceId === "run_command" ? "guardrails.resource.command" : "guardrails.resource.tool",
            )}
          >
            <Select
              value={rule.resourceId}
              disabled={readOnly}
              choices={tools.map((value) => ({ value, label: resourceLabel(t, value) }))}
              onValueChange={(resourceId) => change({ resourceId })}
            />
          </Field>
        )}
        {(capability === "model.call" || capability === "file.upload") && (
          <Field
            label={t("guardrails.resource")}
            description={t(
              capability === "model.call" ? "guardrails.resource.model" : "guardrails.resource.file",
            )}
          >
            <Input
              maxLength={512}
              value={rule.resourceId}
              onValueChange={(resourceId) => change({ resourceId })}
            />
          </Field>
        )}
        <Field label={t("guardrails.effect")}>
          <Select
            value={rule.effect}
            disabled={readOnly}
            choices={(known?.effects ?? [rule.effect]).map((value) => ({
              value,
              label: t(EFFECT_KEYS[value]),
            }))}
            onValueChange={(effect) => change({ effect })}
          />
        </Field>
        {isOnlyAdministrator && rule.effect === "REQUIRE_APPROVAL" && (
          <Alert tone="warning" className="mb-4">
            {t("guardrails.singleAdministrator")}
          </Alert>
        )}
        {isStep && (
          <Field
            label={t("guardrails.hosts")}
            description={t("guardrails.hostsDescription")}
            error={hostError}
          >
            <Input placeholder="example.com" value={hosts} onValueChange={setHosts} />
          </Field>
        )}
      </fieldset>
      {capability === "file.upload" && <GuardrailReadScopeSettings {...settingsProps} />}
      {capability === "model.call" && (
        <div className="grid gap-4">
          <GuardrailSensitiveTypeSettings {...settingsProps} />
          <GuardrailInstructionSourceSettings {...settingsProps} />
        </div>
      )}
    </Sheet>
  );
}
