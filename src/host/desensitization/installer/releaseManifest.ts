import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { targetUrl } from "./catalog.ts";
import { requireDesensitizationDownloadUrl, type DesensitizationDownloadPolicy } from "./downloadPolicy.ts";
import { requireValid, validateComponentRelease, type ComponentRelease } from "./records.ts";
import { request, requireAvailable } from "./requests.ts";

const MANIFEST_TIMEOUT_MS = 60_000;
const MAX_MANIFEST_BYTES = 2 ** 20;
const ENTITY_TAG = /^(?:W\/)?"[^"\r\n]*"$/;

export async function boundedResponse(response: Response, maximum: number): Promise<Uint8Array> {
  if (!response.body) throw new Error("DESENSITIZATION_RESPONSE_INVALID");
  return readResponseLimited(response, maximum, "DESENSITIZATION_RESPONSE_INVALID");
}

/** Fetches the release manifest, which is used where there is no signed catalog. */
export class ReleaseManifests {
  readonly #cache = new Map<string, { readonly etag: string; readonly release: ComponentRelease }>();
  readonly #policy: DesensitizationDownloadPolicy;
  readonly #hasBundledEngine: () => Promise<boolean>;

  constructor(policy: DesensitizationDownloadPolicy, hasBundledEngine: () => Promise<boolean>) {
    this.#policy = policy;
    this.#hasBundledEngine = hasBundledEngine;
  }

  async download(manifestUrl: string, signal?: AbortSignal): Promise<ComponentRelease> {
    const hasBundledEngine = await this.#hasBundledEngine();
    let url = targetUrl(manifestUrl);
    requireDesensitizationDownloadUrl(url, this.#policy);
    let response = await this.#request(url, signal);
    if (response.status === 404 && hasBundledEngine && url.endsWith("-v4.json")) {
      await response.body?.cancel();
      url = url.replace(/-v4\.json$/, "-v3.json");
      response = await this.#request(url, signal);
    }
    const cached = this.#cache.get(url);
    if (response.status === 304 && cached) {
      await response.body?.cancel();
      return validateComponentRelease(cached.release, true, this.#policy);
    }
    if (!response.ok) await requireAvailable(response);
    const body = await boundedResponse(response, MAX_MANIFEST_BYTES);
    const content: unknown = JSON.parse(Buffer.from(body).toString("utf8"));
    const schemaVersion = valueAt(content, "schemaVersion");
    requireValid(schemaVersion === 3 || (schemaVersion === 4 && hasBundledEngine));
    const release = validateComponentRelease(content, true, this.#policy);
    const etag = response.headers.get("ETag") ?? "";
    if (ENTITY_TAG.test(etag)) this.#cache.set(url, { etag, release });
    else this.#cache.delete(url);
    return release;
  }

  #request(url: string, signal?: AbortSignal): Promise<Response> {
    const etag = this.#cache.get(url)?.etag;
    return request(url, {
      timeoutMs: MANIFEST_TIMEOUT_MS,
      signal,
      ...(etag !== undefined && { headers: { "If-None-Match": etag } }),
    });
  }
}
