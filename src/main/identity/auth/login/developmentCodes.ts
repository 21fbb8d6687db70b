/*
 * Provides a reader for e-mail codes, but only in the development variant and with a control plane
 * on this machine. Otherwise there is no reader at all, and sign-in goes on without one.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopApplicationIdentity } from "../../../shell/applicationIdentity.ts";
import { hasHiddenParts, hasQuery } from "../../../shell/endpoints.ts";

export type DevelopmentCodeReader = (challengeId: string) => Promise<string | undefined>;

/**
 * `URL.hostname` keeps the brackets of an IPv6 address, so they belong in the entry.
 */
const LOOPBACK_HOSTS: readonly string[] = ["127.0.0.1", "localhost", "[::1]"];

/**
 * An address that does not parse gives null and therefore false, as does one with https or another
 * host.
 */
function isLoopbackApi(baseUrl: string): boolean {
  const url = URL.parse(baseUrl);
  return (
    url?.protocol === "http:" &&
    LOOPBACK_HOSTS.includes(url.hostname) &&
    !hasHiddenParts(url) &&
    !hasQuery(url)
  );
}

/** A local development control plane sends no mail; it returns the codes on request. */
export function createLoopbackDevelopmentCodeReader(
  baseUrl: string,
  { variant }: DesktopApplicationIdentity,
  fetchImpl: typeof fetch,
): DevelopmentCodeReader | undefined {
  if (variant !== "development" || !isLoopbackApi(baseUrl)) return undefined;
  const { readDevelopmentEmailCode } = directOperations;
  const client = createOperationClient(
    { readDevelopmentEmailCode },
    { baseUrl, surface: "desktop", fetch: fetchImpl },
  );
  // An id of another shape yields undefined without a request.
  return async (challengeId) =>
    isUuidShaped(challengeId) ? (await client.readDevelopmentEmailCode(challengeId)).code : undefined;
}
