/*
 * Runs four checks in a fixed order, and the first one that throws ends the call with its own
 * error. The owner is compared only when the current access has one.
 */
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { assertWorkbenchAuthentication, currentWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { CompanionFrame } from "../frame.ts";
import type { CompanionScope } from "../ports.ts";

/** Fails once the call works for somebody else than it began for. */
export async function assertMemoryScope(
  { scope: resolve }: Pick<CompanionFrame, "scope">,
  scope: CompanionScope,
): Promise<void> {
  await resolve(scope.workspaceId);
  await scope.verify();
  assertWorkbenchAuthentication(scope.actorId, scope.sessionId);
  const owner = currentWorkbenchAccess()?.owner;
  if (owner && !sameWorkbenchOwner(owner, scope)) throw new Error("DIGITAL_COMPANION_SESSION_SCOPE_DENIED");
}
