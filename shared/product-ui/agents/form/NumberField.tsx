/*
 * Shows a number input whose empty state is NaN, so that the caller's value can stay a plain
 * number.
 */
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";

interface NumberFieldProps {
  readonly label: string;
  readonly description?: string;
  readonly value: number;
  /**
   * Receives NaN when the box is emptied; Number alone would turn the empty text into 0, and a
   * zero would appear in the field.
   */
  readonly onValueChange: (value: number) => void;
  readonly min: number;
  readonly max?: number;
  readonly step?: number | "any";
}

/** The surrounding form refuses to submit while it is empty or out of range. */
export function NumberField({ label, description, value, onValueChange, ...range }: NumberFieldProps) {
  return (
    <Field label={label} description={description}>
      <Input
        required
        type="number"
        {...range}
        value={Number.isNaN(value) ? "" : value}
        onValueChange={(text) => onValueChange(text === "" ? Number.NaN : Number(text))}
      />
    </Field>
  );
}
