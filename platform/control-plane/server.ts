/*
 * Builds the HTTP server that offers the operations of a list of modules. Routes, authenticators
 * and byte routes are collected once, when the server is created; after that each request passes
 * the web page check, the routing, the identification of the caller and the reading of its
 * arguments before the handler runs. What the handler returns decides the form of the answer: a
 * stream, an empty 204 or JSON. Steps report a problem by throwing, and one place turns that into
 * an error response. Byte routes come into play when no operation matches, and they write their
 * own response.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { entityTag, type Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import {
  Refusal,
  StreamedAnswer,
  type ByteRoutes,
  type Caller,
  type ControlPlane,
  type ControlPlaneModule,
  type Visitor,
} from "./module.ts";
import { readContent } from "./readContent.ts";
import { requestLocale } from "./requestLocale.ts";
import { Router } from "./router.ts";

/**
 * Node applies this limit to receiving the whole request, headers and body, not to the time a
 * handler takes.
 */
const RECEIVING_MS = 60_000;

interface Answering {
  readonly operation: Operation;
  readonly handle: (who: Caller | Visitor, ...values: readonly unknown[]) => unknown;
}

function operationRouter(plane: ControlPlane, modules: readonly ControlPlaneModule[]): Router<Answering> {
  const router = new Router<Answering>();
  for (const { operations, handlers } of modules) {
    const handles = handlers(plane) as Readonly<Record<string, Answering["handle"]>>;
    for (const [name, operation] of Object.entries(operations)) {
      const handle = handles[name];
      // This fails while the server is being created, so an operation without a handler is noticed
      // before any request arrives.
      if (!handle) throw new Error(`Nothing answers ${name}.`);
      router.add(operation.method, operation.path, { operation, handle });
    }
  }
  return router;
}

/**
 * The server is there for programs on this machine. A web page that a browser shows here reaches it too,
 * by its address or by a name that suddenly means this machine; it gets nothing.
 */
function refuseWebPages({ headers, socket }: IncomingMessage): void {
  // The port is part of the comparison. With port 8080, "localhost:8080" passes, while "localhost"
  // alone or another port is refused.
  const hosts = [`127.0.0.1:${socket.localPort}`, `localhost:${socket.localPort}`];
  if (!hosts.includes(headers.host?.toLowerCase() ?? "")) throw new Refusal(421, "HOST_DENIED");
  const { origin } = headers;
  // A request without an Origin header passes, since programs needn't send one. The text "null" is
  // an origin like any other and is refused.
  if (origin !== undefined && !hosts.some((host) => origin === `http://${host}`)) {
    throw new Refusal(403, "ORIGIN_DENIED");
  }
}

async function readBody(request: IncomingMessage, limit: number): Promise<unknown> {
  const content = (await readContent(request, limit)).toString("utf8");
  try {
    // An empty body isn't valid JSON, so it is told apart here and becomes undefined. Reading
    // happens before the try block, so a failure there keeps its own code.
    return content === "" ? undefined : (JSON.parse(content) as unknown);
  } catch {
    throw new Refusal(400, "REQUEST_INVALID");
  }
}

async function argumentsOf(
  { arguments: list, bodyLimit }: Operation,
  request: IncomingMessage,
  path: Readonly<Record<string, string>>,
  query: URLSearchParams,
): Promise<unknown[]> {
  const hasBody = list.some((argument) => typeof argument === "object");
  const body = hasBody ? await readBody(request, bodyLimit) : undefined;
  // The order of the declared list becomes the order of the handler's parameters. A name is looked
  // up in the path before the query, and is an empty string if neither has it.
  return list.map((argument) => {
    if (argument === entityTag) return request.headers["if-match"] ?? "";
    return typeof argument === "object" ? body : (path[argument] ?? query.get(argument) ?? "");
  });
}

function send(response: ServerResponse, status: number, value: unknown): void {
  const content = JSON.stringify(value);
  response.writeHead(status, {
    "Cache-Control": "no-store",
    "Content-Type": "application/json; charset=utf-8",
    "Content-Length": Buffer.byteLength(content),
  });
  response.end(content);
}

