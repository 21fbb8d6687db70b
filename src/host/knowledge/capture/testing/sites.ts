import { serve, type RequestHandler } from "../../../testing/httpServer.ts";
import { connectTo, PUBLIC_ADDRESS } from "../network/localHosts.ts";
import { safeGet, type SafeGet, type SafeGetOptions } from "../network/safeGet.ts";

export interface Site {
  /** What a host resolves to; the public address unless given. */
  readonly addresses?: Readonly<Record<string, readonly string[]>>;
  readonly handler: RequestHandler;
}

/** The guarded fetcher, for which every public host is a local server. */
export async function getFrom({ handler, addresses = {} }: Site): Promise<SafeGet> {
  const reach = connectTo(await serve(handler));
  const connect: SafeGetOptions["connect"] = async (request, address, signal) => {
    if (address !== PUBLIC_ADDRESS) throw new Error(`${address} can't be reached.`);
    return reach(request, address, signal);
  };
  const resolve = async (host: string) => addresses[host] ?? [PUBLIC_ADDRESS];
  return (value, maximum, signal, options) =>
    safeGet(value, maximum, signal, { resolve, connect, ...options });
}

/** Answers each path, with 404 for those that are not there. */
export const pages =
  (answers: Readonly<Record<string, string | Uint8Array | RequestHandler>>): RequestHandler =>
  (request, response) => {
    const answer = answers[request.url ?? ""];
    if (typeof answer === "function") return answer(request, response);
    if (answer === undefined) return response.writeHead(404).end();
    const type = typeof answer === "string" ? "text/html; charset=utf-8" : "image/png";
    return response.writeHead(200, { "Content-Type": type }).end(answer);
  };
