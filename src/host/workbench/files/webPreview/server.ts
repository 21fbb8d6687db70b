/*
 * Turns an entry file into a temporary URL and answers the requests made under it. Creating a URL
 * stores a grant under a random token, and that token becomes the host name, so each request finds
 * its grant through the Host header. A request passes the checks for method, host, grant and
 * identity before a file is located, and the identity is checked once more before bytes are sent.
 * The listening server starts with the first URL and is shared by all grants.
 */
import { randomUUID } from "node:crypto";
import { open, readFile, realpath } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { decodePage, pageEncodingOf } from "@corvane/client-sdk/text/decodePage.ts";
import { textEncodingOf } from "@corvane/client-sdk/text/encoding.ts";
import {
  currentWorkbenchAccess,
  withoutWorkbenchAccess,
  type WorkbenchAccessContext,
} from "../../../../main/identity/ownerAccess.ts";
import { isInside } from "../../../files/containment.ts";
import { openLoopbackServer, type LoopbackServer } from "../../../network/loopbackServer.ts";
import { withWorkbenchDirectoryAccess } from "../directoryAccess.ts";
import { findPreviewAsset, previewHeaders, type PreviewAsset } from "./assets.ts";

const PREVIEW_TTL_MS = 30 * 60_000;
const MAX_PREVIEW_GRANTS = 32;
/**
 * Texts up to this size are read into memory to detect their encoding, and larger files are not
 * searched for links.
 */
const MAX_PAGE_BYTES = 8 * 1024 * 1024;
const HOST_SUFFIX = ".localhost";

interface Grant {
  /**
   * Passed to withWorkbenchDirectoryAccess around each lookup and read of the grant's files.
   */
  readonly bookmark: string;
  /** The real directory of the entry file: nothing outside it is served. */
  readonly root: string;
  readonly entryName: string;
  readonly expiresAt: number;
  /**
   * The access under which the URL was created, or undefined if there was none. Requests are later
   * measured against it.
   */
  readonly access: WorkbenchAccessContext | undefined;
}

/**
 * A malformed escape makes decodeURIComponent throw; the address is then used as it stands.
 */
function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** Fails when nobody is signed in. */
export type PreviewIdentityLoader = () => Promise<{
  readonly actorId: string;
  readonly loginSessionId: string;
  readonly workspaces: readonly { readonly id: string; readonly tenantId: string }[];
}>;

/**
 * Once headers are out the status can't change, so the connection is cut and the client sees an
 * incomplete response instead of a seemingly complete one.
 */
function sendError(response: ServerResponse, status: number): void {
  if (response.headersSent) return void response.destroy();
  response.writeHead(status, {
    "Cache-Control": "private, no-store",
    "Content-Security-Policy": "default-src 'none'",
    "Content-Type": "text/plain; charset=utf-8",
    "X-Content-Type-Options": "nosniff",
  });
  response.end("Preview unavailable");
}

async function sendAsset(response: ServerResponse, { file, mediaType, size }: PreviewAsset): Promise<void> {
  // Closes the file however the function ends, which is why the stream below is told not to close
  // it.
  await using handle = await open(file);
  const isText = mediaType.startsWith("text/");
  // The whole text is read because its encoding is judged from its bytes. The announced length is
  // that of the bytes read, not the earlier `size`, as the file may have changed since. Larger
  // texts are streamed and declared as UTF-8.
  if (isText && size <= MAX_PAGE_BYTES) {
    const text = await handle.readFile();
    const encoding = mediaType === "text/html" ? pageEncodingOf(text) : textEncodingOf(text);
    response.writeHead(200, previewHeaders(`${mediaType}; charset=${encoding}`, text.length));
    return void response.end(response.req.method === "HEAD" ? undefined : text);
  }
  response.writeHead(200, previewHeaders(isText ? `${mediaType}; charset=utf-8` : mediaType, size));
  // An empty file must end here, because the stream's `end` is inclusive: 10 bytes are read as 0
  // to 9, and 0 bytes would need an end of -1.
  if (response.req.method === "HEAD" || size === 0) return void response.end();
  // The agent may still be writing: never send more than was announced.
  await pipeline(handle.createReadStream({ end: size - 1, autoClose: false }), response);
}

/**
 * Serves generated web pages, each under a short-lived host name of its own. A page thus runs in its own
 * origin, apart from the application and from other previews, and never sees the user's paths.
 */
export class ShellWorkbenchWebPreviewServer {
  readonly #loadIdentity: PreviewIdentityLoader | undefined;
  /** By token, oldest first. */
  readonly #grants = new Map<string, Grant>();
  #server: Promise<LoopbackServer> | undefined;
  #port: string | undefined;

  constructor(loadIdentity?: PreviewIdentityLoader) {
    this.#loadIdentity = loadIdentity;
  }

