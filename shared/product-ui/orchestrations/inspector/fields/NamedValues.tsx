/*
 * Shows a list of records as rows of a name and a value, and writes each edit straight into the
 * inspector's configuration under the given field. There is no draft: a handler copies the rows,
 * changes, adds or removes one and sets the whole list, and the next render reads it back from
 * values. Names are plain text, while values go through the editor for references.
 */
import type { VariableOption } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { recordsIn } from "@corvane/client-sdk/validation/values.ts";
import { FieldContext } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { VariableText } from "../text/VariableText.tsx";
import { AddRowButton, RemoveRowButton, SchemaGridHeader, removeAt, replaceAt } from "./rows.tsx";
import { SettingRow } from "./SettingRow.tsx";

/**
 * The header's columns. The rows below repeat the same three widths in their grid class, so a
 * change here has to be made there too, or the headings no longer stand above their inputs.
 */
const TEMPLATE = "2fr_3fr_1.75rem";

/** A list of names with their values, such as the fields of an output. */
export function NamedValues({
  field,
  filter,
}: {
  readonly field: string;
  /**
   * Narrows the variables offered for the values; the names have no such offer.
   */
  readonly filter?: (options: readonly VariableOption[]) => readonly VariableOption[];
}) {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const given = values[field];
  // Edits build on these rows. Spreading a row keeps its other properties, and an added row is
  // stored at once, with both texts still empty.
  const rows = recordsIn(given);
  return (
    <SettingRow field={field}>
      <FieldContext value={undefined}>
        {rows.length > 0 && (
          <SchemaGridHeader
            template={TEMPLATE}
            labels={[t("common.name"), t("orchestration.value.placeholder")]}
          />
        )}
        <div className="grid gap-1.5">
          {rows.map((row, index) => (
            <div key={index} className="grid grid-cols-[2fr_3fr_1.75rem] items-start gap-1.5">
              <Input
                aria-label={t("common.name")}
                disabled={disabled}
                value={valueText(row["name"])}
                onValueChange={(name) => set(field, replaceAt(rows, index, { ...row, name }))}
              />
              <VariableText
                aria-label={t("orchestration.value.placeholder")}
                placeholder={t("orchestration.value.placeholder")}
                disabled={disabled}
                filter={filter}
                value={valueText(row["value"])}
                onValueChange={(value) => set(field, replaceAt(rows, index, { ...row, value }))}
              />
              <RemoveRowButton onClick={() => set(field, removeAt(rows, index))} />
            </div>
          ))}
          <div>
            <AddRowButton onClick={() => set(field, [...rows, { name: "", value: "" }])} />
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}
