/*
 * Turns addresses, headers and bodies into previews with secrets masked. Text passes through
 * `redactSecrets`, and addresses found inside it are cleaned by `sanitizeUrl`. JSON is walked
 * value by value, and a body that can't be shown becomes a JSON string with the reason, so a
 * preview body is always valid JSON.
 */
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";

const REDACTED = "[REDACTED]";
const MAX_BODY_BYTES = 64 * 1024;
const MAX_DEPTH = 20;
const MAX_HEADER_LENGTH = 1024;
const BODY_READ_MS = 2000;

const safeHeaders = new Set(["accept", "content-type", "if-match", "etag", "x-request-id", "traceparent"]);
/**
 * Matches anywhere in a name, so `accessToken` and `max_tokens` both count.
 */
const sensitiveKey =
  /authorization|cookie|token|secret|password|passphrase|(?:api|access|private|signing)[-_]?key|credential|(?:verification|email)[-_]?code|otp|ticket|signature|assertion/i;
/**
 * Matches whole path segments: `/v1/tokens` and `/auth/login` match, `/authors` doesn't.
 */
export const sensitivePath = /\/(?:auth|credentials?|tokens?|secrets?|tickets?|sessions?)(?:\/|$)/i;

export const MASKED_BODY = JSON.stringify(REDACTED);

const omitted = (reason: "NON_JSON" | "SIZE_LIMIT" | "TIMEOUT" | "CANCELLED" | "READ_ERROR") =>
  JSON.stringify(`BODY_OMITTED_${reason}`);

/** Throws for a path that cannot be decoded. */
export function sanitizeUrl(address: URL | string): URL {
  const url = new URL(address);
  url.username = "";
  url.password = "";
  url.hash = "";
  // The names are copied first because `set` changes the list. It also merges repeats: `a=1&a=2`
  // leaves a single masked `a`.
  for (const name of new Set(url.searchParams.keys())) url.searchParams.set(name, REDACTED);
  // Decoded so that the patterns see plain text. A segment is masked when the one before it has a
  // sensitive name, as `abc` in `/token/abc`.
  const segments = url.pathname.split("/").map(decodeURIComponent);
  url.pathname = segments
    .map((segment, index) =>
      sensitiveKey.test(segments[index - 1] ?? "") ? REDACTED : redactSecrets(segment),
    )
    .map(encodeURIComponent)
    .join("/");
  return url;
}

const sanitizeText = (text: string): string =>
  redactSecrets(text).replaceAll(/https?:\/\/[^\s"'<>]+/g, (url) => {
    try {
      return sanitizeUrl(url).href;
    } catch {
      return REDACTED;
    }
  });

function sanitizeJson(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) return "BODY_OMITTED_DEPTH_LIMIT";
  if (typeof value === "string") return sanitizeText(value);
  if (Array.isArray(value)) return value.map((item) => sanitizeJson(item, depth + 1));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      sensitiveKey.test(key) ? REDACTED : sanitizeJson(member, depth + 1),
    ]),
  );
}

/**
 * Only listed headers pass; `Headers` yields names in lower case, as the list has them. Values are
 * cut after redaction, since half a secret might not be recognised.
 */
export const previewHeaders = (headers: Headers): Record<string, string> =>
  Object.fromEntries(
    [...headers]
      .filter(([name]) => safeHeaders.has(name))
      .map(([name, value]) => [name, sanitizeText(value).slice(0, MAX_HEADER_LENGTH)]),
  );

export function previewBody(body: unknown, sensitive: boolean): string {
  if (sensitive) return MASKED_BODY;
  if (typeof body !== "string") return omitted("NON_JSON");
  if (Buffer.byteLength(body) > MAX_BODY_BYTES) return omitted("SIZE_LIMIT");
  try {
    return JSON.stringify(sanitizeJson(JSON.parse(body), 0));
  } catch {
    return omitted("NON_JSON");
  }
}

async function readPreview(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<string> {
  const chunks: Uint8Array[] = [];
  // Exactly 64 KiB is still shown; the first chunk that goes beyond ends the reading.
  for (let size = 0; size <= MAX_BODY_BYTES;) {
    const { done, value } = await reader.read();
    if (done) return previewBody(Buffer.concat(chunks).toString("utf8"), false);
    chunks.push(value);
    size += value.length;
  }
  return omitted("SIZE_LIMIT");
}

/** Takes its clone before the first wait, and so before the caller can read the body. */
export async function previewResponse(response: Response, signal: AbortSignal): Promise<string | undefined> {
  if (!response.body) return undefined;
  const { headers } = response;
  if (!/application\/(?:[^\s;]+\+)?json\b/i.test(headers.get("content-type") ?? ""))
    return omitted("NON_JSON");
  // A missing length counts as 0 here, and `readPreview` then enforces the limit as the bytes
  // arrive.
  if (Number(headers.get("content-length")) > MAX_BODY_BYTES) return omitted("SIZE_LIMIT");

  const reader = (response.clone().body as ReadableStream<Uint8Array>).getReader();
  // Resolved rather than rejected, so a timeout or an abort yields a preview with its reason.
  const interrupted = Promise.withResolvers<string>();
  const timer = setTimeout(interrupted.resolve, BODY_READ_MS, omitted("TIMEOUT"));
  signal.addEventListener("abort", () => interrupted.resolve(omitted("CANCELLED")));
  try {
    return await Promise.race([interrupted.promise, readPreview(reader).catch(() => omitted("READ_ERROR"))]);
  } finally {
    clearTimeout(timer);
    // Not awaited: it settles only when the caller's half has ended too.
    void reader.cancel().catch(() => undefined);
  }
}
