import { useCallback, useEffect, useState } from "react";

interface Answer<Value> {
  /** What it answers. */
  readonly load: () => Promise<Value>;
  readonly value?: Value;
  readonly failure?: { readonly reason: unknown };
}

/**
 * What a function gives. Another function is asked anew, and an answer to the one before comes too late; so
 * give it the same one as long as nothing has changed. What is known already saves the first question.
 */
export function useLoaded<Value>(load: () => Promise<Value>, known?: Value) {
  const [answer, setAnswer] = useState<Answer<Value> | undefined>(known && { load, value: known });
  const current = answer?.load === load ? answer : undefined;
  const pending = current === undefined;

  useEffect(() => {
    if (!pending) return;
    let stale = false;
    const end = (next: Answer<Value>) => {
      if (!stale) setAnswer(next);
    };
    load().then(
      (value) => end({ load, value }),
      (reason: unknown) => end({ load, failure: { reason } }),
    );
    return () => void (stale = true);
  }, [load, pending]);

  return {
    value: current?.value,
    failure: current?.failure,
    retry: useCallback(() => setAnswer(undefined), []),
    /** Takes the place of what was loaded. */
    replace: useCallback((value: Value) => setAnswer({ load, value }), [load]),
  };
}
