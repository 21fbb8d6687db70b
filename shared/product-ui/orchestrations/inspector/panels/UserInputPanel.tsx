/*
 * Builds the form that a user fills in when a flow starts: a list of fields with name, type,
 * choices, default and flags. The list is one setting, and an edit in any row makes a new field,
 * puts it in its place and stores the whole list. Choices and defaults have no state of their own
 * and report to the row that holds them. The type decides which of these parts a row shows and
 * which keys its field may keep.
 */
import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { validateInputFieldDefinitions } from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { recordsIn, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { Checkbox } from "../../../components/forms/Checkbox.tsx";
import { Field, FieldContext } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { EntryFieldControl } from "../../runs/entry/EntryInputFields.tsx";
import { useInspector } from "../context.ts";
import { useSettingLabels } from "../fields/labels.ts";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "../fields/rows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";

/**
 * The types come from the component's schema, in its order, so a type added there appears here
 * too. Without a schema the list is empty.
 */
const TYPES = Object.keys(findComponentSchema("native.user-input")?.inputValues?.types ?? {});

/** The fields without what another type needs. */
function withType(
  { options: _options, memberOutput: _output, defaultValue: _default, ...field }: ValueRecord,
  type: string,
): ValueRecord {
  // Both types start with the detailed form of a member, which the checkbox in the row can turn
  // into the bare id.
  const isMember = type === "member" || type === "members";
  // A condition that is false spreads nothing. So { name: "a", type: "select", options: [...],
  // defaultValue: "x" } changed to number becomes { name: "a", type: "number" }, while name and
  // required survive. The default goes as well, since it may not fit the new type.
  return {
    ...field,
    type,
    ...(type === "select" && { options: [{ key: "", label: "" }] }),
    ...(isMember && { memberOutput: "object-v1" }),
  };
}

/**
 * Edits the choices of a select field by their keys. An option that has a label gets the typed key
 * as its label too: { key: "a", label: "a" } becomes "ab" in both, while { key: "a" } gains no
 * label.
 */
function Choices({
  options,
  onChange,
}: {
  readonly options: readonly ValueRecord[];
  readonly onChange: (options: readonly ValueRecord[]) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  return (
    <div className="grid gap-1 pl-3">
      {options.map((option, index) => (
        <div key={index} className="grid grid-cols-[1fr_auto] gap-1">
          <Input
            aria-label={t("orchestration.inspector.optionKey")}
            placeholder={t("orchestration.inspector.optionKey")}
            disabled={disabled}
            value={valueText(option["key"])}
            onValueChange={(key) =>
              onChange(
                replaceAt(options, index, { ...option, key, ...("label" in option && { label: key }) }),
              )
            }
          />
          <RemoveRowButton onClick={() => onChange(removeAt(options, index))} />
        </div>
      ))}
      <div>
        <AddRowButton onClick={() => onChange([...options, { key: "", label: "" }])}>
          {t("orchestration.inspector.optionKey")}
        </AddRowButton>
      </div>
    </div>
  );
}

/** What stands in the form at first, and what a start by itself takes. */
function DefaultValue({
  field,
  onChange,
}: {
  /**
   * The field as it is stored. The control below gets a copy with an empty choice put before the
   * others, and this original is what goes back through onChange, so that the extra choice never
   * lands in the stored options.
   */
  readonly field: ValueRecord;
  /**
   * An empty value means that there is no default; the caller then removes the key instead of
   * storing an empty text.
   */
  readonly onChange: (field: ValueRecord, value: string) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  return (
    <Field label={t("orchestration.inspector.defaultValue")} className="px-1 text-sm">
      <EntryFieldControl
        field={{ ...field, options: [{ key: "", label: t("common.none") }, ...recordsIn(field["options"])] }}
        disabled={disabled}
        value={valueText(field["defaultValue"] ?? "")}
        onChange={(value) => onChange(field, value)}
      />
    </Field>
  );
}

/**
 * Draws a row for each field and checks the list as a whole, since a name used twice can only be
 * seen by looking at all of them.
 */
function FormFields() {
  const t = useTranslate();
  const { values, set, patch, disabled } = useInspector();
  const { optionLabel } = useSettingLabels();
  const given = values["fields"];
  const fields = recordsIn(given);
  // Checks the setting as it was given, before it is reduced to records. The result carries a
  // reason only if something is wrong.
  const checked = validateInputFieldDefinitions(given);
  // Two of the reasons share one text, but each needs its entry, because the reason is used as the
  // key.
  const reasons = {
    duplicateName: t("orchestration.apiConfig.duplicateName"),
    invalidSelectOptions: t("orchestration.problem.INCOMPLETE"),
    invalidConfiguration: t("orchestration.problem.INCOMPLETE"),
  };
  // A new row starts with an empty name, so the error waits until no name is empty; otherwise
  // adding a field would show an error at once. An empty list passes this test.
  const hasNames = fields.every(({ name }) => name !== "");
  return (
    <SettingRow field="fields" error={"reason" in checked && hasNames ? reasons[checked.reason] : undefined}>
      <FieldContext value={undefined}>
        <div className="grid gap-2">
          {fields.map((field, index) => {
            // Replaces the field at this index. Callers hand over the complete field, as nothing
            // is merged here.
            const change = (next: ValueRecord) => set("fields", replaceAt(fields, index, next));
            // A field without a type is treated as a string in this row. This is for display and
            // is not written back by itself.
            const type = valueText(field["type"]) || "string";
            // Read for each field, but shown only for a select.
            const options = recordsIn(field["options"]);
            return (
              <div key={index} className="grid gap-1 rounded-md bg-canvas p-1.5">
                <div className="grid grid-cols-[1fr_8rem_auto] gap-1">
                  <Input
                    aria-label={t("common.name")}
                    placeholder={t("common.name")}
                    disabled={disabled}
                    value={valueText(field["name"])}
                    onValueChange={(name) => change({ ...field, name })}
                  />
                  <Select
                    aria-label={t("orchestration.apiConfig.parameterType")}
                    disabled={disabled}
                    value={type}
                    choices={TYPES.map((value) => ({ value, label: optionLabel("fieldType", value) }))}
                    onValueChange={(next) => change(withType(field, next))}
                  />
                  <RemoveRowButton onClick={() => set("fields", removeAt(fields, index))} />
                </div>
                {type === "select" && (
                  <Choices options={options} onChange={(next) => change({ ...field, options: next })} />
                )}
                {type !== "attachment" && (
                  <DefaultValue
                    field={field}
                    onChange={({ defaultValue: _former, ...rest }, value) =>
                      change(value === "" ? rest : { ...rest, defaultValue: value })
                    }
                  />
                )}
                <div className="flex flex-wrap gap-x-4 px-1 text-sm">
                  <Checkbox
                    disabled={disabled}
                    checked={field["required"] === true}
                    onCheckedChange={(required) => change({ ...field, required })}
                  >
                    {t("orchestration.schemaTree.required")}
                  </Checkbox>
                  {(type === "member" || type === "members") && (
                    <Checkbox
                      disabled={disabled}
                      checked={field["memberOutput"] === "object-v1"}
                      onCheckedChange={(isDetailed) =>
                        change({ ...field, memberOutput: isDetailed ? "object-v1" : "id" })
                      }
                    >
                      {t("orchestration.inspector.memberDetails")}
                    </Checkbox>
                  )}
                </div>
              </div>
            );
          })}
          <div>
            <AddRowButton
              onClick={() =>
                patch({
                  fields: [...fields, { name: "", type: "string", required: false }],
                  // Whoever has fields of their own need not fill in the text without a name, too.
                  ...(fields.length === 0 && { inputRequired: false }),
                })
              }
            />
          </div>
        </div>
      </FieldContext>
    </SettingRow>
  );
}

/**
 * The first field added also sets inputRequired to false, a setting that the panel does not show
 * itself but that is listed among the folded ones of this component.
 */
export const UserInputPanel = () => (
  <>
    <FormFields />
    <Setting field="acceptFiles" />
    <Setting isPlain multiline field="input_value" />
  </>
);
