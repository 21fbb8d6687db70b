/*
 * Builds the HTTP server out of what the modules declare. While the server is being created, their
 * operations go into a router together with handlers and argument parsers. A request is then
 * matched, authenticated unless its operation is public, and its body read; invoke authorizes the
 * caller, parses the arguments and runs the handler. A request that matches no operation is tried
 * against the modules' raw routes. Results leave through sendResult and failures through
 * sendFailure.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import {
  IDEMPOTENCY_HEADER,
  idempotencyKey,
  type Operation,
} from "@corvane/client-sdk/controlPlane/operation.ts";
import { localeOf } from "../account/profile.ts";
import { audited } from "../governance/auditedOperations.ts";
import {
  ApiError,
  type AnonymousCaller,
  type Caller,
  type ControlPlane,
  type ControlPlaneModule,
  type RawRoute,
} from "../module.ts";
import { idempotent } from "../storage/idempotency.ts";
import { authenticate, authorize, isOwnDesktop, rejectWebPages } from "./access.ts";
import { argumentParser, headerValue, readJsonBody, type RequestInput } from "./arguments.ts";
import { disconnectSignal, sendFailure, sendResult } from "./responses.ts";
import { Router } from "./router.ts";

/** For receiving a whole request, which may be an upload of gigabytes. */
const REQUEST_TIMEOUT_MS = 30 * 60_000;
/** Longer than the pauses between polls and heartbeats; by Node's default each of them would connect anew. */
const KEEP_ALIVE_TIMEOUT_MS = 65_000;

type Handler = (caller: Caller | AnonymousCaller, ...values: readonly unknown[]) => unknown;

interface Endpoint {
  readonly name: string;
  readonly operation: Operation;
  readonly parseArguments: (input: RequestInput) => unknown[];
  readonly handler: Handler;
}

/**
 * An operation that has an audit entry gets its handler wrapped by audited; the others are routed
 * with the handler as the module gave it.
 */
function routeOperations(plane: ControlPlane, modules: readonly ControlPlaneModule[]): Router<Endpoint> {
  const router = new Router<Endpoint>();
  for (const module of modules) {
    const handlers = (module.handlers?.(plane) ?? {}) as Readonly<Record<string, Handler>>;
    for (const [name, operation] of Object.entries(module.operations ?? {})) {
      // Checked while the server is being created, so an operation without a handler stops the
      // start instead of failing on its first request.
      const own = handlers[name];
      if (!own) throw new Error(`The module ${module.name} has no handler for ${name}.`);
      const audit = module.audits?.[name];
      const handler = audit ? (audited(plane, operation, own, audit) as Handler) : own;
      const endpoint = { name, operation, handler, parseArguments: argumentParser(operation) };
      router.add(operation.method, operation.path, endpoint);
    }
  }
  return router;
}

function invoke(
  plane: ControlPlane,
  endpoint: Endpoint,
  caller: Caller | undefined,
  input: RequestInput,
  anonymous: AnonymousCaller,
) {
  const { name, operation, handler, parseArguments } = endpoint;
  // Public operations have no caller, so their handlers run without authorization, and an
  // idempotency key is not looked at.
  if (!caller) return handler(anonymous, ...parseArguments(input));
  // There is no await between this check and the handler, so the membership can't change in between.
  const authorized = authorize(plane, caller, operation, input);
  const values = parseArguments(input);
  const run = () => handler(authorized, ...values);
  // The header counts for operations that create something or that list the key among their
  // arguments; elsewhere it is ignored.
  const takesKey = operation.isCreation || operation.arguments.includes(idempotencyKey);
  const key = takesKey && headerValue(input, IDEMPOTENCY_HEADER);
  if (!key) return run();
  const workspaceId = "workspaceId" in authorized ? authorized.workspaceId : undefined;
  return idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: name,
      key,
      input: [workspaceId, values],
      isConfidential: operation.isConfidential,
    },
    run,
  );
}

export function createControlPlaneServer(
  plane: ControlPlane,
  modules: readonly ControlPlaneModule[],
): Server {
  const router = routeOperations(plane, modules);
  const authenticators = modules.flatMap((module) => module.authenticate?.(plane) ?? []);
  // Longest prefix first, because find below takes the first that fits: "GET /files/raw/" has to
  // be tried before "GET /files/".
  const rawRoutes = modules
    .flatMap((module) => Object.entries<RawRoute>(module.rawRoutes?.(plane) ?? {}))
    .toSorted(([one], [other]) => other.length - one.length);

  const serve = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    rejectWebPages(request);
    const { method = "", url = "", headers } = request;
    const [path = ""] = url.split("?", 1);
    const match = router.find(method, path);
    if (!match) {
      // The keys of raw routes join the method, a space and the start of a path, so they are
      // compared with the request in the same form.
      const [, route] = rawRoutes.find(([prefix]) => `${method} ${path}`.startsWith(prefix)) ?? [];
      // URL.parse returns null for a malformed address instead of throwing, which then ends in the
      // same 404 as an unknown route.
      const parsedUrl = URL.parse(url, `http://${headers.host}`);
      if (!route || !parsedUrl) throw new ApiError(404, "ROUTE_NOT_FOUND");
      // A raw route reads the request and writes the response by itself. Awaiting it here still
      // leads its failures to sendFailure.
      return await route(parsedUrl, request, response);
    }
    const { operation } = match.target;
    const signal = disconnectSignal(response);
    const origin = { isOwnDesktop: isOwnDesktop(plane, request) };
    // This comes before the body is read, so a request that fails to authenticate is refused
    // without reading its upload.
    const principal =
      operation.access === "public" ? undefined : authenticate(authenticators, request, operation);
    const caller = principal && {
      ...principal,
      ...origin,
      locale: localeOf(plane, principal.actorId, headers),
      signal,
    };
    const body = await readJsonBody(operation, request);
    // For "/skills?page=2" the path is "/skills" and the slice is "?page=2", whose leading
    // question mark URLSearchParams drops.
    const input = { headers, path: match.values, query: new URLSearchParams(url.slice(path.length)), body };
    const result = await invoke(plane, match.target, caller, input, {
      ...origin,
      address: request.socket.remoteAddress ?? "",
      signal,
    });
    await sendResult(response, result, signal);
  };

  const timeouts = { requestTimeout: REQUEST_TIMEOUT_MS, keepAliveTimeout: KEEP_ALIVE_TIMEOUT_MS };
  // Since serve is async, whatever it throws, even from its first line, becomes a rejection that
  // is handled here.
  return createServer(timeouts, (request, response) => {
    serve(request, response)
      .catch((failure: unknown) => sendFailure(response, failure))
      // An unread body would block the next request on this connection.
      .finally(() => request.resume());
  });
}
