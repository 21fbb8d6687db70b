import { timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type RequestListener, type ServerOptions } from "node:http";

/** A server that only programs on this computer reach. */
export interface LoopbackServer {
  readonly baseUrl: string;
  /** Lets the process end while the server listens. */
  unref(): void;
  /** Ends open connections at once; again it does nothing. */
  close(): Promise<void>;
}

/** Compares in constant time. */
export function hasBearerToken({ headers }: Pick<IncomingMessage, "headers">, token: string): boolean {
  const [given, expected] = [Buffer.from(headers.authorization ?? ""), Buffer.from(`Bearer ${token}`)];
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** By default on a port that the system chooses; the code is for the case that it names none. */
export async function openLoopbackServer(
  listener: RequestListener,
  failureCode: string,
  port = 0,
  options: ServerOptions = {},
): Promise<LoopbackServer> {
  const server = createServer(options, listener).listen(port, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  if (typeof address !== "object" || !address) {
    server.close();
    throw new Error(failureCode);
  }
  // A connection that cannot be accepted must not end the process.
  server.on("error", () => undefined);
  let closed: Promise<unknown> | undefined;
  return {
    baseUrl: `http://127.0.0.1:${address.port}`,
    unref: () => void server.unref(),
    async close() {
      closed ??= once(server.close(), "close");
      server.closeAllConnections();
      await closed;
    },
  };
}
