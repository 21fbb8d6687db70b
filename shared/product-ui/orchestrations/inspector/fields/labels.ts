/*
 * Looks up names of settings and options for the component of the inspected node. Setting names
 * are left to `settingLabel`, while option names are message keys built from field and value and
 * checked against the locale before they are translated.
 */
import { settingLabel } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import type { OptionLabel } from "@corvane/client-sdk/orchestrations/configurationEdits.ts";
import { isMessageKey } from "@corvane/localization/translator.ts";
import { useLocale, useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";

/** Names of settings and of their choices in the user's language. */
export function useSettingLabels() {
  const t = useTranslate();
  const locale = useLocale();
  const { componentKey } = useInspector().node;
  const text = (...keys: readonly string[]) => {
    const key = keys.find((each) => isMessageKey(each, locale));
    return key !== undefined && isMessageKey(key, locale) ? t(key) : undefined;
  };
  return {
    fieldLabel: (field: string): string => settingLabel(t, locale, componentKey, field),
    optionLabel: (field: string, value: string): string =>
      text(`orchestration.option.${field}.${value}`) ?? value,
    optionLabels: (field: string, values: readonly unknown[] = []): OptionLabel[] =>
      values.flatMap((value) => {
        // A value without a message is left out here, whereas `optionLabel` falls back to the
        // value itself. The boolean true is looked up as "true".
        const label = text(`orchestration.option.${field}.${String(value)}`);
        return label === undefined ? [] : [{ value: String(value), label }];
      }),
  };
}
