import type { ReactNode } from "react";

/** One option of a select, combobox, radio group or segmented control. */
export interface Choice<Value extends string = string> {
  readonly value: Value;
  readonly label: string;
  readonly description?: string;
  /** What a search finds it by besides the texts that it shows. */
  readonly keywords?: string;
  /** An icon or avatar element. */
  readonly icon?: ReactNode;
  readonly disabled?: boolean;
}

export const labelsOf = (choices: readonly Choice[], values: readonly string[]): string[] =>
  choices.filter(({ value }) => values.includes(value)).map(({ label }) => label);

/** A choice as a row of a list. */
export function ChoiceRow({ choice }: { readonly choice: Choice }) {
  return (
    <>
      {choice.icon}
      <span className="min-w-0 grow text-left">
        <span className="block truncate">{choice.label}</span>
        {choice.description && (
          <span className="block truncate text-xs text-muted">{choice.description}</span>
        )}
      </span>
    </>
  );
}
