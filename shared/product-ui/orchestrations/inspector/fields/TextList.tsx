/*
 * Edits a list of texts, with a button to remove each line and one below to add an empty line. It
 * keeps no state: an edit builds a new array from `list` for `onValueChange`, and the lines follow
 * once the parent passes that back as `value`.
 */
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { VariableText } from "../text/VariableText.tsx";
import { AddRowButton, RemoveRowButton, removeAt, replaceAt } from "./rows.tsx";

/** Texts or references, one a line. */
export function TextList({
  value,
  onValueChange,
  ...rest
}: {
  readonly "aria-label": string;
  readonly value: unknown;
  readonly onValueChange: (value: readonly unknown[]) => void;
}) {
  const t = useTranslate();
  const { disabled } = useInspector();
  // A lone "a" is shown as ["a"], while undefined, null and "" give no lines. Nothing is stored as
  // an array until the first edit.
  const list: readonly unknown[] = Array.isArray(value) ? value : value ? [value] : [];
  return (
    <div role="group" {...rest} className="grid gap-1.5">
      {list.map((item, index) => (
        <div key={index} className="grid grid-cols-[1fr_auto] items-center gap-1">
          <VariableText
            aria-label={t("orchestration.value.placeholder")}
            disabled={disabled}
            value={valueText(item)}
            onValueChange={(text) => onValueChange(replaceAt(list, index, text))}
          />
          <RemoveRowButton onClick={() => onValueChange(removeAt(list, index))} />
        </div>
      ))}
      <div>
        <AddRowButton onClick={() => onValueChange([...list, ""])} />
      </div>
    </div>
  );
}
