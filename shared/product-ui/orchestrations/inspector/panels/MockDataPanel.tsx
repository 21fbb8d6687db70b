/*
 * Edits the sample data of a mock step as an object, a list or a text, and the field by which a
 * lookup matches its records. The data lives in the inspector's values; mockMode, editorMode and
 * the shape and size of the data together decide which editor shows it. Structured data is drawn
 * by rows that nest themselves, and a change deep inside is handed upward level by level until the
 * whole value is stored again. Rows also keep a draft, since a row that is still without a name
 * has no place in an object.
 */
import {
  emptyValueOf,
  listMockRecordFields,
  validateMockLookupField,
} from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { cn } from "../../../components/cn.ts";
import { FieldContext, FieldMessage } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { JsonText } from "../fields/JsonText.tsx";
import { useSettingLabels } from "../fields/labels.ts";
import { AddRowButton, MockRowActions, removeAt, replaceAt } from "../fields/rows.tsx";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { TypedText } from "../fields/TypedText.tsx";
import { useDraft } from "../fields/useDraft.ts";

/**
 * The order here is the order of the choices, and each name is also the end of a translation key
 * and an argument to emptyValueOf.
 */
const MOCK_TYPES = ["string", "number", "boolean", "null", "object", "array"] as const;
type MockType = (typeof MOCK_TYPES)[number];

/**
 * Null and lists must be tested before typeof, which calls both of them "object". Undefined counts
 * as null, and whatever is left over counts as a string.
 */
const typeOf = (value: unknown): MockType => {
  if (value === null || value === undefined) return "null";
  if (Array.isArray(value)) return "array";
  const type = typeof value;
  return type === "number" || type === "boolean" || type === "object" ? type : "string";
};

/**
 * Shows the type read from the value itself, as no type is stored beside it. Choosing another type
 * does not convert: the value is replaced by the empty one of the new type, so 12 turned into a
 * string does not become "12".
 */
export function MockValueTypeSelect({
  disabled,
  value,
  onValueChange,
}: {
  readonly disabled: boolean;
  readonly value: unknown;
  readonly onValueChange: (value: unknown) => void;
}) {
  const t = useTranslate();
  return (
    <Select
      aria-label={t("orchestration.configuration.mock.valueType")}
      disabled={disabled}
      value={typeOf(value)}
      choices={MOCK_TYPES.map((type) => ({
        value: type,
        label: t(`orchestration.configuration.mock.type.${type}`),
      }))}
      onValueChange={(type) => onValueChange(emptyValueOf(type))}
    />
  );
}

/**
 * One row of the draft. Unlike the keys of an object, names may be empty or occur twice here while
 * they are being typed.
 */
interface Entry {
  readonly name: string;
  readonly value: unknown;
}

