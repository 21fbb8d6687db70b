/*
 * Runs HTTP servers for tests on the loopback address and shuts them down when the test finishes.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo, Server } from "node:net";
import { onTestFinished } from "vitest";

/** Listens on this computer until the test ends, and gives the address. */
export async function listen(server: Server): Promise<string> {
  // Port 0 lets the system pick a free port, so servers of parallel tests do not collide.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

export type RequestHandler = (request: IncomingMessage, response: ServerResponse) => unknown;

export async function serve(handler: RequestHandler): Promise<string> {
  const server = createServer((request, response) => void handler(request, response));
  // Closing a server does not cut requests still in progress, so an unanswered one would keep it
  // open.
  onTestFinished(() => server.closeAllConnections());
  return listen(server);
}
