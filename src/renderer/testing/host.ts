import { createBridgeApi, type DesktopBridgeApi } from "../../bridge/api.ts";

type Handlers = Record<string, (payload: never) => unknown>;

export interface TestHost {
  readonly desktop: DesktopBridgeApi;
  /** Handlers by channel; any other request returns null. */
  readonly handlers: Handlers;
  readonly push: (channel: string, payload: unknown) => void;
}

/** The real bridge on a host with scripted responses. */
export function createTestHost(handlers: Handlers): TestHost {
  const listeners = new Map<string, (payload: unknown) => void>();
  const desktop = createBridgeApi(
    async (channel, payload) => (await handlers[channel]?.(payload as never)) ?? null,
    (channel, listener) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  );
  globalThis.corvaneDesktop = desktop;
  return { desktop, handlers, push: (channel, payload) => listeners.get(channel)?.(payload) };
}
