import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";

/** A server that only programs on this computer reach. */
export interface LoopbackServer {
  readonly baseUrl: string;
  /** Ends open connections at once; again it does nothing. */
  close(): Promise<void>;
}

/** On a port that the system chooses; the code is for the case that it names none. */
export async function openLoopbackServer(
  listener: RequestListener,
  failureCode: string,
): Promise<LoopbackServer> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  if (typeof address !== "object" || !address) {
    server.close();
    throw new Error(failureCode);
  }
  let closed: Promise<unknown> | undefined;
  return {
    baseUrl: `http://127.0.0.1:${address.port}`,
    async close() {
      closed ??= once(server.close(), "close");
      server.closeAllConnections();
      await closed;
    },
  };
}
