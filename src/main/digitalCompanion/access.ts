/*
 * Compares a running call's scope with the identity as it is now, with the local login and with
 * the surrounding workbench access, and throws at the first mismatch.
 */
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  assertWorkbenchAuthentication,
  currentWorkbenchAccess,
  identityChanged,
} from "../identity/ownerAccess.ts";
import type { CompanionFrame } from "./frame.ts";
import type { CompanionScope } from "./ports.ts";

/** Fails once the call works for somebody else than it began for. */
export async function assertMemoryScope(
  { identity, scope: resolve }: Pick<CompanionFrame, "identity" | "scope">,
  scope: CompanionScope,
): Promise<void> {
  // Resolved afresh, as `scope` only holds what was true when the call began.
  const current = await resolve(scope.workspaceId);
  await scope.verify();
  if (current.actorId !== scope.actorId || current.tenantId !== scope.tenantId) throw identityChanged();
  const login = await identity.localSessionIdentity();
  assertWorkbenchAuthentication(login.actorId, login.sessionId);
  // Outside a workbench access there is no owner, and this last comparison is skipped.
  const owner = currentWorkbenchAccess()?.owner;
  if (owner && !sameWorkbenchOwner(owner, scope)) throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
}
