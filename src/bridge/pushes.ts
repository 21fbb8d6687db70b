import type { ShellPage } from "../../platform/desktop-shell/page.ts";

export type Subscribe = ShellPage["on"];

/** One push as a page's listener gets it: read from the payload, or dropped. */
export interface Push<Values extends readonly unknown[]> {
  readonly channel: string;
  readonly read: (payload: unknown) => Values | undefined;
}

/** Delivers the payload as it came when it passes. */
export const push = <Value>(
  channel: string,
  accepts: (payload: unknown) => payload is Value,
): Push<[Value]> => ({ channel, read: (payload) => (accepts(payload) ? [payload] : undefined) });

/** Delivers a record of its own made from the payload. */
export const pushAs = <Value>(
  channel: string,
  make: (payload: unknown) => Value | undefined,
): Push<[Value]> => ({
  channel,
  read: (payload) => {
    const value = make(payload);
    return value === undefined ? undefined : [value];
  },
});

/** Only says that something happened. */
export const signal = (channel: string, accepts: (payload: unknown) => boolean = () => true): Push<[]> => ({
  channel,
  read: (payload) => (accepts(payload) ? [] : undefined),
});

export type PushListeners<Pushes> = {
  readonly [Name in keyof Pushes]: Pushes[Name] extends Push<infer Values>
    ? (listener: (...values: Values) => void) => () => void
    : never;
};

export function listeners<Pushes extends Readonly<Record<string, Push<readonly unknown[]>>>>(
  subscribe: Subscribe,
  pushes: Pushes,
): PushListeners<Pushes> {
  const methods = Object.entries(pushes).map(([name, { channel, read }]) => [
    name,
    (listener: (...values: unknown[]) => void) =>
      subscribe(channel, (payload) => {
        const values = read(payload);
        if (values) listener(...(values as unknown[]));
      }),
  ]);
  return Object.fromEntries(methods) as PushListeners<Pushes>;
}
