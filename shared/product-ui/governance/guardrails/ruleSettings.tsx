/*
 * Draws the controls with which a rule's guardrail settings are edited, and the badge that shows a
 * rule's effect. No component here keeps state: the choices are read from `settings`, and a change
 * hands a complete new settings object to `onChange`, so the caller has to pass it back in before
 * anything looks different. `Options` turns one list of `GUARDRAIL_OPTIONS` into checkboxes, and
 * `Condition` puts a switch over two such lists. The exported settings components only choose
 * which lists and texts these get.
 */
import {
  GUARDRAIL_OPTIONS,
  type GuardrailOptionList,
  type GuardrailSettings,
} from "@corvane/client-sdk/governance/guardrails.ts";
import type { RuleEffect } from "@corvane/client-sdk/governance/vocabulary.ts";
import type { MessageKey } from "@corvane/localization";
import { useId } from "react";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Whatever is neither ALLOW nor REQUIRE_APPROVAL ends in the last return, so a further effect
 * would appear as a denial until it gets a branch of its own.
 */
export function GuardrailEffectBadge({ effect }: { readonly effect: RuleEffect }) {
  const t = useTranslate();
  if (effect === "ALLOW") return <Badge tone="success">{t("guardrails.effect.allow")}</Badge>;
  if (effect === "REQUIRE_APPROVAL") return <Badge tone="accent">{t("guardrails.effect.approval")}</Badge>;
  return <Badge tone="danger">{t("guardrails.effect.deny")}</Badge>;
}

interface SettingsProps {
  readonly settings: GuardrailSettings;
  readonly disabled: boolean;
  readonly onChange: (settings: GuardrailSettings) => void;
}

/**
 * Settings may lack the name or hold something other than a list there. Both count as an empty
 * list, so callers can search and spread the result without a check.
 */
const listOf = (settings: GuardrailSettings, name: string): readonly string[] => {
  const value = settings[name];
  return Array.isArray(value) ? value : [];
};

/**
 * Keyed by option value. An option without an entry gives undefined, and its checkbox then gets no
 * description.
 */
const DETAILS: Readonly<Record<string, MessageKey>> = {
  override: "guardrails.option.override.detail",
  conceal: "guardrails.option.conceal.detail",
  disclose: "guardrails.option.disclose.detail",
};

/**
 * A ticked option is appended and an unticked one filtered out, while the other settings are
 * copied. With "a" and "b" chosen, unticking "a" and ticking it again leaves "b", "a": the list
 * keeps the order of ticking, not that of `GUARDRAIL_OPTIONS`.
 */
function Options({
  list,
  legend,
  settings,
  disabled,
  onChange,
}: SettingsProps & { readonly list: GuardrailOptionList; readonly legend: MessageKey }) {
  const t = useTranslate();
  // Chosen values that `GUARDRAIL_OPTIONS` doesn't offer get no checkbox but stay in the list when
  // another one is changed.
  const chosen = listOf(settings, list);
  return (
    <fieldset disabled={disabled} className="min-w-0">
      <legend className="mb-1.5 text-sm font-medium">{t(legend)}</legend>
      <div className="grid grid-cols-2 gap-x-4 gap-y-1.5">
        {GUARDRAIL_OPTIONS[list].map((option) => (
          <Checkbox
            key={option}
            checked={chosen.includes(option)}
            disabled={disabled}
            description={DETAILS[option] && t(DETAILS[option])}
            onCheckedChange={(checked) =>
              onChange({
                ...settings,
                [list]: checked ? [...chosen, option] : chosen.filter((each) => each !== option),
              })
            }
          >
            {t(`guardrails.option.${option}`)}
          </Checkbox>
        ))}
      </div>
    </fieldset>
  );
}

interface SwitchRowProps {
  readonly label: string;
  readonly description: string;
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
}

export function GuardrailSwitchRow({ label, description, ...control }: SwitchRowProps) {
  // Ties the description to this row's switch. A fixed id would clash as soon as a page shows two
  // rows.
  const id = useId();
  return (
    <div className="flex items-center gap-4 rounded-lg border border-line px-4 py-3">
      <div className="min-w-0 grow">
        <p className="font-semibold">{label}</p>
        <p id={id} className="text-sm text-muted">
          {description}
        </p>
      </div>
      <Switch aria-label={label} aria-describedby={id} {...control} />
    </div>
  );
}

/**
 * These two lists have no switch over them, so either may be emptied without hiding the other.
 */
export function GuardrailReadScopeSettings(props: SettingsProps) {
  const t = useTranslate();
  return (
    <section className="grid gap-4">
      <div>
        <h3 className="font-semibold">{t("guardrails.read.scope")}</h3>
        <p className="text-sm text-muted">{t("guardrails.read.scopeDescription")}</p>
      </div>
      <Options {...props} list="fileScopes" legend="guardrails.fileTypes" />
      <Options {...props} list="exclusions" legend="guardrails.read.protectedExclusions" />
    </section>
  );
}

/** A condition that is on as long as it looks for something. */
function Condition({
  label,
  description,
  what,
  where,
  whatLegend,
  whereLegend,
  ...props
}: SettingsProps & {
  readonly label: MessageKey;
  readonly description: MessageKey;
  /**
   * The list that decides whether the condition is on.
   */
  readonly what: GuardrailOptionList;
  /**
   * Filled and emptied together with `what` by the switch, but its own length decides nothing.
   */
  readonly where: GuardrailOptionList;
  readonly whatLegend: MessageKey;
  readonly whereLegend: MessageKey;
}) {
  const t = useTranslate();
  const { settings, disabled, onChange } = props;
  // Derived, not stored. Unticking the last option of `what` therefore turns the switch off and
  // hides both lists, while the values of `where` stay in the settings. Turning the switch on
  // again selects every option of both, whatever was chosen before.
  const isOn = listOf(settings, what).length > 0;
  return (
    <section className="grid gap-4">
      <GuardrailSwitchRow
        label={t(label)}
        description={t(description)}
        checked={isOn}
        disabled={disabled}
        onCheckedChange={(checked) =>
          onChange({
            ...settings,
            [what]: checked ? [...GUARDRAIL_OPTIONS[what]] : [],
            [where]: checked ? [...GUARDRAIL_OPTIONS[where]] : [],
          })
        }
      />
      {isOn && (
        <div className="grid gap-4 px-4">
          <Options {...props} list={what} legend={whatLegend} />
          <Options {...props} list={where} legend={whereLegend} />
        </div>
      )}
    </section>
  );
}

export const GuardrailSensitiveTypeSettings = (props: SettingsProps) => (
  <Condition
    {...props}
    label="guardrails.sensitive.types"
    description="guardrails.sensitive.typesDescription"
    what="sensitiveTypes"
    where="checkpoints"
    whatLegend="guardrails.sensitive.detectTypes"
    whereLegend="guardrails.sensitive.checkpoints"
  />
);

export const GuardrailInstructionSourceSettings = (props: SettingsProps) => (
  <Condition
    {...props}
    label="guardrails.instruction.sources"
    description="guardrails.instruction.sourcesDescription"
    what="detections"
    where="sources"
    whatLegend="guardrails.instruction.detectBehaviors"
    whereLegend="guardrails.instruction.checkedSources"
  />
);
