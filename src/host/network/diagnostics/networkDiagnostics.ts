/*
 * Each wrapped request gets a record, filed under a one-time address, and the redacted copy is
 * published before the real send starts. When that send settles, `#complete` builds a masked
 * answer and resolves the record's promise, on which `handle` waits if the page's replay came
 * first. The replay and the outcome may therefore arrive in either order. A record leaves the map
 * only through `#remove`, which also settles its promise, so a waiting replay ends with 410 when
 * the record expires or is cleared.
 */
import { randomUUID } from "node:crypto";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { DESKTOP_NETWORK_DIAGNOSTIC_SCHEME } from "../../../shared/ipc/channels.ts";
import type { Fetch } from "../proxiedFetch.ts";
import {
  MASKED_BODY,
  previewBody,
  previewHeaders,
  previewResponse,
  sanitizeUrl,
  sensitivePath,
} from "./sanitize.ts";

/**
 * With this many records waiting, a further request is still sent, but no copy of it is published.
 */
const MAX_PENDING = 100;
const RETENTION_MS = 60_000;
const METHODS = new Set(["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE", "OPTIONS"]);
/**
 * `new Response` throws when one of these statuses is given a body.
 */
const STATUSES_WITHOUT_BODY = new Set([204, 205, 304]);
const COPY_MARK = { "x-corvane-diagnostic": "main-process-copy" };

export interface NetworkDiagnosticRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string;
}

interface NetworkDiagnosticRecord {
  readonly request: NetworkDiagnosticRequest;
  readonly hidesResponse: boolean;
  readonly response: PromiseWithResolvers<Response>;
  readonly timer: NodeJS.Timeout;
  readonly bodyRead: AbortController;
  claimed: boolean;
}

const empty = (status: number, headers?: Record<string, string>) => new Response(null, { status, headers });

/**
 * The developer tools show only a page's own requests. So each host request is published as a redacted
 * copy, which the page replays against `handle`. Nothing here changes or fails the real request.
 */
export class DesktopNetworkDiagnostics {
  readonly #active: () => boolean;
  readonly #publish: (request: NetworkDiagnosticRequest) => void;
  readonly #pending = new Map<string, NetworkDiagnosticRecord>();

  constructor(active: () => boolean, publish: (request: NetworkDiagnosticRequest) => void) {
    this.#active = active;
    this.#publish = publish;
  }

  wrap(send: Fetch): Fetch {
    return (input, init) => {
      const record = this.#begin(input, init);
      if (!record) return send(input, init);
      const started = performance.now();
      const finish = (response?: Response, error?: unknown) =>
        void this.#complete(record, started, response, error).catch(() => this.#remove(record));
      try {
        const result = send(input, init);
        // This handler is attached before the caller gets the promise, so it runs first.
        // `#complete` reaches the clone in `previewResponse` without waiting, while the body is
        // still unread.
        result.then(finish, (error: unknown) => finish(undefined, error));
        return result;
      } catch (error) {
        finish(undefined, error);
        throw error;
      }
    };
  }

  /** Serves each copy at most once, and only to the application's own pages. */
  async handle({ url, method, headers }: Request): Promise<Response> {
    const record = this.#pending.get(url);
    const origin = headers.get("origin") ?? "null";
    if (!this.#active() || !record || record.claimed || (origin !== "file://" && origin !== "null"))
      return empty(404);
    const { request } = record;
    // The copy's custom headers make the browser ask for permission first. Answering that leaves
    // the record unclaimed, so the replay that follows still finds it.
    if (method === "OPTIONS" && headers.get("access-control-request-method") === request.method) {
      return empty(204, {
        "access-control-allow-origin": origin,
        "access-control-allow-methods": request.method,
        "access-control-allow-headers": Object.keys(request.headers).join(", "),
      });
    }
    if (method !== request.method) return empty(404);
    // Set before the wait, so a second replay gets 404 even while the first is still waiting for
    // the outcome.
    record.claimed = true;
    const copy = await record.response.promise;
    // The record may have been removed, or the tools closed, during the wait.
    const answer = this.#isLive(record) ? copy : empty(410);
    answer.headers.set("access-control-allow-origin", origin);
    this.#remove(record);
    return answer;
  }

  clear(): void {
    for (const record of this.#pending.values()) this.#remove(record);
  }

  #isLive({ request }: NetworkDiagnosticRecord): boolean {
    return this.#pending.has(request.url) && this.#active();
  }

  /**
   * Can run twice for one record: a promise that is already resolved keeps its first answer. The
   * abort ends a body preview that is still being read.
   */
  #remove({ request, timer, bodyRead, response }: NetworkDiagnosticRecord): void {
    this.#pending.delete(request.url);
    clearTimeout(timer);
    bodyRead.abort();
    response.resolve(empty(410));
  }

