/*
 * Draws an entry form and turns each edit into a new `EntryInputValue`. It keeps no state of its
 * own: the whole value comes in as a prop and goes out through `onChange`, so whoever renders it
 * must hand the new value back. Texts of fields are stored by the field's name, while the files of
 * all fields share one list in which a key names the owner. What was typed is recorded beside the
 * values, and `typedEntryText` gathers it. Missing entries are only marked here; refusing an
 * incomplete form is left to the caller.
 */
import {
  defaultOfField,
  nameOfField,
  type EntryInputDescription,
} from "@corvane/client-sdk/orchestrations/entryInput.ts";
import {
  MAX_RUN_ATTACHMENT_BYTES,
  MAX_RUN_ATTACHMENTS,
} from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import {
  isString,
  isTextList,
  ownValue,
  parseJson,
  recordsIn,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import X from "lucide-react/icons/x";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { AttachFilesButton } from "../../../components/files/AttachFilesButton.tsx";
import { ProductFileTypeIcon } from "../../../components/files/ProductFileTypeIcon.tsx";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { Field } from "../../../components/forms/Field.tsx";
import { Input, Textarea } from "../../../components/forms/Input.tsx";
import { Select } from "../../../components/forms/Select.tsx";
import { writtenField } from "../../../components/forms/whoWrote.ts";
import { Switch } from "../../../components/forms/Switch.tsx";
import { useMemberChoices } from "../../../components/identity/useMemberChoices.tsx";
import { useStableCallback } from "../../../data/useStableCallback.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";

/** What somebody has filled in so far. Values of fields are texts, whatever their type. */
export interface EntryInputValue {
  readonly input: string;
  /** What of the input was typed. */
  readonly userText?: string;
  /**
   * A switch is stored as "true" or "false", and several members as a JSON list of their ids. A
   * name that is absent reads as an empty text.
   */
  readonly fields: Readonly<Record<string, string>>;
  /** What of them was typed. */
  readonly typedFields?: Readonly<Record<string, string>>;
  /** Each with the field that it belongs to, or "files". */
  readonly files: readonly { readonly key: string; readonly file: File }[];
}

/**
 * Fields without a default are left out instead of stored empty. A "price" with default "100"
 * beside a "note" without one gives `{ price: "100" }`. No typed texts are set for the fields, so
 * their defaults do not count as typed.
 */
export const initialEntryInput = ({ defaultInput, fields }: EntryInputDescription): EntryInputValue => ({
  input: defaultInput,
  fields: Object.fromEntries(
    fields.flatMap((field) => {
      const value = defaultOfField(field);
      return value === "" ? [] : [[nameOfField(field), value]];
    }),
  ),
  files: [],
});

/**
 * Types whose text the browser's own control can edit. A type that is absent here and has no
 * branch in `EntryFieldControl` becomes a plain text input.
 */
const INPUT_TYPES = new Map<string, string>([
  ["date", "date"],
  ["datetime", "datetime-local"],
  ["integer", "number"],
  ["number", "number"],
]);

/** What somebody has typed of all that. */
export function typedEntryText({ input, userText, fields, typedFields = {} }: EntryInputValue): string {
  // Goes by the names in `typedFields`, so a field that was never edited adds nothing. The current
  // text is looked up beside the typed part, because `withoutGaps` takes both.
  const typed = Object.entries(typedFields).map(([name, typedText]) =>
    withoutGaps({ text: ownValue(fields, name) ?? "", userText: typedText }),
  );
  // The input comes first, then the fields, one after another on new lines. Empty parts are
  // dropped so that they leave no blank lines.
  return [withoutGaps({ text: input, userText: userTextOf({ text: input, userText }) }), ...typed]
    .filter(Boolean)
    .join("\n");
}

/** For all types but attachments. */
export function EntryFieldControl({
  field,
  value,
  userText,
  disabled = false,
  onChange,
}: {
  readonly field: ValueRecord;
  readonly value: string;
  readonly userText?: string | undefined;
  readonly disabled?: boolean;
  /** With what of a text was typed. */
  readonly onChange: (value: string, userText?: string) => void;
}) {
  // Needed for two of the types only, but hooks must run in the same order on every render, so it
  // stands before the early returns.
  const members = useMemberChoices();
  // The description is an untyped record, so its type is checked first. A missing one is treated
  // as "string" and ends at the plain input.
  const type = isString(field["type"]) ? field["type"] : "string";
  const written = writtenField({ text: value, userText }, (next) => onChange(next.text, next.userText));
  if (type === "textarea") return <Textarea autoGrow disabled={disabled} {...written} />;
  // An empty value looks switched off, yet differs from "false": a required switch that nobody has
  // touched counts as missing, and one turned on and off again does not.
  if (type === "boolean")
    return (
      <Switch
        disabled={disabled}
        checked={value === "true"}
        onCheckedChange={(isOn) => onChange(String(isOn))}
      />
    );
  if (type === "select") {
    const options = recordsIn(field["options"]);
    // Keys become texts because values are stored as texts. An option without a label shows its
    // key.
    const choices = options.map(({ key, label }) => ({
      value: valueText(key),
      label: valueText(label) || valueText(key),
    }));
    return (
      <Select disabled={disabled} value={value || undefined} choices={choices} onValueChange={onChange} />
    );
  }
  if (type === "member")
    return (
      <Combobox disabled={disabled} value={value || undefined} choices={members} onValueChange={onChange} />
    );
  if (type === "members") {
    // Anything that does not parse to a list of texts shows as no selection. Clearing the last
    // member stores an empty text and not "[]", which would pass for a filled-in field in the
    // check for required ones.
    const ids = parseJson(value);
    return (
      <Combobox
        multiple
        disabled={disabled}
        value={isTextList(ids) ? ids : []}
        choices={members}
        onValueChange={(next) => onChange(next.length > 0 ? JSON.stringify(next) : "")}
      />
    );
  }
  const inputType = INPUT_TYPES.get(type);
  if (inputType === undefined) return <Input disabled={disabled} {...written} />;
  // Passes on the value alone. With no typed text given, `EntryInputFields` records an empty one,
  // so dates and numbers do not count as typed.
  return (
    <Input disabled={disabled} type={inputType} value={value} onValueChange={(next) => onChange(next)} />
  );
}

interface EntryInputFieldsProps {
  readonly entry: EntryInputDescription;
  readonly value: EntryInputValue;
  readonly onChange: (value: EntryInputValue) => void;
  /** Names what is missing. */
  readonly isChecked: boolean;
}

/**
 * Shows one field's share of the common list. Adding and removing must start from the whole list,
 * or the files of the other fields would be lost.
 */
function Files({
  fieldKey,
  value,
  onChange,
}: Pick<EntryInputFieldsProps, "value" | "onChange"> & { readonly fieldKey: string }) {
  const t = useTranslate();
  // What is typed while they are read stays.
  const add = useStableCallback((picked: readonly File[]) => {
    const files = [...value.files, ...picked.map((file) => ({ key: fieldKey, file }))];
    // The number is limited across all fields together, the size for each file. One empty or
    // oversized file refuses the whole pick and leaves the list as it was.
    const isAcceptable =
      files.length <= MAX_RUN_ATTACHMENTS &&
      picked.every(({ size }) => size > 0 && size <= MAX_RUN_ATTACHMENT_BYTES);
    if (isAcceptable) onChange({ ...value, files });
    else productToast.error(t("orchestration.manualRun.attachmentInvalid"));
  });
  // Removal compares the entries themselves and not the file names, so a file of the same name
  // under another field stays.
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {value.files.map(
        (each) =>
          each.key === fieldKey && (
            <span
              key={`${each.file.name}:${each.file.lastModified}`}
              className="flex h-7 max-w-56 items-center gap-1.5 rounded-md bg-fill pl-2 text-sm"
            >
              <ProductFileTypeIcon filename={each.file.name} />
              <span className="truncate">{each.file.name}</span>
              <IconButton
                icon={X}
                size="compact"
                label={t("common.remove")}
                onClick={() => onChange({ ...value, files: value.files.filter((other) => other !== each) })}
              />
            </span>
          ),
      )}
      <AttachFilesButton size="compact" label={t("orchestration.run.addFiles")} onFiles={add} />
    </div>
  );
}

