import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { ApiError } from "../module.ts";

/** With each start a new one: addresses are asked for right before they are used. */
const key = randomBytes(32);
const LIFETIME_MS = 10 * 60_000;

const signatureOf = (path: string, end: string) =>
  createHmac("sha256", key).update(`${path}\n${end}`).digest();

/** An address below the control plane's own that anybody may use for a while. */
export function signedAddress(path: string, now: number): string {
  const end = String(now + LIFETIME_MS);
  return `${path}?end=${end}&signature=${signatureOf(path, end).toString("base64url")}`;
}

export function requireSignature({ pathname, searchParams }: URL, now: number): void {
  const end = searchParams.get("end") ?? "";
  const given = Buffer.from(searchParams.get("signature") ?? "", "base64url");
  const right = signatureOf(pathname, end);
  const isRight = given.length === right.length && timingSafeEqual(given, right);
  if (!isRight || Number(end) <= now) throw new ApiError(403, "FILE_ADDRESS_EXPIRED");
}
