import type { Fetch } from "./proxiedFetch.ts";

/** A token in place of one that was refused, if another can help. */
export type RenewToken = (
  refused: string,
  readRefusal: () => Promise<unknown>,
) => Promise<string | undefined>;

/**
 * Sends a request again when it was refused for its token alone. That may be over before this desktop expects it, as
 * where a clock is wrong, and is no failure of whoever asked.
 */
export const createRenewingFetch =
  (send: Fetch, renewToken: RenewToken): Fetch =>
  async (input, init) => {
    const response = await send(input, init);
    // What was streamed is gone.
    if (response.status !== 401 || !init || init.body instanceof ReadableStream) return response;
    const headers = new Headers(init.headers);
    const token = /^Bearer (\S+)$/i.exec(headers.get("Authorization") ?? "")?.[1];
    const readRefusal = () => response.clone().json() as Promise<unknown>;
    const renewed = token === undefined ? undefined : await renewToken(token, readRefusal);
    if (renewed === undefined) return response;
    await response.body?.cancel();
    headers.set("Authorization", `Bearer ${renewed}`);
    return send(input, { ...init, headers });
  };