/** The entry form of a flow, for whoever starts it. */
export function EntryInputFields({ entry, value, onChange, isChecked }: EntryInputFieldsProps) {
  const t = useTranslate();
  const { input, fields, typedFields, files } = value;
  // Gives props to spread: an error once the form has been checked, otherwise nothing at all.
  const missing = (isMissing: boolean) =>
    isChecked && isMissing ? { error: t("orchestration.run.required") } : {};
  return (
    <>
      {entry.showInput && (
        <Field label={t("orchestration.run.input")} {...missing(entry.inputRequired && !input.trim())}>
          <Textarea
            autoGrow
            autoFocus
            {...writtenField({ ...value, text: input }, ({ text, userText }) =>
              onChange({ ...value, input: text, userText }),
            )}
          />
        </Field>
      )}
      {entry.fields.map((field) => {
        // This name ties together the value, the typed text and the files of a field, and serves
        // as its label when the description has none.
        const name = nameOfField(field);
        const isFile = field["type"] === "attachment";
        // A text of spaces only counts as empty. An attachment is judged by the files under its
        // name, since it has no entry in `fields`.
        const isEmpty = isFile ? !files.some(({ key }) => key === name) : !ownValue(fields, name)?.trim();
        // Only a literal `true` makes a field required. An edit replaces the value and the typed
        // text together, so that the two do not drift apart.
        return (
          <Field
            key={name}
            label={valueText(field["label"] ?? "") || name}
            {...missing(field["required"] === true && isEmpty)}
          >
            {isFile ? (
              <Files fieldKey={name} value={value} onChange={onChange} />
            ) : (
              <EntryFieldControl
                field={field}
                value={ownValue(fields, name) ?? ""}
                userText={ownValue(typedFields ?? {}, name)}
                onChange={(next, typed = "") =>
                  onChange({
                    ...value,
                    fields: { ...fields, [name]: next },
                    typedFields: { ...typedFields, [name]: typed },
                  })
                }
              />
            )}
          </Field>
        );
      })}
      {entry.acceptFiles && (
        <Field
          label={t("orchestration.run.files")}
          {...missing(entry.filesRequired === true && !files.some(({ key }) => key === "files"))}
        >
          <Files fieldKey="files" value={value} onChange={onChange} />
        </Field>
      )}
    </>
  );
}
