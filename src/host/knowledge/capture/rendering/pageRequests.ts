import type { BrowserRequest, BrowserResponse } from "../../../../../platform/desktop-shell/index.ts";
import { captureFailure } from "../failure.ts";
import { captureUrl, withoutFragment } from "../network/addresses.ts";
import type { FetchedPage } from "../network/fetchPage.ts";
import { checkRobots, REDIRECTS } from "../network/robots.ts";
import type { SafeGet } from "../network/safeGet.ts";

const MAX_REQUEST_BYTES = 8 * 1024 * 1024;
const MAX_ALL_BYTES = 64 * 1024 * 1024;

const SERVED_TYPES = ["Script", "Stylesheet", "XHR", "Fetch"];
const RESPONSE_HEADERS = [
  "content-type",
  "content-security-policy",
  "x-content-type-options",
  "access-control-allow-origin",
];

/** Beside what the page may not contain, the sandbox denies it windows, downloads, dialogs and forms. */
const DOCUMENT_POLICY =
  "worker-src 'none'; object-src 'none'; frame-src 'none'; form-action 'none'; " +
  "sandbox allow-scripts allow-same-origin";

/** Answers what a rendered page asks for. It reaches the network only as the capture itself does. */
export class PageRequests {
  /** Whether the page lacks a script, style sheet or data. */
  isPartial = false;
  readonly #page: FetchedPage;
  readonly #url: URL;
  readonly #get: SafeGet;
  readonly #signal: AbortSignal;
  readonly #running = new Set<Promise<unknown>>();
  #isPageServed = false;
  #bytes = 0;

  constructor(page: FetchedPage, get: SafeGet, signal: AbortSignal) {
    this.#page = page;
    this.#url = withoutFragment(captureUrl(page.url));
    this.#get = get;
    this.#signal = signal;
  }

  async respond(request: BrowserRequest): Promise<BrowserResponse | undefined> {
    if (request.resourceType === "Document") return this.#document(request);
    if (!SERVED_TYPES.includes(request.resourceType)) return undefined;
    const fetching = this.#fetch(request);
    this.#running.add(fetching);
    try {
      return await fetching;
    } catch {
      this.isPartial = true;
      return undefined;
    } finally {
      this.#running.delete(fetching);
    }
  }

  get areRunning(): boolean {
    return this.#running.size > 0;
  }

  async settled(): Promise<void> {
    while (this.areRunning) await Promise.allSettled(this.#running);
  }

  /** The page itself, once. Wherever it wants to go from there, it stays. */
  #document({ url, method }: BrowserRequest): BrowserResponse | undefined {
    if (this.#isPageServed || method !== "GET" || withoutFragment(new URL(url)).href !== this.#url.href)
      return undefined;
    this.#isPageServed = true;
    return {
      status: 200,
      headers: [
        ["content-type", "text/html; charset=utf-8"],
        ["content-security-policy", DOCUMENT_POLICY],
      ],
      body: Buffer.from(this.#page.html),
    };
  }

  async #fetch({ url: address, method }: BrowserRequest): Promise<BrowserResponse> {
    const url = captureUrl(address, this.#url);
    if (method !== "GET") throw captureFailure("sourceAddressDenied");
    await checkRobots(url, this.#signal, this.#get);
    const { status, headers, body } = await this.#get(url, MAX_REQUEST_BYTES, this.#signal, {
      onBytes: (length) => {
        this.#bytes += length;
        if (this.#bytes > MAX_ALL_BYTES) throw captureFailure("sourceTooLarge");
      },
    });
    if (status === 401 || status === 403) throw captureFailure("sourceAccessDenied");
    const passed = RESPONSE_HEADERS.flatMap((name): [string, string][] => {
      const value = headers[name];
      return typeof value === "string" ? [[name, value]] : [];
    });
    if (REDIRECTS.includes(status)) passed.push(["location", captureUrl(headers.location, url).href]);
    return { status, headers: passed, body };
  }
}
