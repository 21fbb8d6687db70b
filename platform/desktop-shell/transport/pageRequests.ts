import type { Dispose, RequestSender, ShellRequests } from "../interface.ts";

type Handler = Parameters<ShellRequests["handle"]>[0];
type Listener = Parameters<ShellRequests["on"]>[1];

/** What the application does with its pages' requests and messages. */
export class PageRequests implements ShellRequests {
  readonly #handler = Promise.withResolvers<Handler>();
  readonly #listeners = new Map<string, Set<Listener>>();

  handle(handler: Handler): void {
    this.#handler.resolve(handler);
  }

  on(channel: string, listener: Listener): Dispose {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  /** A request that comes before the application is ready for it waits. */
  async dispatch(channel: string, payload: unknown, { window }: RequestSender): Promise<unknown> {
    const handler = await this.#handler.promise;
    return handler(channel, payload, { window });
  }

  /** Returns the first listener's result. */
  receive(channel: string, payload: unknown, { window }: RequestSender): unknown {
    const listeners = [...(this.#listeners.get(channel) ?? [])];
    return listeners.map((listener) => listener(payload, { window }))[0];
  }
}
