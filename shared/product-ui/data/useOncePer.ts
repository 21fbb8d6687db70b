import { useCallback, useEffect, useEffectEvent, useRef } from "react";

/**
 * An effect that runs once for each new value: a hidden page's effects end, and begin again when it is shown, which
 * must not repeat what was asked for before.
 */
export function useOncePer<Value>(value: Value, act: (value: NonNullable<Value>) => void): void {
  const done = useRef<Value>(undefined);
  const run = useEffectEvent(act);
  useEffect(() => {
    if (Object.is(done.current, value)) return;
    done.current = value;
    if (value !== undefined && value !== null) run(value);
  }, [value]);
}

/** The same for a ref, as those are set again, too. `act` keeps its identity while it does the same. */
export function useRefOncePer<Target extends Element>(
  value: unknown,
  act: (element: Target) => void,
): (element: Target | null) => void {
  const done = useRef<{ readonly value: unknown }>(undefined);
  return useCallback(
    (element) => {
      if (!element || (done.current && Object.is(done.current.value, value))) return;
      done.current = { value };
      act(element);
    },
    [value, act],
  );
}
