import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import type { DevToolsSession } from "../browser/devtools.ts";
import type { ShellSchemes } from "../interface.ts";
import { SchemeAddresses, type SchemeNames } from "./schemeAddresses.ts";

type Handler = Parameters<ShellSchemes["handle"]>[1];

/** What the browser adds for its own connection to the road, and the application must not see. */
const hiddenHeaders = /^(?:host|connection|referer|sec-.*|access-control-request-private-network)$/;

/** Serves the application's own URL schemes to its pages. */
export class PageSchemes implements ShellSchemes {
  addresses: SchemeAddresses;
  readonly #pageOrigin: string;
  /** By secret: settles when the page that was given it has been let in. */
  readonly #secrets = new Map<string, PromiseWithResolvers<void>>();
  /** The host's own, for what the browser asks it about. */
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

  /** For one document. Any program can ask for it: what stands there is good once its page was let in. */
  namesForPage(): SchemeNames {
    return this.#names(this.#createSecret());
  }

  /** The page with this secret has been let in. */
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

  /** Sends what the page and its frames ask of the schemes to the road's server. */
  attach(session: DevToolsSession): void {
    session.on("Fetch.requestPaused", ({ requestId, request }) => {
      const location = this.addresses.toLoopback(request.url, true);
      const responseHeaders = [{ name: "location", value: location }];
      if (location === request.url) session.tell("Fetch.failRequest", { requestId, errorReason: "Failed" });
      else session.tell("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders });
    });
    // The frames of the page itself are led by its own script; these stand in other documents.
    session.on("Page.frameRequestedNavigation", ({ frameId, url }) => {
      const location = this.addresses.toLoopback(url);
      if (location !== url) session.tell("Page.navigate", { frameId, url: location });
    });
    session.on("Target.attachedToTarget", ({ sessionId }) => this.attach(session.below(sessionId)));
    const patterns = [...this.#handlers.keys()].map((scheme) => ({ urlPattern: `${scheme}://*` }));
    if (patterns.length > 0) session.tell("Fetch.enable", { patterns });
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
    if (fromPage && this.#answerPreflight(request, response)) return;
    const gone = new AbortController();
    response.on("close", () => response.writableFinished || gone.abort());
    const answer = await handler(readRequest(request, url, fromPage, gone.signal));
    const headers = new Headers(answer.headers);
    // Whoever hands on an answer from elsewhere has its body unpacked already.
    if (headers.has("content-encoding")) {
      headers.delete("content-encoding");
      headers.delete("content-length");
    }
    response.setHeaders(headers);
    if (fromPage) this.#allowPage(response, [...headers.keys()]);
    response.writeHead(answer.status);
    if (answer.body) await pipeline(Readable.fromWeb(answer.body as ReadableStream), response);
    else response.end();
  }

  /** The application's own pages may ask anything and read all of the answer. */
  #allowPage(response: ServerResponse, readable: readonly string[]): void {
    response.setHeader("access-control-allow-origin", this.#pageOrigin);
    response.setHeader("access-control-allow-credentials", "true");
    response.setHeader("access-control-expose-headers", readable.join(", "));
  }

  #answerPreflight({ method, headers }: IncomingMessage, response: ServerResponse): boolean {
    const wanted = headers["access-control-request-method"];
    if (method !== "OPTIONS" || wanted === undefined) return false;
    this.#allowPage(response, []);
    response.setHeader("access-control-allow-methods", wanted);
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
