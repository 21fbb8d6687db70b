/*
 * Edits a record as a list of rows and passes a new record on with each change. The rows are a
 * draft of their own, because half-typed, repeated or reserved names have no place in the record
 * but must stay on screen. An edit goes through change, which gives the draft both the new rows
 * and the record made of them. A problem with the names is shown below the rows and doesn't stop
 * the edit.
 */
import type { VariableOption } from "@corvane/client-sdk/orchestrations/variables/options.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { FieldContext, FieldMessage } from "../../../components/forms/Field.tsx";
import { Input } from "../../../components/forms/Input.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "./rows.tsx";
import { TypedText } from "./TypedText.tsx";
import { useDraft } from "./useDraft.ts";

/**
 * A list of these can hold what a record can't, such as two equal names.
 */
interface Entry {
  readonly name: string;
  readonly value: unknown;
}

/**
 * Names are trimmed, and rows with a blank or reserved one are left out. If a name is repeated,
 * the last row wins: a with 1 and a with 2 become a record in which a is 2. A null or undefined
 * value turns into an empty text, while 0 and false stay.
 */
const usable = (entries: readonly Entry[]) =>
  Object.fromEntries(
    entries
      .filter(({ name }) => name.trim() !== "" && !isUnsafeKey(name.trim()))
      .map(({ name, value }) => [name.trim(), value ?? ""]),
  );

/** A record as names and values. */
export function RecordRows({
  value,
  onValueChange,
  filter,
}: {
  readonly value: ValueRecord;
  readonly onValueChange: (value: ValueRecord) => void;
  readonly filter?: ((options: readonly VariableOption[]) => readonly VariableOption[]) | undefined;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  const [entries, setEntries] = useDraft<ValueRecord, readonly Entry[]>(
    value,
    (record) => Object.entries(record).map(([name, inner]) => ({ name, value: inner })),
    onValueChange,
  );
  const change = (next: readonly Entry[]) => setEntries(next, usable(next));
  // Trimmed in the same way as in usable, so that "id" and "id " count as the repetition they
  // become there.
  const names = entries.map(({ name }) => name.trim());
  const reserved = names.find(isUnsafeKey);
  // In a, b, a the last name has index 2 but is first found at 0, so it is a repetition. Blank
  // names are exempt, since several new rows may be waiting for theirs.
  const isRepeated = names.some((name, index) => name !== "" && names.indexOf(name) !== index);
  // A reserved name is reported before a repeated one; only one message is shown at a time.
  const problem =
    reserved === undefined
      ? isRepeated
        ? t("orchestration.apiConfig.duplicateName")
        : undefined
      : t("orchestration.value.reserved", { name: reserved });
  return (
    // The field's label names the group, not one of its controls.
    <FieldContext value={undefined}>
      <div className="grid gap-1.5">
        {entries.map((entry, index) => (
          <div key={index} className="grid grid-cols-[2fr_3fr_auto] items-start gap-1">
            <Input
              aria-label={t("common.name")}
              placeholder={t("common.name")}
              disabled={disabled}
              value={entry.name}
              onValueChange={(name) => change(replaceAt(entries, index, { ...entry, name }))}
            />
            <TypedText
              aria-label={t("orchestration.value.placeholder")}
              placeholder={t("orchestration.value.placeholder")}
              disabled={disabled}
              filter={filter}
              type={typeof entry.value}
              value={entry.value}
              onValueChange={(next) => change(replaceAt(entries, index, { ...entry, value: next }))}
            />
            <RemoveRowButton onClick={() => change(removeAt(entries, index))} />
          </div>
        ))}
        {problem && <FieldMessage invalid>{problem}</FieldMessage>}
        <div>
          <AddRowButton onClick={() => change([...entries, { name: "", value: "" }])} />
        </div>
      </div>
    </FieldContext>
  );
}