  #begin(...[input, init]: Parameters<Fetch>): NetworkDiagnosticRecord | undefined {
    // Declared outside the `try` so that a record already in the map is taken out again if
    // publishing throws.
    let record: NetworkDiagnosticRecord | undefined;
    try {
      if (!this.#active() || this.#pending.size >= MAX_PENDING) return undefined;
      const given = input instanceof Request ? input : undefined;
      const url = new URL(given?.url ?? (input as string | URL));
      const method = (init?.method ?? given?.method ?? "GET").toUpperCase();
      if (!/^https?:$/.test(url.protocol) || !METHODS.has(method)) return undefined;
      const headers = previewHeaders(new Headers(init?.headers ?? given?.headers));
      const { href, host, pathname, search } = sanitizeUrl(url);
      // The body of a `Request` is a stream. `previewBody` doesn't read it, so the real send still
      // can.
      const body = method === "GET" || method === "HEAD" ? null : (init?.body ?? given?.body ?? null);
      const request = {
        url: `${DESKTOP_NETWORK_DIAGNOSTIC_SCHEME}://${randomUUID()}/${host}${pathname}${search}`,
        method,
        headers: {
          ...headers,
          ...COPY_MARK,
          "content-type": "application/json",
          "x-corvane-original-url": href,
          ...(headers["content-type"] && { "x-corvane-upstream-content-type": headers["content-type"] }),
        },
        ...(body !== null && { body: previewBody(body, sensitivePath.test(url.pathname)) }),
      };
      record = {
        request,
        hidesResponse: sensitivePath.test(pathname),
        response: Promise.withResolvers(),
        timer: setTimeout(() => record && this.#remove(record), RETENTION_MS).unref(),
        bodyRead: new AbortController(),
        claimed: false,
      };
      // Filed before it is published, so that even an immediate replay finds it.
      this.#pending.set(request.url, record);
      this.#publish(request);
      return record;
    } catch {
      if (record) this.#remove(record);
      return undefined;
    }
  }

  async #complete(
    record: NetworkDiagnosticRecord,
    started: number,
    response: Response | undefined,
    error: unknown,
  ): Promise<void> {
    if (!this.#isLive(record)) return this.#remove(record);
    const headers = new Headers({
      ...COPY_MARK,
      "content-type": "application/json; charset=utf-8",
      "cache-control": "no-store",
      "access-control-allow-origin": "null",
      "x-corvane-upstream-duration-ms": (performance.now() - started).toFixed(1),
    });
    let body: string | undefined;
    if (response) {
      const upstream = { ...previewHeaders(response.headers), status: String(response.status) };
      for (const [name, value] of Object.entries(upstream)) headers.set(`x-corvane-upstream-${name}`, value);
      body = record.hidesResponse ? MASKED_BODY : await previewResponse(response, record.bodyRead.signal);
    } else {
      const code = failureField(error, "name") === "AbortError" ? "ABORTED" : "FETCH_FAILED";
      headers.set("x-corvane-upstream-error", code);
      body = JSON.stringify({ error: code });
    }
    // Reading the preview can take seconds, in which the record may have been removed.
    if (!this.#isLive(record)) return this.#remove(record);
    // `new Response` accepts only 200 to 599, so a failed request, or a response with status 0, is
    // shown as 502. The upstream status header keeps the real number.
    const status = response && response.status >= 200 ? response.status : 502;
    const hasBody = record.request.method !== "HEAD" && !STATUSES_WITHOUT_BODY.has(status);
    record.response.resolve(new Response(hasBody ? body : null, { status, headers }));
  }
}
