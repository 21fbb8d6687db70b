import {
  createCipheriv,
  createPublicKey,
  constants,
  publicEncrypt,
  randomBytes,
  type KeyObject,
} from "node:crypto";
import {
  SYNC_ALGORITHM,
  syncAdditionalData,
  type DesensitizationRuleLease,
  type DesensitizationRuleSnapshot,
  type DesensitizationRuleVersions,
  type DesensitizationSyncEnvelope,
} from "@corvane/client-sdk/desensitization/synchronization.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { findVersion, latestVersion, rulesOfVersion, type PublishedVersion } from "./rules.ts";
import { memberLayer, workspaceLayer, type Member } from "./store.ts";

/** The platform comes with no rules: what the engine recognises by itself needs none. */
export const PLATFORM_VERSION = 1;
type PublishedVersions = Pick<DesensitizationRuleVersions, "platformVersion" | "tenantVersion">;

const LEASE_MS = 24 * 60 * 60_000;

/** What people see: the day of publication and the version in hexadecimal digits. */
function rulesVersion({ version, publishedAt }: PublishedVersion): string {
  const day = new Date(publishedAt).toISOString().slice(0, 10).replaceAll("-", "");
  return `${day}-${version.toString(16).toUpperCase().padStart(2, "0")}`;
}

export function ruleVersions(plane: ControlPlane, member: Member): DesensitizationRuleVersions {
  const tenant = latestVersion(plane, workspaceLayer(member));
  return {
    tenantId: member.tenantId,
    actorId: member.actorId,
    platformVersion: PLATFORM_VERSION,
    tenantVersion: tenant.version,
    personalVersion: latestVersion(plane, memberLayer(member)).version,
    ...(tenant.version > 0 && { rulesVersion: rulesVersion(tenant) }),
  };
}

function requirePublished(
  plane: ControlPlane,
  member: Member,
  selection: PublishedVersions,
): PublishedVersion {
  const tenant = findVersion(plane, workspaceLayer(member), selection.tenantVersion);
  if (!tenant || selection.platformVersion !== PLATFORM_VERSION) {
    throw new ApiError(409, "DESENSITIZATION_RULES_CHANGED");
  }
  return tenant;
}

const expiry = ({ now }: ControlPlane) => new Date(now() + LEASE_MS).toISOString();

export function renewLease(
  plane: ControlPlane,
  member: Member,
  selection: PublishedVersions,
): DesensitizationRuleLease {
  const tenant = requirePublished(plane, member, selection);
  const { platformVersion, tenantVersion } = selection;
  return { platformVersion, tenantVersion, rulesVersion: rulesVersion(tenant), expiresAt: expiry(plane) };
}

function readPublicKey(text: string): KeyObject {
  try {
    const key = createPublicKey({ key: Buffer.from(text, "base64"), format: "der", type: "spki" });
    if (key.asymmetricKeyType === "rsa" && key.asymmetricKeyDetails?.modulusLength === 2048) return key;
  } catch {
    // Reported like a key of another kind.
  }
  throw new ApiError(400, "DESENSITIZATION_SYNC_INVALID");
}

function seal(member: Member, key: KeyObject, text: string): DesensitizationSyncEnvelope {
  const aad = syncAdditionalData(member.tenantId, member.actorId);
  const contentKey = randomBytes(32);
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", contentKey, nonce).setAAD(Buffer.from(aad));
  const content = [nonce, cipher.update(text, "utf8"), cipher.final()];
  const padding = constants.RSA_PKCS1_OAEP_PADDING;
  return {
    algorithm: SYNC_ALGORITHM,
    aad,
    wrappedKey: publicEncrypt({ key, padding, oaepHash: "sha256" }, contentKey).toString("base64"),
    ciphertext: Buffer.concat([...content, cipher.getAuthTag()]).toString("base64"),
  };
}

/** The rules in force for the member, which only the holder of the private key can read. */
export function synchronizeRules(
  plane: ControlPlane,
  member: Member,
  {
    publicKey,
    selection,
  }: { readonly publicKey: string; readonly selection?: PublishedVersions | undefined },
): DesensitizationSyncEnvelope {
  const key = readPublicKey(publicKey);
  const tenant = selection
    ? requirePublished(plane, member, selection)
    : latestVersion(plane, workspaceLayer(member));
  const personal = latestVersion(plane, memberLayer(member));
  const snapshot: DesensitizationRuleSnapshot = {
    tenantId: member.tenantId,
    actorId: member.actorId,
    platformRules: [],
    tenantRules: rulesOfVersion(plane, workspaceLayer(member), tenant.version),
    personalRules: rulesOfVersion(plane, memberLayer(member), personal.version),
    platformVersion: PLATFORM_VERSION,
    tenantVersion: tenant.version,
    personalVersion: personal.version,
    ...(tenant.version > 0 && { rulesVersion: rulesVersion(tenant) }),
    expiresAt: expiry(plane),
  };
  return seal(member, key, JSON.stringify(snapshot));
}
