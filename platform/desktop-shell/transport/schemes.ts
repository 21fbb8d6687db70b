import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import type { DevToolsSession } from "../browser/devtools.ts";
import type { ShellSchemes } from "../interface.ts";
import { SchemeAddresses, type SchemeNames } from "./schemeAddresses.ts";

type Handler = Parameters<ShellSchemes["handle"]>[1];

/** Headers that the browser adds for its connection to the transport, hidden from the application. */
const hiddenHeaders = /^(?:host|connection|referer|sec-.*|access-control-request-private-network)$/;

/** Serves the application's own URL schemes to its pages. */
export class PageSchemes implements ShellSchemes {
  addresses: SchemeAddresses;
  readonly #pageOrigin: string;
  /** By secret: resolves when the page that received it has been admitted. */
  readonly #secrets = new Map<string, PromiseWithResolvers<void>>();
  /** The host's own secret, for requests that the browser intercepts. */
  readonly #secret = this.#createSecret();
  readonly #handlers = new Map<string, Handler>();

  constructor(pageOrigin: string) {
    this.#pageOrigin = pageOrigin;
    this.admit(this.#secret);
    this.addresses = new SchemeAddresses(this.#names(this.#secret));
  }

  handle(scheme: string, handler: Handler): void {
    this.#handlers.set(scheme, handler);
    this.addresses = new SchemeAddresses(this.#names(this.#secret));
  }

  /** For one document. Any program can fetch it, so the secret is valid only once its page is admitted. */
  namesForPage(): SchemeNames {
    return this.#names(this.#createSecret());
  }

  /** The page with this secret has been admitted. */
  admit(secret: string): void {
    this.#secrets.get(secret)?.resolve();
  }

  #names(secret: string): SchemeNames {
    return { schemes: [...this.#handlers.keys()], secret };
  }

  #createSecret(): string {
    const secret = randomBytes(16).toString("hex");
    this.#secrets.set(secret, Promise.withResolvers());
    return secret;
  }

  /** Redirects the scheme requests of the page and its frames to the transport's server. */
  attach(session: DevToolsSession): void {
    session.on("Fetch.requestPaused", ({ requestId, request }) => {
      const location = this.addresses.toLoopback(request.url, true);
      const responseHeaders = [{ name: "location", value: location }];
      if (location === request.url) session.post("Fetch.failRequest", { requestId, errorReason: "Failed" });
      else session.post("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders });
    });
    // The page's own frames are rewritten by its script; these belong to other documents.
    session.on("Page.frameRequestedNavigation", ({ frameId, url }) => {
      const location = this.addresses.toLoopback(url);
      if (location !== url) session.post("Page.navigate", { frameId, url: location });
    });
    session.on("Target.attachedToTarget", ({ sessionId }) => this.attach(session.below(sessionId)));
    const patterns = [...this.#handlers.keys()].map((scheme) => ({ urlPattern: `${scheme}://*` }));
    if (patterns.length > 0) session.post("Fetch.enable", { patterns });
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { host = "" } = request.headers;
    const url = this.addresses.fromLoopback(`http://${host}${request.url}`);
    const handler = this.#handlers.get(url.slice(0, url.indexOf(":")));
    const page = this.#secrets.get(host.split(".").at(-4) ?? "");
    if (!handler || !page) {
      response.writeHead(404).end();
      return;
    }
    await page.promise;
    const fromPage = request.headers.origin === this.#pageOrigin;
    if (fromPage && this.#handlePreflight(request, response)) return;
    const disconnect = new AbortController();
    response.on("close", () => response.writableFinished || disconnect.abort());
    const result = await handler(readRequest(request, url, fromPage, disconnect.signal));
    const headers = new Headers(result.headers);
    // The body of a forwarded response is already decompressed.
    if (headers.has("content-encoding")) {
      headers.delete("content-encoding");
      headers.delete("content-length");
    }
    response.setHeaders(headers);
    if (fromPage) this.#allowPage(response, [...headers.keys()]);
    response.writeHead(result.status);
    if (result.body) await pipeline(Readable.fromWeb(result.body as ReadableStream), response);
    else response.end();
  }

  /** The application's own pages may send any request and read the whole response. */
  #allowPage(response: ServerResponse, readable: readonly string[]): void {
    response.setHeader("access-control-allow-origin", this.#pageOrigin);
    response.setHeader("access-control-allow-credentials", "true");
    response.setHeader("access-control-expose-headers", readable.join(", "));
  }

  #handlePreflight({ method, headers }: IncomingMessage, response: ServerResponse): boolean {
    const requestedMethod = headers["access-control-request-method"];
    if (method !== "OPTIONS" || requestedMethod === undefined) return false;
    this.#allowPage(response, []);
    response.setHeader("access-control-allow-methods", requestedMethod);
    response.setHeader("access-control-allow-headers", headers["access-control-request-headers"] ?? "");
    response.writeHead(204).end();
    return true;
  }
}

/** As the page meant it; a page on a scheme of its own would have sent the origin "null". */
function readRequest(request: IncomingMessage, url: string, fromPage: boolean, signal: AbortSignal): Request {
  const { method = "GET" } = request;
  const headers = new Headers();
  for (const [name, value] of Object.entries(request.headers)) {
    if (!hiddenHeaders.test(name)) headers.set(name, String(value));
  }
  if (fromPage) headers.set("origin", "null");
  const body = method === "GET" || method === "HEAD" ? null : (Readable.toWeb(request) as ReadableStream);
  return new Request(url, { method, headers, signal, body, duplex: "half" });
}
