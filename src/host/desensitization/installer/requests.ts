import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";

export interface BoundedRequest {
  readonly maxBytes: number;
  /** For the answer with its whole body. */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Never follows a redirect: it would lead past the download policy. */
export const request = (url: string, { timeoutMs, signal, headers = {} }: Omit<BoundedRequest, "maxBytes">) =>
  fetch(url, {
    redirect: "error",
    headers,
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  });

/** Fails for an answer that has nothing to give. */
export async function requireAvailable(response: Response): Promise<void> {
  if (response.ok && response.body) return;
  await response.body?.cancel();
  throw new Error("DESENSITIZATION_MANIFEST_UNAVAILABLE", {
    cause: Object.assign(new Error("HTTP_REQUEST_FAILED"), { code: `HTTP_${response.status}` }),
  });
}

export async function fetchBounded(url: string, options: BoundedRequest): Promise<Uint8Array> {
  const response = await request(url, options);
  await requireAvailable(response);
  return readResponseLimited(response, options.maxBytes, "DESENSITIZATION_MANIFEST_INVALID");
}
