/*
 * Offers the time zones the runtime supports, labelled for the current locale. The current value
 * is added to that list, so a stored zone the runtime does not report is still passed on as a
 * choice.
 */
import { Combobox } from "../components/forms/Combobox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { timeZoneChoices } from "../components/forms/timeZoneChoices.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";

/** Decides on which day a number of a metric falls. */
export function TimeZoneField({
  value,
  onValueChange,
}: {
  readonly value: string;
  readonly onValueChange: (value: string) => void;
}) {
  const t = useTranslate();
  return (
    <Field label={t("valueFlow.editor.timeZone")}>
      <Combobox
        value={value}
        onValueChange={onValueChange}
        choices={timeZoneChoices([...Intl.supportedValuesOf("timeZone"), value], useLocale())}
      />
    </Field>
  );
}
