import { isSealed } from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { useState } from "react";

/**
 * For a field's input: a key that is hidden can only be replaced. While its user is at it, also in another window
 * where the rest of the key stands, they go on with what they have typed.
 */
export function useShownSecret(value: unknown, onChange: (text: string) => void) {
  const [typed, setTyped] = useState<string>();
  const hidden = typed === undefined ? { value: "", placeholder: "••••••••" } : { value: typed };
  return {
    shown: isSealed(value) ? hidden : { value: valueText(value) },
    type: (text: string) => {
      setTyped(text);
      onChange(text);
    },
    leave: () => document.hasFocus() && setTyped(undefined),
  };
}
