import { useState } from "react";

/**
 * A value in the shape in which it is edited, such as rows for an object. Half-typed names stay in it while the value
 * has no place for them; when the value changes from elsewhere, it starts anew.
 */
export function useDraft<Value, Draft>(
  value: Value,
  open: (value: Value) => Draft,
  onValueChange: (value: Value) => void,
): readonly [Draft, (draft: Draft, value: Value) => void] {
  const text = JSON.stringify(value);
  const [state, setState] = useState(() => ({ text, draft: open(value) }));
  const current = state.text === text ? state : { text, draft: open(value) };
  if (current !== state) setState(current);
  return [
    current.draft,
    (draft, next) => {
      setState({ text: JSON.stringify(next), draft });
      onValueChange(next);
    },
  ];
}
