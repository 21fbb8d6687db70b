export type SettledBriefSource<Value> = { readonly ok: true; readonly value: Value } | { readonly ok: false };

/** Never fails: a source that does, or that takes too long, is left out. A late answer is ignored. */
export function settleTodayBriefSource<Value>(
  run: () => Value | Promise<Value>,
  limitMs: number,
): Promise<SettledBriefSource<Value>> {
  return new Promise((resolve) => {
    const fail = () => resolve({ ok: false });
    const timer = setTimeout(fail, limitMs);
    void Promise.resolve()
      .then(run)
      .then((value) => resolve({ ok: true, value }), fail)
      .finally(() => clearTimeout(timer));
  });
}