/** Names and values of an object, or the members of a list. */
function MockRows({
  value,
  onValueChange,
}: {
  readonly value: ValueRecord | readonly unknown[];
  readonly onValueChange: (value: unknown) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  // A list goes through the same rows as an object. Object.entries names its members "0", "1" and
  // so on; those names are neither shown nor written back.
  const isList = Array.isArray(value);
  // The draft is read from the value by the second argument, and changes leave through the third.
  const [entries, setEntries] = useDraft<unknown, readonly Entry[]>(
    value,
    (given) => Object.entries(given as ValueRecord).map(([name, inner]) => ({ name, value: inner })),
    onValueChange,
  );
  const names = entries.map(({ name }) => name);
  // Only the first reserved name is reported, below the rows. The members of a list are exempt
  // because their names are never used as keys.
  const reserved = isList ? undefined : names.find(isUnsafeKey);
  // Takes the rows as they should now appear and derives the value to store from them. The two
  // differ as long as a name is empty or reserved.
  const change = (next: readonly Entry[]) => {
    // Such rows are left out of the stored object but stay in the draft, so that their names can
    // still be completed.
    const named = next.filter(({ name }) => name !== "" && !isUnsafeKey(name));
    // Of two rows with the same name the later one wins: a = 1 and a = 2 are stored as { a: 2 }.
    // In a list each row counts, and its place alone decides its index.
    setEntries(
      next,
      isList
        ? next.map((entry) => entry.value)
        : Object.fromEntries(named.map((each) => [each.name, each.value])),
    );
  };
  return (
    <div className="grid gap-1.5">
      {entries.map((entry, index) => {
        // Also serves as the callback of nested rows. When b changes in { a: { b: 1 } }, the inner
        // rows hand over a new { b: 2 }, and this puts it under a in the outer one.
        const setValue = (inner: unknown) => change(replaceAt(entries, index, { ...entry, value: inner }));
        const { value: inner } = entry;
        // Decides the control below: nested rows for an object or a list, nothing for null, and
        // otherwise a text of this type. When that text yields no value, the empty value of the
        // type is stored, which keeps the row's type from turning into null.
        const type = typeOf(inner);
        return (
          <div
            key={index}
            className={cn(
              "grid items-center gap-1",
              isList ? "grid-cols-[1fr_8rem_auto]" : "grid-cols-[1fr_6.5rem_auto]",
            )}
          >
            {isList ? (
              <span className="pl-1 text-sm text-muted">{index + 1}</span>
            ) : (
              <Input
                aria-label={t("common.name")}
                placeholder={t("common.name")}
                disabled={disabled}
                value={entry.name}
                onValueChange={(name) => change(replaceAt(entries, index, { ...entry, name }))}
              />
            )}
            <MockValueTypeSelect disabled={disabled} value={inner} onValueChange={setValue} />
            <MockRowActions
              disabled={disabled}
              removeLabel={t("common.remove")}
              onCopy={() =>
                change(entries.toSpliced(index + 1, 0, { ...entry, name: isList ? "" : `${entry.name}_2` }))
              }
              onRemove={() => change(removeAt(entries, index))}
            />
            <div className="col-span-3 pl-3">
              {Array.isArray(inner) || isRecord(inner) ? (
                <MockRows value={inner} onValueChange={setValue} />
              ) : (
                type !== "null" && (
                  <TypedText
                    aria-label={t("orchestration.value.placeholder")}
                    placeholder={t("orchestration.value.placeholder")}
                    disabled={disabled}
                    type={type}
                    value={inner}
                    onValueChange={(next) => setValue(next ?? emptyValueOf(type))}
                  />
                )
              )}
            </div>
          </div>
        );
      })}
      {reserved !== undefined && (
        <FieldMessage invalid>{t("orchestration.value.reserved", { name: reserved })}</FieldMessage>
      )}
      <div>
        <AddRowButton onClick={() => change([...entries, { name: "", value: "" }])} />
      </div>
    </div>
  );
}

/** Above this, a list of fields helps nobody, and JSON is faster. */
const MAX_STRUCTURED_LENGTH = 8000;

/**
 * Picks one of three editors: a plain text, rows, or JSON. JSON is what remains for data that is
 * neither an object nor a list, outside the text mode.
 */
function MockValue() {
  const { values, set } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const { data, editorMode } = values;
  // Checks the data as well as the mode, because an object or a list cannot stand in a text box;
  // such data goes on to the editors below even if the mode says text.
  if (values["mockMode"] === "text" && !isRecord(data) && !Array.isArray(data))
    return (
      <TypedText
        multiline
        aria-label={fieldLabel("data")}
        type="string"
        value={data}
        onValueChange={(next) => set("data", next ?? "")}
      />
    );
  // The order matters: JSON.stringify gives undefined for undefined, which has no length, so the
  // shape is tested first. The limit counts characters of compact JSON, where {"a":1} has 7. Data
  // over the limit opens as JSON whatever editorMode says.
  const isRows =
    editorMode !== "json" &&
    (isRecord(data) || Array.isArray(data)) &&
    JSON.stringify(data).length <= MAX_STRUCTURED_LENGTH;
  return isRows ? (
    <MockRows value={data} onValueChange={(next) => set("data", next)} />
  ) : (
    <JsonText aria-label={fieldLabel("data")} value={data} onValueChange={(next) => set("data", next)} />
  );
}

/**
 * Offers the fields found in the current mock data, each with a sample value as its description,
 * so the choices change as the data is edited.
 */
function LookupField() {
  const t = useTranslate();
  const { values, set, disabled } = useInspector();
  const { fieldLabel } = useSettingLabels();
  const options = listMockRecordFields(values["data"]);
  // Only the first issue is shown. It is computed anew from all the values at each render, so a
  // field chosen earlier is checked against the present data.
  const [issue] = validateMockLookupField(values, t("orchestration.configuration.mock.fieldUnavailable"));
  const field = isString(values["lookupMatchField"]) ? values["lookupMatchField"] : "";
  return (
    <SettingRow field="lookupMatchField" error={issue?.message}>
      <Select
        aria-label={fieldLabel("lookupMatchField")}
        disabled={disabled}
        value={field}
        choices={options.map(({ value, label, sample }) => ({ value, label, description: sample }))}
        onValueChange={(next) => set("lookupMatchField", next)}
      />
    </SettingRow>
  );
}

/** What a change of the kind of data starts with. */
const startOf = { object: {}, array: [], text: "" };

/**
 * Changing the kind of data discards what was there and starts from the empty value of the new
 * kind. Mode and data go into one patch, so that the new mode is not stored together with data of
 * the old shape.
 */
export function MockDataPanel() {
  const t = useTranslate();
  const { values, patch, set, disabled } = useInspector();
  const { fieldLabel, optionLabel } = useSettingLabels();
  // A lookup locks the choice of the kind of data and brings in the field to match by.
  const isLookup = values["executionMode"] === "lookup";
  // A mode that is neither array nor text, even a missing one, is shown as object.
  const mode = values["mockMode"];
  // Anything but "json" counts as structured, so an unset editorMode starts with rows, and the
  // button then offers JSON.
  const isJson = values["editorMode"] === "json";
  return (
    <>
      <SettingRow field="mockMode">
        <SegmentedControl
          aria-label={fieldLabel("mockMode")}
          disabled={disabled || isLookup}
          value={mode === "array" || mode === "text" ? mode : "object"}
          choices={(["object", "array", "text"] as const).map((value) => ({
            value,
            label: optionLabel("mockMode", value),
          }))}
          onValueChange={(mockMode) => patch({ mockMode, data: startOf[mockMode] })}
        />
      </SettingRow>
      <SettingRow
        field="data"
        aside={
          mode !== "text" && (
            <TextButton
              className="text-sm"
              disabled={disabled}
              onClick={() => set("editorMode", isJson ? "structured" : "json")}
            >
              {isJson ? t("orchestration.option.mockMode.object") : "JSON"}
            </TextButton>
          )
        }
      >
        <FieldContext value={undefined}>
          <MockValue />
        </FieldContext>
      </SettingRow>
      <Setting field="executionMode" />
      {isLookup && <LookupField />}
      <Setting field="lookupValue" />
    </>
  );
}
