import { once } from "node:events";
import { request, type IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";

/**
 * As much of `fetch` as the operation client uses, for the bridge's plain HTTP. The built-in one wakes the
 * process twice a second while a request is open, and the worker always has a long poll open.
 */
export async function plainFetch(url: string | URL | Request, init: RequestInit = {}): Promise<Response> {
  if (typeof url !== "string" || !url.startsWith("http:")) return fetch(url, init);
  const outgoing = request(url, {
    method: init.method,
    headers: init.headers as Record<string, string>,
    signal: init.signal ?? undefined,
  });
  // A failure after the response has begun is reported by its body.
  outgoing.on("error", () => undefined).end(init.body ?? undefined);
  const [incoming] = (await once(outgoing, "response")) as [IncomingMessage];
  const body = await buffer(incoming);
  return new Response(body.length > 0 ? body : null, { status: incoming.statusCode });
}
