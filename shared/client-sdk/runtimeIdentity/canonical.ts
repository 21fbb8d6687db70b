import { parse } from "../validation/parse.ts";
import { sha256Hex, uuid } from "../validation/schemas.ts";
import { sortTools, type RuntimeToolCapability } from "./metadata.ts";
import { base64Url } from "./records.ts";

/**
 * The texts that desktop and control plane both hash or sign. Each side builds them from its own view of
 * a request and compares byte for byte, so no label, order or separator here may ever change.
 */

export const PROTOCOL_VERSION = 2;
export const REGISTRATION_AUDIENCE = "corvane:runtime-registration:v2";

export type IntentValue = string | number | boolean | null | undefined;
export type DesktopRequestIntent = readonly IntentValue[];
type CanonicalValue = IntentValue | readonly CanonicalValue[];

const utf8 = (text: string) => new TextEncoder().encode(text);

function lengthPrefixed(value: IntentValue): string {
  const text = String(value ?? "<null>");
  return `${utf8(text).length}:${text};`;
}

export const requestIntentText = (values: DesktopRequestIntent): string =>
  ["desktop-request-intent-v1", ...values].map(lengthPrefixed).join("");

/** A list is a set here: the order of its members does not matter. */
export const canonicalValue = (value: CanonicalValue): string =>
  lengthPrefixed(
    typeof value === "object" && value !== null ? value.map(canonicalValue).toSorted().join("") : value,
  );

export const canonicalText = (values: readonly CanonicalValue[]): string =>
  `canonicalization=1;${values.map(canonicalValue).join("")}`;

export function capabilityAttestationText(tools: readonly RuntimeToolCapability[]): string {
  const lines = sortTools(tools).map(({ protocolFamily, health, executablePath, version = "", models }) => {
    const tool = [protocolFamily.toUpperCase(), health, executablePath, version].map(lengthPrefixed).join("");
    return `tool;${tool}models=${models.length};${models.toSorted().map(lengthPrefixed).join("")}\n`;
  });
  return `runtime-capabilities-v2\n${lines.join("")}`;
}

export const desktopOriginAudience = (tenantId: string): string =>
  `POST /v2/tenants/${parse(uuid, tenantId, "DESKTOP_ORIGIN_TENANT_INVALID")}/executions`;

export const desktopOriginSigningPayload = (
  challengeSigningPayload: string,
  registrationId: string,
  requestNonce: string,
  requestIntentDigest: string,
  audience: string,
): string =>
  [
    challengeSigningPayload,
    "proofKind=DESKTOP_EXECUTION_ORIGIN",
    `registrationId=${parse(uuid, registrationId, "DESKTOP_ORIGIN_REGISTRATION_INVALID")}`,
    `requestNonce=${parse(base64Url(), requestNonce, "DESKTOP_ORIGIN_REQUEST_NONCE_INVALID")}`,
    `requestIntentDigest=${parse(sha256Hex, requestIntentDigest, "DESKTOP_ORIGIN_INTENT_INVALID")}`,
    `requestAudience.b64=${utf8(audience).toBase64({ alphabet: "base64url", omitPadding: true })}`,
  ].join("\n");
