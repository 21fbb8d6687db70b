/*
 * Wraps a group of choice cards with a visible label and an error line, and leaves the chosen
 * value to the parent.
 */
import { useId } from "react";
import type { Choice } from "../components/forms/choice.tsx";
import { ChoiceCards } from "../components/forms/RadioGroup.tsx";

interface ChoiceFieldProps<Value extends string> {
  readonly label: string;
  /**
   * Undefined while nothing is chosen.
   */
  readonly value: Value | undefined;
  readonly choices: readonly Choice<Value>[];
  readonly onChoose: (value: Value) => void;
  readonly error?: string | undefined;
}

/** One of a few, in two columns of cards, with a field's label and its line for the error. */
export function ChoiceField<Value extends string>({
  label,
  value,
  choices,
  onChoose,
  error,
}: ChoiceFieldProps<Value>) {
  const errorId = useId();
  // The visible label is hidden from screen readers because the group already carries it as
  // aria-label. The error line stays in place when empty, which keeps the layout still and lets
  // new text be announced.
  return (
    <div data-slot="field" data-invalid={error !== undefined || undefined}>
      <p aria-hidden="true" className="mb-1.5 font-medium">
        {label}
      </p>
      <ChoiceCards
        aria-label={label}
        aria-describedby={errorId}
        className="grid-cols-2 gap-2!"
        value={value}
        onValueChange={onChoose}
        choices={choices}
      />
      <p id={errorId} aria-live="polite" className="mt-1 mb-1.5 min-h-5 text-sm text-danger-ink">
        {error}
      </p>
    </div>
  );
}
