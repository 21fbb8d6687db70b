/*
 * Runs the real login operations against an HTTP server on a free loopback port, with a small
 * in-memory core behind them. Requests pass through the real `fetch` to scripted handlers, while
 * the session lands in a variable that tests can read. The server closes when the test finishes.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { onTestFinished } from "vitest";
import { testSignedInState } from "../../../../../shared/testing/authState.ts";
import type { DesktopAuthCore } from "../../core.ts";
import { loginOperations, type LoginCollaborators } from "../login.ts";

/** Control plane handlers by last path segment; a thrown error becomes the error response. */
export type Handlers = Readonly<Record<string, () => unknown>>;

/**
 * Gives a handler that throws; `handle` turns the message into `code` and sends it with the
 * details as a 400 response.
 */
export const refuse = (code: string, details?: unknown) => () => {
  throw Object.assign(new Error(code), { details });
};

/** The login operations against a real server with scripted responses. */
export async function loginFixture(handlers: Handlers, collaborators: LoginCollaborators = {}) {
  const requests: unknown[] = [];
  const handle = async (request: IncomingMessage, response: ServerResponse) => {
    // Recorded before the handler runs, so refused requests are counted too.
    if (request.method === "POST") requests.push(await json(request));
    try {
      // A path ending in `/email-codes:verify` picks the handler `email-codes:verify`. Without a
      // handler the response is a 200 with an empty body.
      response.end(JSON.stringify(await handlers[request.url?.split("/").at(-1) ?? ""]?.()));
    } catch (failure) {
      const { message, details } = failure as Error & { details: unknown };
      response.writeHead(400).end(JSON.stringify({ code: message, details }));
    }
  };
  const server = createServer((request, response) => void handle(request, response));
  // Port 0 lets the system choose, and the address can be read only once the server is listening.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  let stored: LoginSession | undefined;
  const core: Partial<DesktopAuthCore> = {
    baseUrl,
    fetchImpl: fetch,
    client: createControlPlaneClient({ baseUrl, surface: "test" }),
    fingerprint: async () => "desktop-1",
    saveSession: async (session) => void (stored = session),
    isCurrentLogicalSession: async (session) => stored?.sessionId === session.sessionId,
    // Signed in whatever was stored, so tests must look at `storedLogin` to see whether a session
    // was saved.
    status: async () => testSignedInState(["w1"]),
  };
  return {
    ...loginOperations(core as DesktopAuthCore, collaborators),
    baseUrl,
    /** What was sent with each request that had a body. */
    requests,
    // A function, because the variable changes after the fixture is returned.
    storedLogin: () => stored,
  };
}
