import { useCallback, useLayoutEffect, useRef } from "react";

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