async function sendPieces(
  response: ServerResponse,
  { status, headers, pieces }: StreamedAnswer,
  left: AbortSignal,
): Promise<void> {
  // The headers of the answer come last and can replace "no-store". Flushing sends the head at
  // once, even if the first piece takes long to come.
  response.writeHead(status, { "Cache-Control": "no-store", ...headers }).flushHeaders();
  for await (const piece of pieces) {
    // A false from write means that the buffer is full, so the loop pauses until it drains. A
    // closed connection never drains; the signal ends that wait by making it reject.
    if (!response.write(piece)) await once(response, "drain", { signal: left });
  }
  response.end();
}

/** Fires when whoever asked has gone before the answer was complete. */
function leaving(response: ServerResponse): AbortSignal {
  const left = new AbortController();
  response.on("close", () => {
    // "close" also follows an answer that was sent in full, so writableFinished has to tell the
    // two cases apart.
    if (!response.writableFinished) left.abort();
  });
  return left.signal;
}

function sendFailure(response: ServerResponse, failure: unknown): void {
  // Whoever asked has gone.
  if (response.destroyed) return;
  // The same id goes into the log and into the response, which lets a reported failure be found in
  // the log. A Refusal is an expected outcome and isn't logged.
  const traceId = randomUUID();
  if (!(failure instanceof Refusal)) console.error(`[control-plane] ${traceId}`, failure);
  // An answer that has begun can only end early, which whoever reads it notices.
  if (response.headersSent) return void response.destroy();
  if (!(failure instanceof Refusal)) return send(response, 500, { code: "CONTROL_PLANE_FAILED", traceId });
  const { status, message: code, details } = failure;
  send(response, status, { code, details, traceId });
}

export function createControlPlaneServer(
  plane: ControlPlane,
  modules: readonly ControlPlaneModule[],
): Server {
  const router = operationRouter(plane, modules);
  const authenticators = modules.flatMap(({ authenticate }) => (authenticate ? [authenticate(plane)] : []));
  // Longer beginnings come first, because the first one that fits is taken: "GET /files/" has to
  // be tried before "GET /".
  const byteRoutes = modules
    .flatMap((module) => Object.entries<ByteRoutes[`GET /`]>(module.byteRoutes?.(plane) ?? {}))
    .toSorted(([one], [other]) => other.length - one.length);

  const callerOf = ({ headers }: IncomingMessage, left: AbortSignal, operation: Operation): Caller => {
    const token = /^Bearer (\S+)$/i.exec(headers.authorization ?? "")?.[1];
    if (token === undefined) throw new Refusal(401, "AUTHENTICATION_REQUIRED");
    // The first authenticator that recognises the token decides who the caller is; the later ones
    // aren't asked.
    for (const authenticate of authenticators) {
      const caller = authenticate(token, operation);
      if (caller) return { ...caller, locale: requestLocale(headers), left };
    }
    throw new Refusal(401, "IDENTITY_TOKEN_INVALID");
  };

  const serve = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    refuseWebPages(request);
    const { method = "", url = "" } = request;
    const [path = "", search = ""] = url.split("?", 2);
    const match = router.find(method, path);
    if (!match) {
      const route = byteRoutes.find(([beginning]) => `${method} ${path}`.startsWith(beginning));
      // URL.parse gives null for an address it can't read, where the constructor would throw; that
      // case ends as a 404 too.
      const address = URL.parse(url, `http://${request.headers.host}`);
      if (!route || !address) throw new Refusal(404, "ROUTE_NOT_FOUND");
      return await route[1](address, request, response);
    }
    const { operation, handle } = match.target;
    // The signal is made before the caller is identified, because it becomes part of the caller
    // that the handler gets.
    const left = leaving(response);
    const who = operation.isOpen
      ? { address: request.socket.remoteAddress ?? "" }
      : callerOf(request, left, operation);
    // The body is read after the caller has been identified, so a request with a bad token is
    // refused without reading it.
    const values = await argumentsOf(operation, request, match.values, new URLSearchParams(search));
    const answer = await handle(who, ...values);
    if (answer instanceof StreamedAnswer) await sendPieces(response, answer, left);
    else if (answer === undefined) response.writeHead(204).end();
    else send(response, 200, answer);
  };

  return createServer({ requestTimeout: RECEIVING_MS }, (request, response) => {
    serve(request, response)
      .catch((failure: unknown) => sendFailure(response, failure))
      // What nobody read of the request would keep the next one on this connection waiting.
      .finally(() => request.resume());
  });
}
