/*
 * Takes over the server's upgrade requests and hands each accepted socket to the module route for
 * its URL. Raw connections are remembered from the upgrade until they close, so that the returned
 * function can destroy them and wait for the WebSockets to end.
 */
import type { IncomingMessage, Server } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { ApiError, type ControlPlane, type ControlPlaneModule } from "../module.ts";
import { rejectWebPages } from "./access.ts";

const MAX_MESSAGE_BYTES = 256 * 1024;

/** Serves the modules' WebSocket routes. Returns what cuts the open sockets, which Node no longer tracks. */
export function serveWebSockets(
  server: Server,
  plane: ControlPlane,
  modules: readonly ControlPlaneModule[],
): () => Promise<void> {
  const routes = new Map(modules.flatMap((module) => Object.entries(module.webSockets?.(plane) ?? {})));
  const connections = new Set<Duplex>();
  const webSockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });

  function upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    rejectWebPages(request);
    // The whole URL has to match, so one with a query string finds no route unless the route's key
    // contains it.
    const route = routes.get(request.url ?? "");
    if (!route) throw new ApiError(404, "ROUTE_NOT_FOUND");
    webSockets.handleUpgrade(request, connection, head, (socket) => {
      // An "error" event without a listener would be thrown and could end the process.
      socket.on("error", () => socket.terminate());
      route(socket);
    });
  }

  server.on("upgrade", (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    connections.add(connection);
    connection.on("close", () => connections.delete(connection)).on("error", () => connection.destroy());
    try {
      upgrade(request, connection, head);
    } catch (failure) {
      const status = failure instanceof ApiError ? failure.status : 500;
      // No handshake has been completed at this point, so the refusal is written to the connection
      // as plain HTTP.
      const response = `HTTP/1.1 ${status} Refused\r\nConnection: close\r\n\r\n`;
      connection.end(response, () => connection.destroy());
    }
  });

  return async () => {
    // The listeners are attached before the connections are destroyed, so that no close event is
    // missed.
    const closing = [...webSockets.clients].map(
      (socket) => new Promise((resolve) => socket.once("close", resolve)),
    );
    for (const connection of connections) connection.destroy();
    await Promise.all(closing);
  };
}
