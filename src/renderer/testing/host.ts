import { createBridgeApi, type DesktopBridgeApi } from "../../bridge/api.ts";

type Answers = Record<string, (payload: never) => unknown>;

export interface TestHost {
  readonly desktop: DesktopBridgeApi;
  /** What it answers, by channel; all else is answered with nothing. */
  readonly answers: Answers;
  readonly push: (channel: string, payload: unknown) => void;
}

/** The real bridge on a host that answers what a test says. */
export function createTestHost(answers: Answers): TestHost {
  const listeners = new Map<string, (payload: unknown) => void>();
  const desktop = createBridgeApi(
    async (channel, payload) => (await answers[channel]?.(payload as never)) ?? null,
    (channel, listener) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  );
  globalThis.corvaneDesktop = desktop;
  return { desktop, answers, push: (channel, payload) => listeners.get(channel)?.(payload) };
}
