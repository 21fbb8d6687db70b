import { parseValueInputText, valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { useState } from "react";
import { VariableText, type VariableTextProps } from "../text/VariableText.tsx";

interface TypedTextProps extends Omit<VariableTextProps, "value" | "onValueChange"> {
  readonly value: unknown;
  readonly type: string;
  /** Undefined for an emptied field. */
  readonly onValueChange: (value: unknown) => void;
  readonly parse?: (text: string) => unknown;
}

/** A text that is stored as the value that it spells, or as it is while it spells none. */
export function TypedText({
  value,
  type,
  onValueChange,
  parse = (text) => parseValueInputText(text, type),
  ...rest
}: TypedTextProps) {
  const [typed, setTyped] = useState("");
  // "1." and "1" are the same number, but not the same text to go on from.
  const isCurrent = JSON.stringify(parse(typed)) === JSON.stringify(value);
  return (
    <VariableText
      value={isCurrent ? typed : valueText(value)}
      onValueChange={(text) => {
        setTyped(text);
        onValueChange(parse(text));
      }}
      {...rest}
    />
  );
}
