/*
 * Lets the user choose which chat model serves each purpose, or leave the choice automatic. The
 * choices come from all records, but the current values are read from the carrier's settings and
 * saved with its full configuration. A choice is saved as soon as it is made.
 */
import {
  MODEL_PURPOSES,
  purposeSettingKeys,
  type ModelPurpose,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { providerFields, toFormData, type ProviderTarget } from "../forms.ts";
import { modelChoices, modelChoiceValue, parseModelChoice } from "../modelChoices.tsx";
import { enabledModels, listSetting } from "../records.ts";
import { useModelAction, useModelScreen } from "../screenContext.ts";

/** Purposes belong to the workspace, but are read and saved with the settings of any chat provider. */
export function ModelPurposes({ carrier }: { readonly carrier: ProviderTarget }) {
  const t = useTranslate();
  const { records, actions } = useModelScreen();
  const save = useModelAction("models.toast.saveUnavailable");
  const models = enabledModels(records, "CHAT");
  // Written in the same form as a choice's value, so the filter below can compare the two
  // directly. The provider is part of it because two providers may have models of the same name.
  const seeing = new Set(
    records.flatMap((record) =>
      listSetting(record, "visionModels").map((name) => modelChoiceValue(record.provider, name)),
    ),
  );
  // The automatic choice is a value with both parts empty, a single space. It stands outside the
  // filter, so it remains available for vision even when no model can see.
  const choicesFor = (purpose: ModelPurpose) => [
    { value: modelChoiceValue("", ""), label: t("models.purpose.automatic") },
    ...modelChoices(models).filter(({ value }) => purpose !== "WORKSPACE_VISION" || seeing.has(value)),
  ];
  return (
    <SettingsSection title={t("models.purpose.title")} description={t("models.purpose.description")}>
      {MODEL_PURPOSES.map((purpose) => {
        // A purpose is stored under two settings, one for the provider and one for the model.
        const [providerKey, modelKey] = purposeSettingKeys(purpose);
        // Without a record or a stored choice both parts are empty, which selects the automatic
        // choice.
        const settings = carrier.record?.settings ?? {};
        return (
          <SettingsRow
            key={purpose}
            label={t(`models.purpose.${purpose}`)}
            description={t(`models.purposeHint.${purpose}`)}
          >
            <Combobox
              className="w-60"
              choices={choicesFor(purpose)}
              value={modelChoiceValue(settings[providerKey] ?? "", settings[modelKey] ?? "")}
              onValueChange={(value) => {
                const { provider, model } = parseModelChoice(value);
                // The two purpose keys follow the spread so that they win over fields of the same
                // name. Automatic sends them as empty strings, which toFormData keeps, so an
                // earlier choice is overwritten.
                save.run(
                  actions.action,
                  toFormData({ ...providerFields(carrier), [providerKey]: provider, [modelKey]: model }),
                );
              }}
            />
          </SettingsRow>
        );
      })}
    </SettingsSection>
  );
}
