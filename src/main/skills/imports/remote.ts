/*
 * Fetches small files and JSON from a fixed set of hosts, with limits on time, size and redirects.
 * Addresses are checked before the first request and again at each redirect, and the token is
 * decided anew for each request from its host. If the raw-content host can't be reached, the same
 * file is tried once on the mirror. The plain fetch is handed out too, for callers that apply
 * their own checks and limits.
 */
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { SKILL_IMPORT_HOSTS as HOSTS } from "@corvane/client-sdk/skills/importSources.ts";

export const REMOTE_NOT_FOUND = "DESKTOP_SKILL_REMOTE_NOT_FOUND";
export const REMOTE_TIMEOUT_MS = 15_000;
export const USER_AGENT = "Corvane-Skill-Importer";

const URL_DENIED = "DESKTOP_SKILL_IMPORT_URL_DENIED";
const MAX_REMOTE_FILE_BYTES = 1_048_576;
const MAX_REDIRECTS = 10;
/**
 * Other 3xx answers aren't followed; they fail as unsuccessful responses.
 */
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
const ALLOWED_HOSTS = [HOSTS.clawHub, HOSTS.githubApi, HOSTS.mirrorApi, HOSTS.githubRaw, HOSTS.mirror];
const TOKEN_HOSTS: readonly string[] = [HOSTS.githubApi, HOSTS.githubRaw];
/** Read from the text: parsing drops a port that is the scheme's default. */
const EXPLICIT_PORT = /^(?:\w+:)?\/\/[^/?#]*:\d*(?:[/?#]|$)/;

export function validateImportUrl(address: string, hosts: readonly string[], base?: URL): URL {
  const url = URL.parse(address, base?.href);
  const isAllowed =
    url?.protocol === "https:" &&
    !url.username &&
    !url.password &&
    !url.port &&
    !EXPLICIT_PORT.test(address) &&
    hosts.includes(url.hostname);
  if (!isAllowed) throw new Error(URL_DENIED);
  return url;
}

/**
 * An unread body can hold its connection open, so it is cancelled. A failure to cancel is ignored,
 * as the caller is about to report something else or move on.
 */
export function discard(response: Response): void {
  void response.body?.cancel().catch(() => undefined);
}

export function requireSuccess(response: Response): void {
  if (response.ok) return;
  discard(response);
  throw new Error(`DESKTOP_SKILL_DOWNLOAD_HTTP_${response.status}`);
}

/**
 * Empty segments are dropped, so "/acme//tools/" gives "acme" and "tools". Percent escapes are
 * left as they are.
 */
export const pathSegments = ({ pathname }: URL): string[] => pathname.split("/").filter(Boolean);

/** The same file of a repository on the mirror, for networks that don't reach the raw-content host. */
function mirrorOf(url: URL): URL | undefined {
  const [owner, repository, ref, ...path] = pathSegments(url);
  if (url.hostname !== HOSTS.githubRaw || path.length === 0) return undefined;
  // "/acme/tools/dev/a%20b.py" becomes "/gh/acme/tools@dev/a%20b.py". The segments are still
  // encoded, and encoding them again would break them.
  return new URL(`https://${HOSTS.mirror}/gh/${owner}/${repository}@${ref}/${path.join("/")}`);
}

/** Small GET requests to the known skill sources. */
export function createRemote(fetchImpl: typeof fetch, githubToken: string | undefined) {
  // A token of nothing but spaces becomes empty, and then no Authorization header is sent.
  const token = githubToken?.trim();

  function send(url: URL, signal: AbortSignal): Promise<Response> {
    const headers = {
      Accept: "text/markdown,text/plain,application/json,application/yaml",
      "User-Agent": USER_AGENT,
      ...(token && TOKEN_HOSTS.includes(url.hostname) && { Authorization: `Bearer ${token}` }),
    };
    // Redirects are returned instead of followed, which gives the loop below the chance to check
    // each target.
    return fetchImpl(url.href, { headers, signal, redirect: "manual" });
  }

  async function fetchLimited(address: string): Promise<Uint8Array> {
    let url = validateImportUrl(address, ALLOWED_HOSTS);
    let signal = AbortSignal.timeout(REMOTE_TIMEOUT_MS);
    // Only a request that fails outright gets here; an error status is a normal response and
    // doesn't lead to the mirror. The first signal may be the very thing that expired, so the
    // mirror gets a fresh one.
    let response = await send(url, signal).catch((failure: unknown) => {
      const mirror = mirrorOf(url);
      if (!mirror) throw failure;
      url = mirror;
      signal = AbortSignal.timeout(REMOTE_TIMEOUT_MS);
      return send(url, signal);
    });
    // Each hop is checked before it is requested.
    for (let hops = 0; REDIRECT_STATUSES.has(response.status) && hops < MAX_REDIRECTS; hops += 1) {
      discard(response);
      url = validateImportUrl(response.headers.get("location") ?? "", ALLOWED_HOSTS, url);
      // The hops share one signal, so a chain of redirects gets no extra time. After ten hops a
      // further redirect leaves the loop and fails below, for example as "DOWNLOAD_HTTP_302".
      response = await send(url, signal);
    }
    // A missing file has its own error because the search through a repository's folders goes on
    // after it.
    if (response.status === 404) {
      discard(response);
      throw new Error(REMOTE_NOT_FOUND);
    }
    requireSuccess(response);
    return readResponseLimited(response, MAX_REMOTE_FILE_BYTES, "DESKTOP_SKILL_REMOTE_FILE_TOO_LARGE");
  }

  async function fetchJson(address: string): Promise<unknown> {
    // JSON is held to the same 1 MiB limit, so a very long file list fails here like any oversized
    // file.
    const text = new TextDecoder().decode(await fetchLimited(address));
    try {
      return JSON.parse(text);
    } catch (cause) {
      throw new Error("DESKTOP_SKILL_REMOTE_RESPONSE_INVALID", { cause });
    }
  }

  return { fetchImpl, fetchLimited, fetchJson };
}

export type Remote = ReturnType<typeof createRemote>;
