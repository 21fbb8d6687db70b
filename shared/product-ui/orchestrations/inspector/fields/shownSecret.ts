import { isSealed } from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";

/** For a field's input: a key that is hidden can only be replaced. */
export const shownSecret = (value: unknown) =>
  isSealed(value) ? { value: "", placeholder: "••••••••" } : { value: valueText(value) };
