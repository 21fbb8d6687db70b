import type { DesensitizationRule } from "./rules.ts";

/** Redaction rules travel to each desktop in an envelope that only it can open. */

export const SYNC_ALGORITHM = "RSA-OAEP-256+A256GCM";
/** How far ahead a snapshot or lease may expire: a day, and some difference between the clocks. */
export const MAX_RULE_LEASE_MS = 86_500_000;
/** A date, a hyphen and at least two hexadecimal digits. */
export const RULES_VERSION_PATTERN = /^\d{8}-[0-9A-F]{2,}$/;

/** Authenticated with the ciphertext, so that nobody can be given another member's rules. */
export const syncAdditionalData = (tenantId: string, actorId: string): string =>
  `corvane.desensitization.sync.v1:${tenantId}:${actorId}`;

export interface DesensitizationRuleVersions {
  readonly tenantId: string;
  readonly actorId: string;
  readonly platformVersion: number;
  readonly tenantVersion: number;
  readonly personalVersion: number;
  /** Absent while nothing is published. */
  readonly rulesVersion?: string;
}

export interface DesensitizationSyncEnvelope {
  readonly algorithm: typeof SYNC_ALGORITHM;
  readonly aad: string;
  /** The 32-byte content key under RSA-OAEP with SHA-256, as base64. */
  readonly wrappedKey: string;
  /** Base64 of the 12-byte nonce, the encrypted snapshot's JSON and the 16-byte tag. */
  readonly ciphertext: string;
}

export interface DesensitizationRuleSnapshot {
  readonly tenantId: string;
  readonly actorId: string;
  readonly platformRules: readonly DesensitizationRule[];
  readonly tenantRules: readonly DesensitizationRule[];
  readonly personalRules?: readonly DesensitizationRule[];
  readonly platformVersion: number;
  readonly tenantVersion: number;
  readonly personalVersion?: number;
  readonly rulesVersion?: string;
  readonly expiresAt: string;
}

export interface DesensitizationRuleLease {
  readonly platformVersion: number;
  readonly tenantVersion: number;
  readonly rulesVersion: string;
  readonly expiresAt: string;
}
