/** For what must be there after all that was checked: without it, the layout itself is at fault. */
export function known<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error("ORCHESTRATION_LAYOUT_FAULTY");
  return value;
}