  /**
   * Both paths are resolved, so an entry that is a link to a file outside its own folder is
   * refused. Nothing is awaited between the sweep and the insertion, so parallel calls can't
   * exceed the limit together.
   */
  async createUrl(bookmark: string, entryPath: string): Promise<string> {
    const [root, entry] = await Promise.all([realpath(path.dirname(entryPath)), realpath(entryPath)]);
    if (!isInside(root, entry)) throw new Error("WORKBENCH_WEB_PREVIEW_SCOPE_DENIED");
    const now = Date.now();
    for (const [token, { expiresAt }] of this.#grants) {
      // A Map iterates in insertion order, so expired grants go and, when 32 are still held, the
      // oldest goes too. That brings the size to 31, after which only expired ones are removed.
      if (expiresAt <= now || this.#grants.size >= MAX_PREVIEW_GRANTS) this.#grants.delete(token);
    }
    const token = randomUUID();
    const entryName = path.basename(entry);
    const access = currentWorkbenchAccess();
    this.#grants.set(token, { bookmark, root, entryName, expiresAt: now + PREVIEW_TTL_MS, access });
    // The port is known only once the server listens, so the URL can't be built earlier.
    await this.#ensureStarted();
    return `http://${token}${HOST_SUFFIX}:${this.#port}/${encodeURIComponent(entryName)}`;
  }

  /** Whether this server issued the address, and it is still valid. */
  isAllowedUrl(input: string): boolean {
    const url = URL.parse(input);
    // Unparsable input gives null and fails the protocol test. User names and passwords are
    // refused because issued URLs have none.
    if (url?.protocol !== "http:" || url.port !== this.#port || url.username || url.password) return false;
    return url.hostname.endsWith(HOST_SUFFIX) && this.#liveGrant(url.hostname) !== undefined;
  }

  /**
   * Whether a link of a page may be opened unasked: not if one of this server's pages leads to an address that
   * doesn't stand in its file.
   */
  async mayLeadTo(page: string, address: string): Promise<boolean> {
    const url = URL.parse(page);
    if (!url?.hostname.endsWith(HOST_SUFFIX) || url.port !== this.#port) return true;
    const grant = this.#liveGrant(url.hostname);
    if (!grant) return false;
    // An empty path stands for the entry page, as it does when a request is served.
    const requested = decoded(url.pathname.slice(1)) || grant.entryName;
    const text = await withWorkbenchDirectoryAccess(grant.bookmark, async () => {
      const asset = await findPreviewAsset(grant.root, requested, grant.entryName);
      const isPage = typeof asset === "object" && asset.size <= MAX_PAGE_BYTES;
      // Links in HTML write "&" as "&amp;". A missing or oversized file counts as empty text, so
      // no address is found in it.
      return isPage ? (decodePage(await readFile(asset.file)) ?? "").replaceAll("&amp;", "&") : "";
    });
    return [address, address.replace(/\/$/, ""), decoded(address)].some((each) => text.includes(each));
  }

  /**
   * Waits for a start in progress so that this server is closed too; a failed start leaves nothing
   * to close. With the port cleared, isAllowedUrl refuses the addresses issued before.
   */
  async close(): Promise<void> {
    const server = await this.#server?.catch(() => undefined);
    this.#server = undefined;
    this.#port = undefined;
    await server?.close();
  }

  async #ensureStarted(): Promise<void> {
    // Parallel calls share one start. A failure clears the field, so the next call tries again
    // instead of receiving the old error.
    this.#server ??= this.#listen().catch((error: unknown) => {
      this.#server = undefined;
      throw error;
    });
    await this.#server;
  }

  async #listen(): Promise<LoopbackServer> {
    const server = await openLoopbackServer((request, response) => {
      // Whatever a handler throws, such as for a broken escape in the path, is answered with 400.
      this.#handle(request, response).catch(() => sendError(response, 400));
    }, "WORKBENCH_WEB_PREVIEW_START_FAILED");
    // An open preview server alone must not keep the process running.
    server.unref();
    this.#port = new URL(server.baseUrl).port;
    return server;
  }

  /**
   * Expects a name that ends in the suffix, which callers check first, since it cuts off that many
   * characters unseen. An expired grant is removed as it is found.
   */
  #liveGrant(hostname: string): Grant | undefined {
    const token = hostname.slice(0, -HOST_SUFFIX.length);
    const grant = this.#grants.get(token);
    if (grant && grant.expiresAt > Date.now()) return grant;
    this.#grants.delete(token);
    return undefined;
  }

  async #handle({ method, headers, url = "/" }: IncomingMessage, response: ServerResponse): Promise<void> {
    if (method !== "GET" && method !== "HEAD") return sendError(response, 405);
    // A request without a Host header gets the name "invalid", which lacks the suffix and so ends
    // in 404.
    const { hostname } = new URL(`http://${headers.host ?? "invalid"}`);
    if (!hostname.endsWith(HOST_SUFFIX)) return sendError(response, 404);
    const grant = this.#liveGrant(hostname);
    if (!grant) return sendError(response, 410);
    if (!(await this.#authorize(grant))) return sendError(response, 403);

    // Not through URL, which would resolve ".." before the path rule sees it.
    const requested = decodeURIComponent(url.replace(/^\/|\?.*/g, "")) || grant.entryName;
    // Only requests that accept HTML fall back to the entry page. A missing script or image gets a
    // 404 instead of a page it can't use.
    const fallback = headers.accept?.includes("text/html") ? grant.entryName : undefined;
    await withWorkbenchDirectoryAccess(grant.bookmark, async () => {
      const asset = await findPreviewAsset(grant.root, requested, fallback);
      if (typeof asset === "number") return sendError(response, asset);
      // The user may have signed out during the waits above.
      if (!(await this.#authorize(grant))) return sendError(response, 403);
      await sendAsset(response, asset).catch(() => sendError(response, 500));
    });
  }

  async #authorize({ access }: Grant): Promise<boolean> {
    // With neither a loader nor a stored access there is no identity to compare, and the request
    // passes. If just one of them exists, it is refused.
    if (!this.#loadIdentity || !access) return !this.#loadIdentity && !access;
    // Requests inherit the context of whoever started the server, which says nothing of who is signed in.
    const identity = await withoutWorkbenchAccess(this.#loadIdentity).catch(() => undefined);
    // Actor, login session and membership of the workspace in the same tenant must all still
    // match. A failed identity load leaves undefined, which matches no actor.
    const { actorId, tenantId, workspaceId } = access.owner;
    return (
      identity?.actorId === actorId &&
      identity.loginSessionId === access.loginSessionId &&
      identity.workspaces.some((workspace) => workspace.id === workspaceId && workspace.tenantId === tenantId)
    );
  }
}
