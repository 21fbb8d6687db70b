import { hash } from "node:crypto";
import { deviceOperations } from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import { credentialRevokers } from "../login/sessions.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { authenticateRunner } from "../runtimeIdentity/authenticateRunner.ts";
import { Challenges } from "../runtimeIdentity/challenges.ts";
import { endDevice, endDevices, prove } from "../runtimeIdentity/lifecycle.ts";
import { provide } from "../services.ts";
import { hasRole, requireMembership } from "../workspaces/membership.ts";
import { deleteRuntime, planDeletion } from "./deletion.ts";

type DevicePath = readonly [tenantId: string, workspaceId: string, logicalRuntimeId: string];

const unauthorized = () => new ApiError(401, "RUNTIME_REGISTRATION_UNAUTHORIZED");

/** The member for whom a device asks, as long as they want it to. */
function requireDevice(plane: ControlPlane, [tenantId, workspaceId, logicalRuntimeId]: DevicePath) {
  const row = plane.sql.get`SELECT actor_id AS actorId, scoped_key_id AS scopedKeyId
    FROM logical_runtimes WHERE id = ${logicalRuntimeId} AND tenant_id = ${tenantId}
      AND workspace_id = ${workspaceId} AND device = 'ALLOWED'`;
  if (!row) throw unauthorized();
  const { actorId, scopedKeyId } = row as { actorId: string; scopedKeyId: string };
  const { role } = requireMembership(plane, { actorId }, workspaceId);
  return { owner: { tenantId, workspaceId, actorId }, role, scopedKeyId };
}

/**
 * Members' computers whose host program runs as a daemon, without the desktop. A device has the rights of a
 * desktop's worker and no others: it runs what its member has queued for this very computer.
 */
export const deviceRegistration = controlPlaneModule({
  name: "device registration",
  dependsOn: ["runtimeIdentity"],
  operations: deviceOperations,
  provides: [provide(credentialRevokers, (plane) => (actorId) => endDevices(plane, actorId))],
  handlers: (plane) => {
    const challenges = new Challenges(plane.now);
    return {
      issueDeviceChallengeV2(_caller, ...path) {
        const { owner, scopedKeyId } = requireDevice(plane, path);
        return challenges.issue(owner, { scopedKeyId, intendedAction: "REGISTER" });
      },

      proveDeviceV2(_caller, tenantId, workspaceId, logicalRuntimeId, proof) {
        const { owner, scopedKeyId } = requireDevice(plane, [tenantId, workspaceId, logicalRuntimeId]);
        // The key may have been replaced since the challenge, and an unknown one would make a new runtime.
        if (hash("sha256", Buffer.from(proof.publicKey, "base64url")) !== scopedKeyId) throw unauthorized();
        return prove(plane, challenges, owner, proof);
      },

      /** What agents or queued work still refer to stays, for its owner to decide about. */
      disconnectDeviceV2: ({ signal }, tenantId, workspaceId, logicalRuntimeId, registrationId, credential) =>
        plane.transaction(() => {
          const latest = authenticateRunner(plane, [tenantId, logicalRuntimeId, registrationId, credential]);
          const { owner, role } = requireDevice(plane, [tenantId, workspaceId, logicalRuntimeId]);
          endDevice(plane, latest);
          if (!hasRole(role, "MEMBER")) return;
          const caller: WorkspaceCaller = { ...owner, role, signal, locale: defaultLocale, sessionId: "" };
          const { references, confirmation } = planDeletion(plane, caller, logicalRuntimeId);
          if (references.length === 0)
            deleteRuntime(plane, caller, logicalRuntimeId, { mode: "REFUSE_REFERENCES", confirmation });
        }),
    };
  },
});
