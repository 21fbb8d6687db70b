/*
 * Shows one settings row per kind of sensitive data, plus the default method and the switch for
 * text in images, and saves each control's change on its own. A change goes to onChange with the
 * version of the settings on screen, and while it is pending it is laid over those settings, so
 * the controls show it at once. The effective value of each type is then worked out against what
 * the workspace requires. Those values also feed the samples, where a single request redacts one
 * line of text per type and the answer is split back by position.
 */
import { askGovernance } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import type { DesensitizationPreference } from "@corvane/client-sdk/desensitization/governance.ts";
import {
  desensitizationStrategies,
  desensitizationTypes,
  type DesensitizationStrategy,
  type DesensitizationType,
  type DesensitizationTypeSetting,
} from "@corvane/client-sdk/desensitization/policy.ts";
import MoveRight from "lucide-react/icons/move-right";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import { desensitizationSampleInput } from "./samples.ts";

export interface MethodSettings {
  readonly strategy: DesensitizationStrategy;
  readonly types: DesensitizationPreference["types"];
  readonly ocrEnabled?: boolean | undefined;
  readonly version: number;
}

/** Only what changes. */
export interface MethodChange {
  readonly strategy?: DesensitizationStrategy;
  readonly types?: { readonly [Type in DesensitizationType]?: DesensitizationTypeSetting };
  readonly ocrEnabled?: boolean;
}

/** Each type's sample as the engine redacts it with these settings; one request for all of them. */
function useSamples(
  api: DesensitizationApi,
  strategy: DesensitizationStrategy,
  types: Readonly<Record<string, DesensitizationTypeSetting>>,
) {
  const t = useTranslate();
  // A type without a sample still takes its place as an empty string, because inputs, lines of the
  // trial text and types are matched by index alone.
  const inputs = desensitizationTypes.map((type) => desensitizationSampleInput(type, t) ?? "");
  // The settings and the translated inputs are part of the key, so a new method or another
  // language asks for new samples, while a combination seen before can be answered without
  // starting the engine.
  const { data } = useQuery({
    // Not below "desensitization": each run starts the engine, and other changes matter little here.
    key: ["redactionSamples", strategy, types, inputs],
    keepPrevious: true,
    staleMs: Infinity,
    load: async () => {
      const text = inputs.join("\n");
      const trial = await askGovernance(api.governance, "test", { text, settings: { strategy, types } });
      const lines = trial.text.split("\n");
      // With three types the text has three lines and the answer must have three too. A
      // replacement that adds or swallows a line break would shift every later sample to the wrong
      // type, so any other count shows no results at all.
      return lines.length === inputs.length ? lines : undefined;
    },
  });
  return (type: DesensitizationType) => {
    const index = desensitizationTypes.indexOf(type);
    return { before: inputs[index], after: data?.[index] };
  };
}

function Sample({
  before,
  after,
}: {
  readonly before: string | undefined;
  readonly after: string | undefined;
}) {
  // The arrow appears only when there is a result that differs from the input. While nothing has
  // loaded, or for a type that is left alone, the plain sample stands by itself.
  return (
    <span className="flex flex-wrap items-center gap-x-2">
      <span>{before}</span>
      {after !== undefined && after !== before && (
        <>
          <MoveRight aria-hidden="true" className="size-3.5" />
          <span className="text-ink">{after}</span>
        </>
      )}
    </span>
  );
}

/** The same rows for the workspace and for a member, who can't exclude what the workspace redacts. */
export function MethodsSection({
  api,
  description,
  settings,
  required,
  onChange,
}: {
  readonly api: DesensitizationApi;
  readonly description: string;
  readonly settings: MethodSettings;
  /** The workspace's, on a member's page. */
  readonly required?: Pick<MethodSettings, "types" | "ocrEnabled">;
  readonly onChange: (change: MethodChange, version: number) => Promise<unknown>;
}) {
  const t = useTranslate();
  // The version is read from the settings as rendered, so a change made elsewhere in the meantime
  // can be detected by whoever receives it.
  const save = useMutation((change: MethodChange) => onChange(change, settings.version), {
    errors: redactionErrors,
    invalidates: [
      ["desensitization", "status"],
      ["desensitization", "configuration"],
    ],
  });
  // The pending change wins over the stored settings until it is done. The spread is shallow: a
  // pending types object holds just the one type being changed and hides the others here. An
  // absent ocrEnabled counts as on.
  const { strategy, types, ocrEnabled = true } = { ...settings, ...save.pendingInputs[0] };
  const strategies = desensitizationStrategies.map((value) => ({
    value,
    label: t(`desensitization.strategy.${value}`),
  }));
  const isOcrRequired = required?.ocrEnabled === true;
  // Without required, as on the workspace's own page, nothing is required. With it, a type the
  // workspace has no entry for counts as required too, since only an explicit "off" releases it.
  const isRequired = (type: DesensitizationType) => required !== undefined && required.types[type] !== "off";
  const chosen = Object.fromEntries(
    desensitizationTypes.map((type): [string, DesensitizationTypeSetting] => {
      // Merges the stored types back under the pending one, or every other row would fall back to
      // its default while a save is running.
      const own = { ...settings.types, ...types }[type];
      const isExcluded = own === undefined || (own === "off" && isRequired(type));
      // A member's "off" for a type the workspace has on "inherit" is shown as "inherit", because
      // "off" isn't among that row's choices. With no own value the workspace's applies, and
      // "inherit" if there is none either.
      return [type, isExcluded ? (required?.types[type] ?? "inherit") : own];
    }),
  );
  const sampleOf = useSamples(api, strategy, chosen);
  return (
    <SettingsSection title={t("desensitization.methods.title")} description={description}>
      <SettingsRow
        label={t("desensitization.methods.default")}
        description={t("desensitization.methods.defaultHint")}
      >
        <Select
          choices={strategies}
          value={strategy}
          disabled={save.isPending}
          onValueChange={(value) => save.mutate({ strategy: value })}
        />
      </SettingsRow>
      {desensitizationTypes.map((type) => {
        // "off" is offered just where the workspace doesn't require the type. This has to agree
        // with how chosen is computed, otherwise the select would hold a value it has no choice
        // for.
        const choices = [
          { value: "inherit" as const, label: t("desensitization.strategy.inherit") },
          ...strategies,
          ...(isRequired(type) ? [] : [{ value: "off" as const, label: t("desensitization.strategy.off") }]),
        ];
        return (
          <SettingsRow
            key={type}
            label={t(`desensitization.type.${type}`)}
            description={<Sample {...sampleOf(type)} />}
          >
            <Select<DesensitizationTypeSetting>
              choices={choices}
              value={chosen[type]}
              disabled={save.isPending}
              onValueChange={(value) => save.mutate({ types: { [type]: value } })}
            />
          </SettingsRow>
        );
      })}
      <SettingsRow
        label={t("desensitization.methods.ocr")}
        description={t(`desensitization.methods.${isOcrRequired ? "ocrRequired" : "ocrHint"}`)}
      >
        <Switch
          checked={ocrEnabled}
          disabled={save.isPending || isOcrRequired}
          onCheckedChange={(checked) => save.mutate({ ocrEnabled: checked })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}
