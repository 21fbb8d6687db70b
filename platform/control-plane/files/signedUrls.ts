import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { ApiError } from "../module.ts";

/** New with each start: clients request a URL right before they use it. */
const key = randomBytes(32);

export const SIGNED_URL_LIFETIME_MS = 10 * 60_000;

const signatureOf = (path: string, end: string) =>
  createHmac("sha256", key).update(`${path}\n${end}`).digest();

/** A relative URL that anybody may use until it expires. */
export function signUrl(path: string, now: number, lifetimeMs = SIGNED_URL_LIFETIME_MS): string {
  const end = String(now + lifetimeMs);
  return `${path}?end=${end}&signature=${signatureOf(path, end).toString("base64url")}`;
}

export function requireSignature({ pathname, searchParams }: URL, now: number): void {
  const end = searchParams.get("end") ?? "";
  const given = Buffer.from(searchParams.get("signature") ?? "", "base64url");
  const expected = signatureOf(pathname, end);
  const isValid = given.length === expected.length && timingSafeEqual(given, expected);
  if (!isValid || Number(end) <= now) throw new ApiError(403, "FILE_ADDRESS_EXPIRED");
}
