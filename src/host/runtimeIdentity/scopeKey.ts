import { validateScope, type RuntimeIdentityScope } from "../../main/runtimeIdentity/scope.ts";
import { sha256Bytes } from "../files/digests.ts";

/** Names a scope's files and keys, so it must never change. */
export function scopeDigest(label: string, scope: RuntimeIdentityScope): string {
  const { tenantId, workspaceId, actorId } = validateScope(scope);
  return sha256Bytes([label, tenantId, workspaceId, "HUMAN_MEMBER", actorId].join("\n"));
}

export const runtimeIdentityScopeKey = (scope: RuntimeIdentityScope): string =>
  scopeDigest("runtime-native-machine-key-v2", scope);
