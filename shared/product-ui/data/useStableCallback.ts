import { useCallback, useLayoutEffect, useRef, useState } from "react";

/** A function that keeps its identity and calls the latest `callback`. Not for use while rendering. */
export function useStableCallback<Values extends unknown[], Result>(
  callback: (...values: Values) => Result,
): (...values: Values) => Result {
  const latest = useRef(callback);
  useLayoutEffect(() => {
    latest.current = callback;
  });
  return useCallback((...values) => latest.current(...values), []);
}

type Callbacks = Readonly<Record<string, (...values: never[]) => unknown>>;

/** The same for functions that go together; their names stay the same. */
export function useStableCallbacks<All extends { readonly [Name in keyof All]: Callbacks[string] }>(
  callbacks: All,
): All {
  const latest = useRef<Callbacks>(callbacks as unknown as Callbacks);
  useLayoutEffect(() => {
    latest.current = callbacks as unknown as Callbacks;
  });
  const [stable] = useState(() =>
    Object.fromEntries(
      Object.keys(callbacks).map((name) => [name, (...values: never[]) => latest.current[name]?.(...values)]),
    ),
  );
  return stable as All;
}
