/*
 * Takes a request for the control plane from its checks to its answer. The method, the path and
 * the host are checked before the body is read and the headers are filtered. Two task routes are
 * then handled on this computer, and everything else is relayed through the fetcher whose pool
 * suits the path. The handlers share one exchange object, whose signal fires if the client leaves
 * before the response is finished.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { BRIDGE_TOKEN_HEADER, KELT_APPROVAL_HEADER } from "@corvane/client-sdk/hostProgram/bridge.ts";
import type { Fetch } from "../network/proxiedFetch.ts";
import { renderTaskDocumentPages } from "./documentPages.ts";
import {
  hasLoopbackHost,
  readRequestBody,
  respond,
  respondJson,
  type BridgeOptions,
  type ControlPlaneExchange,
} from "./exchange.ts";
import { invokeTaskKelt } from "./taskKelt.ts";

const ALLOWED_METHODS = new Set(["DELETE", "GET", "HEAD", "OPTIONS", "PATCH", "POST", "PUT"]);

const HOP_BY_HOP_HEADERS = [
  "connection",
  "content-length",
  "host",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
];
const BROWSER_CONTROLLED_HEADERS = [
  "accept-charset",
  "accept-encoding",
  "access-control-request-headers",
  "access-control-request-method",
  "date",
  "dnt",
  "expect",
  "origin",
  "permissions-policy",
  "referer",
  "user-agent",
  "via",
];
const DROPPED_FROM_REQUESTS = new Set([
  ...HOP_BY_HOP_HEADERS,
  ...BROWSER_CONTROLLED_HEADERS,
  "cookie",
  BRIDGE_TOKEN_HEADER,
  KELT_APPROVAL_HEADER,
]);
/** The fetch has decoded the response. A request's body passes as it is, and so keeps its encoding. */
const DROPPED_FROM_RESPONSES = new Set([...HOP_BY_HOP_HEADERS, "set-cookie", "content-encoding"]);

/**
 * Patterns are regular expression source, anchored at both ends. An id is 36 lowercase hex digits
 * or dashes, so a path with an uppercase id matches no route and takes the default pool.
 */
const route = (pattern: string) => new RegExp(`^${pattern.replaceAll("{id}", "[0-9a-f-]{36}")}$`);

const TASK_KELT = route("/v1/tenants/{id}/workspaces/{id}/files/task-kelt:invoke");
const DOCUMENT_PAGES = route("/v1/tenants/{id}/workspaces/{id}/files/document-pages:render");
const EXECUTION_CONTROL = route(
  "/v[12]/tenants/{id}/runners/{id}/(?:leases/{id}(?::start|:keepalive)?|attempts/{id}/status)",
);
const MODEL_STREAM = route(
  "/v[12]/tenants/{id}/workspaces/{id}/model-providers/gateway/[^/]+/chat/completions",
);
/** The worker's long polls. */
const EXECUTION_CLAIM = route("/v[12]/tenants/{id}/runners/{id}/(?:leases|requests):claim");
/**
 * Backslashes are excluded because URL parsing turns them into slashes.
 */
const API_PATH = /^\/v[12]\/[^\\\r\n]*$/;

function fetcherFor(path: string, options: BridgeOptions): Fetch {
  if (EXECUTION_CONTROL.test(path)) return options.executionControlFetcher;
  if (MODEL_STREAM.test(path)) return options.modelStreamFetcher;
  return EXECUTION_CLAIM.test(path) ? options.executionClaimFetcher : options.fetcher;
}

function forwardedHeaders(request: IncomingMessage, keepsApproval: boolean): Headers {
  const headers = new Headers();
  // Repeated headers arrive as separate values and are appended one by one, so none is lost.
  for (const [name, values = []] of Object.entries(request.headersDistinct)) {
    const isDropped = DROPPED_FROM_REQUESTS.has(name) || /^(?:proxy|sec)-/.test(name);
    if (isDropped && !(keepsApproval && name === KELT_APPROVAL_HEADER)) continue;
    for (const value of values) headers.append(name, value);
  }
  return headers;
}

/** Streams the response: a slow client slows the upstream read, and one that leaves ends it. */
async function relay({ response, options, method, url, headers, body, signal }: ControlPlaneExchange) {
  // An empty body becomes undefined because fetch refuses any body on GET and HEAD. Redirects go
  // back to the client unfollowed.
  const upstream = await fetcherFor(url.pathname, options)(url, {
    method,
    headers,
    body: body.length > 0 ? body : undefined,
    cache: "no-store",
    credentials: "omit",
    redirect: "manual",
    signal,
  });
  // The upstream length goes too, since it may count encoded bytes while the client receives
  // decoded ones.
  const kept = [...upstream.headers].filter(([name]) => !DROPPED_FROM_RESPONSES.has(name));
  response.writeHead(upstream.status, Object.fromEntries(kept));
  if (!upstream.body) return void response.end();
  response.flushHeaders();
  // If the upstream breaks off, this rejects after the headers are sent, and the server then
  // destroys the connection.
  await pipeline(upstream.body, response);
}

function localRoute(target: string) {
  if (TASK_KELT.test(target)) return { handle: invokeTaskKelt, maxBodyBytes: 64 * 1024 };
  if (DOCUMENT_PAGES.test(target)) return { handle: renderTaskDocumentPages, maxBodyBytes: 36 * 1024 * 1024 };
  return undefined;
}

/**
 * Adds no credentials: the control plane checks each request's own bearer token. Nor does it request the
 * launch token, so that a host program from a previous launch can still finish its executions.
 */
export async function forwardRequest(
  request: IncomingMessage,
  response: ServerResponse,
  upstreamRoot: string,
  options: BridgeOptions,
): Promise<void> {
  const { method = "", url: target = "" } = request;
  // Checked again once resolved, because dot segments can lead out of the API.
  const url = API_PATH.test(target) ? new URL(target, upstreamRoot) : undefined;
  // For example, "/v1/%2e%2e/admin" passes the first check but resolves to "/admin" and fails
  // here.
  if (!ALLOWED_METHODS.has(method) || !url || !API_PATH.test(url.pathname)) {
    return respondJson(response, 400, { code: "DESKTOP_CONTROL_PLANE_BRIDGE_REQUEST_INVALID" });
  }
  if (!hasLoopbackHost(request)) return respond(response, 403);

  const gone = new AbortController();
  // "close" also follows a normal finish, so only an unfinished response aborts the work.
  response.once("close", () => response.writableFinished || gone.abort());
  // The limit belongs to the route, so it must be chosen before the body is read. A relayed body
  // has no limit and is held in memory whole.
  const { handle, maxBodyBytes } = localRoute(target) ?? { handle: relay, maxBodyBytes: Infinity };
  const body =
    method === "GET" || method === "HEAD" ? Buffer.alloc(0) : await readRequestBody(request, maxBodyBytes);
  // The approval header survives only for the Kelt tool and never goes upstream through relay.
  const headers = forwardedHeaders(request, handle === invokeTaskKelt);
  await handle({ request, response, options, method, url, headers, body, signal: gone.signal });
}
