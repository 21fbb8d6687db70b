/*
 * Lets pages show remote pictures and recordings through addresses that exist only in this
 * process. `imageConfiguration` checks a configuration, remembers its remote address with the
 * access it was opened under, and hands out a local address in its place. `stream` later looks
 * that address up, fetches the content and passes on a reduced response. The access is verified
 * before the fetch and again after it, since the login can change in between.
 */
import { randomUUID } from "node:crypto";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { parseWebUrl } from "@corvane/client-sdk/documents/officeUrls.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { KnowledgeAccess } from "./scope.ts";

const LOCAL_ADDRESS = "cvn-file://knowledge-image/";
const TICKET = /^[\w-]{43}$/;
/**
 * Allows a path prefix before `/v1` and captures the ticket at the end, so that it can be compared
 * with the configuration's own.
 */
const CONTENT_PATH = /^(?:\/[\w.-]+)*\/v1\/knowledge-center\/office\/content\/([\w-]{43})$/;
/**
 * What a player needs to seek. Other headers of the remote response are not passed on.
 */
const COPIED_HEADERS = ["Content-Length", "Content-Range", "Accept-Ranges"];

interface RememberedMedia {
  readonly url: string;
  readonly access: KnowledgeAccess;
  readonly expires: number;
  readonly kind: "IMAGE" | "AUDIO" | "VIDEO";
}

const openFailed = () => new Error("documentOpenFailed");
const refuse = (status: number, headers?: Readonly<Record<string, string>>) =>
  new Response(null, { status, ...(headers && { headers }) });

function mediaKind({ provider, mediaKind: kind }: ValueRecord): RememberedMedia["kind"] {
  if (provider === "image") return "IMAGE";
  if (kind === "audio") return "AUDIO";
  if (kind === "video") return "VIDEO";
  throw openFailed();
}

function contentUrl({ frameUrl, ticket }: ValueRecord): string {
  const url = isString(frameUrl) ? parseWebUrl(frameUrl) : undefined;
  // The ticket in the path must be the one that the configuration names, and neither a query nor a
  // fragment may follow it.
  const isContent =
    url &&
    !url.search &&
    !url.hash &&
    isString(ticket) &&
    TICKET.test(ticket) &&
    CONTENT_PATH.exec(url.pathname)?.[1] === ticket;
  if (!isContent) throw openFailed();
  return url.href;
}

/** Pictures, sound and films that pages see under local addresses: neither ticket nor token leaves the host. */
export class KnowledgeMedia {
  readonly #remembered = new Map<string, RememberedMedia>();
  readonly #fetch: typeof fetch;
  readonly #now: () => number;

  constructor(fetchImpl: typeof fetch, now: () => number) {
    this.#fetch = fetchImpl;
    this.#now = now;
  }

  /** The configuration with a local address, if it is one of a picture or a recording. */
  imageConfiguration(configuration: unknown, access: KnowledgeAccess): unknown {
    if (!isRecord(configuration)) return configuration;
    const { provider, expiresAt } = configuration;
    if (provider !== "image" && provider !== "media") return configuration;
    const kind = mediaKind(configuration);
    const url = contentUrl(configuration);
    // A missing or non-numeric expiry becomes 0 and so counts as expired in the next check.
    const expires = Number.isFinite(expiresAt) ? Number(expiresAt) : 0;
    if (expires <= this.#now()) throw openFailed();
    // The only place where entries are removed. Until the next configuration is opened an expired
    // one may remain, which is why `stream` checks the time itself.
    for (const [address, entry] of this.#remembered) {
      const isCurrent = entry.access.sessionId === access.sessionId;
      if (entry.expires <= this.#now() || !isCurrent) this.#remembered.delete(address);
    }
    // Each opening gets an address of its own, even for the same document.
    const frameUrl = LOCAL_ADDRESS + randomUUID();
    this.#remembered.set(frameUrl, { url, access, expires, kind });
    return { ...configuration, frameUrl };
  }

  async stream(request: Request): Promise<Response> {
    // Matches the whole address; one with a query added isn't found.
    const entry = this.#remembered.get(request.url);
    const isRead = request.method === "GET" || request.method === "HEAD";
    if (!isRead || !entry || entry.expires <= this.#now()) return refuse(404);
    await entry.access.verify();
    const range = request.headers.get("Range");
    // Accepts a single range such as `bytes=7-` or `bytes=-2`. A list such as `bytes=0-1,4-5` is
    // refused before anything is fetched.
    if (range !== null && !/^bytes=\d*-\d*$/.test(range)) return refuse(416);
    // Tied to the page's request, so the transfer stops when the page gives up.
    const remote = await this.#fetch(entry.url, {
      method: request.method,
      ...(range !== null && { headers: { Range: range } }),
      cache: "no-store",
      redirect: "error",
      signal: request.signal,
    });
    try {
      await entry.access.verify();
      return await this.#answer(request, remote, entry);
    } catch (failure) {
      // Releases the connection of a response that nobody will read. A failure to cancel must not
      // hide the first one.
      await remote.body?.cancel().catch(() => undefined);
      throw failure;
    }
  }

  async #answer({ method }: Request, remote: Response, { kind }: RememberedMedia): Promise<Response> {
    if (remote.status === 416) {
      await remote.body?.cancel();
      return refuse(416, { "Content-Range": remote.headers.get("Content-Range") ?? "bytes */0" });
    }
    const mediaType = remote.headers.get("Content-Type") ?? "";
    if (!remote.ok || !isSafePreviewMediaType(kind, mediaType)) throw openFailed();
    const headers = new Headers({
      "Content-Type": mediaType,
      "Cache-Control": "no-store",
      "X-Content-Type-Options": "nosniff",
      "Content-Security-Policy": "default-src 'none'; sandbox",
    });
    for (const name of COPIED_HEADERS) {
      const value = remote.headers.get(name);
      if (value !== null) headers.set(name, value);
    }
    // Keeps the remote status, so a partial answer stays 206.
    return new Response(method === "HEAD" ? null : remote.body, { status: remote.status, headers });
  }
}
