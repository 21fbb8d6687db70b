/*
 * Passes notification queries of the workbench to the control plane, resolving the caller's scope
 * anew for each one.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { identityChanged } from "../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { WorkbenchNotificationPort } from "../workbench/ports.ts";

/** Queries the control plane, and only ever with the credentials of the conversation's owner. */
export function notificationDecisions(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
): WorkbenchNotificationPort {
  const scopeOf = workspaceScope(identity, { denied: "WORKBENCH_IDENTITY_CHANGED" });
  return {
    async evaluate(workspaceId, owner, request) {
      const scope = await scopeOf(workspaceId);
      // The scope shows who is signed in now, while `owner` is whom the query is for. They must
      // match before the bearer is used.
      if (!sameWorkbenchOwner(scope, owner)) throw identityChanged();
      await client.evaluateWorkbenchNotificationsV1(workspaceId, request, scope.bearer);
    },
  };
}
