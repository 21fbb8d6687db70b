/*
 * Serves the control plane's calls about runtime registrations, from the first challenge to the
 * forced end. Calls made by people pass an ownership or role check, and those that change a
 * registration on a person's behalf also check a version tag, before `lifecycle.ts` does the work.
 * A heartbeat is different: it is admitted by the registration's own credential. Results go out
 * through `toRecord` or `toLogicalRuntime`, which turn stored millisecond times into ISO strings.
 * The registry that the handlers read from is provided by this same module.
 */
import {
  logicalRuntimeOperations,
  registrationOperations,
  type LogicalRuntimeRecord,
  type RuntimeRegistrationRecord,
} from "@corvane/client-sdk/controlPlane/operations/runtimeIdentity.ts";
import { PROTOCOL_VERSION } from "@corvane/client-sdk/runtimeIdentity/canonical.ts";
import {
  ApiError,
  controlPlaneModule,
  requireVersion,
  type ControlPlane,
  type WorkspaceCaller,
} from "../module.ts";
import { provide } from "../services.ts";
import { hasRole } from "../workspaces/membership.ts";
import { assertionsMigration, createOriginAssertions, issueAssertion } from "./assertions.ts";
import { Challenges } from "./challenges.ts";
import { drain, endDevice, heartbeat, prove, revoke, VERSION_CONFLICT } from "./lifecycle.ts";
import {
  countActiveLeases,
  createRuntimeRegistry,
  devicesMigration,
  noteUse,
  registrationNotFound,
  registryMigration,
  requireCredential,
  requireRegistration,
  usesMigration,
} from "./registry.ts";
import { EXECUTION_LOCATION_POLICY } from "./locationPolicy.ts";
import { findOwnRuntime } from "./ownRuntime.ts";
import { originAssertions, runtimeRegistry, type RuntimeRegistration } from "./services.ts";

/**
 * Takes a real time only. A null would silently become 1970, so callers test the nullable times
 * first.
 */
const iso = (time: number) => new Date(time).toISOString();

/**
 * Times that have not happened yet are left out of the record, not sent as null. The lease count
 * is taken afresh on each call, while the other state comes from the registration passed in, so
 * pass the one that a change returned and not the one from before it.
 */
function toRecord(plane: ControlPlane, registration: RuntimeRegistration): RuntimeRegistrationRecord {
  const { lastHeartbeatAt, drainingAt, revokedAt } = registration;
  return {
    registrationId: registration.registrationId,
    logicalRuntimeId: registration.logicalRuntimeId,
    processBootId: registration.processBootId,
    readiness: registration.readiness,
    credentialGeneration: registration.credentialGeneration,
    resourceVersion: registration.resourceVersion,
    activeLeaseCount: countActiveLeases(plane, registration),
    capabilityRevision: registration.capabilityRevision,
    platformCode: registration.platformCode,
    protocolVersion: PROTOCOL_VERSION,
    runnerVersion: registration.runnerVersion,
    agenticRuntimeVersion: registration.agenticRuntimeVersion,
    totalSlots: registration.totalSlots,
    availableSlots: registration.availableSlots,
    tools: registration.tools,
    registeredAt: iso(registration.registeredAt),
    ...(lastHeartbeatAt !== null && { lastHeartbeatAt: iso(lastHeartbeatAt) }),
    ...(drainingAt !== null && { drainingAt: iso(drainingAt) }),
    ...(revokedAt !== null && { revokedAt: iso(revokedAt) }),
  };
}

/**
 * Expects the latest registration of a logical runtime, as the registry's `list` gives it, since
 * readiness and version are those of one boot. Ids that belong to the boot itself are left out.
 */
function toLogicalRuntime(latest: RuntimeRegistration): LogicalRuntimeRecord {
  const { logicalRuntimeId, displayName, readiness, runnerVersion, lastHeartbeatAt } = latest;
  return {
    logicalRuntimeId,
    displayName,
    managementMode: "OWNER_MANAGED",
    readiness,
    runnerVersion,
    ...(lastHeartbeatAt !== null && { lastHeartbeatAt: iso(lastHeartbeatAt) }),
  };
}

/** A registration exists for its owner and for the workspace's administrators. */
function requireManaged(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  registrationId: string,
): RuntimeRegistration {
  const registration = requireRegistration(plane, registrationId);
  const mayManage = registration.actorId === caller.actorId || hasRole(caller.role, "ADMIN");
  // A wrong workspace and missing rights give the same not-found error, so the caller cannot tell
  // which it was. The workspace has to match for owners and administrators alike.
  if (registration.workspaceId !== caller.workspaceId || !mayManage) throw registrationNotFound();
  return registration;
}

export const runtimeIdentity = controlPlaneModule({
  name: "runtimeIdentity",
  operations: { ...logicalRuntimeOperations, ...registrationOperations },
  migrations: {
    "create-registrations": registryMigration,
    "create-origin-assertions": assertionsMigration,
    "add-devices": devicesMigration,
    "note-uses": usesMigration,
  },
  provides: [
    provide(runtimeRegistry, createRuntimeRegistry),
    provide(originAssertions, createOriginAssertions),
  ],
  handlers: (plane) => {
    // One instance serves issuing, proving and origin assertions, so all three work on the same
    // challenges. It gets the plane's clock as a function, not a fixed time.
    const challenges = new Challenges(plane.now);
    // Access is checked before the version, so someone without rights learns nothing about the
    // current version. The tag is the version in quotes: a registration at version 3 is matched by
    // `"3"`.
    const requireCurrent = (caller: WorkspaceCaller, registrationId: string, tag: string) => {
      const registration = requireManaged(plane, caller, registrationId);
      requireVersion(tag, registration.resourceVersion, VERSION_CONFLICT);
      return registration;
    };
    return {
      getExecutionLocationPolicyV2: () => EXECUTION_LOCATION_POLICY,
      getRuntimeRegistrationSnapshotV2: (caller, _tenantId, _workspaceId, registrationId) =>
        toRecord(plane, requireManaged(plane, caller, registrationId)),
      // Passing the actor narrows the list to the caller's own runtimes, for administrators too.
      listOwnLogicalRuntimesV2: ({ workspaceId, actorId }) =>
        plane.service(runtimeRegistry).list(workspaceId, actorId).map(toLogicalRuntime),
      // A member without any runtime gets an empty object, with the field absent instead of null.
      getOwnDefaultLogicalRuntimeV2: ({ workspaceId, actorId }) => {
        const runtime = plane.service(runtimeRegistry).defaultOf(workspaceId, actorId);
        return runtime ? { defaultLogicalRuntimeId: runtime.logicalRuntimeId } : {};
      },
      // Takes the id of the logical runtime, which outlasts a boot, and not that of a
      // registration. A runtime that is not found among the caller's own ends in the not-found
      // error before any use is noted.
      noteOwnLogicalRuntimeUseV2(caller, _tenantId, _workspaceId, logicalRuntimeId) {
        const runtime = findOwnRuntime(plane, caller, logicalRuntimeId);
        if (!runtime) throw registrationNotFound();
        noteUse(plane, runtime);
      },
      issueRuntimeIdentityChallengeV2: (caller, _tenantId, _workspaceId, input) =>
        challenges.issue(caller, input),
      // An API token may prove a registration only for a device. The refusal comes before `prove`
      // is called, so nothing has been registered by then.
      proveRuntimeRegistrationV2(caller, _tenantId, _workspaceId, proof) {
        // A device ends when its member's credentials are revoked, and is theirs to disconnect.
        if (caller.isApiToken && !proof.device) throw new ApiError(403, "PERSONAL_TOKEN_SCOPE_DENIED");
        return prove(plane, challenges, caller, proof);
      },
      heartbeatRuntimeRegistrationV2: (
        _caller,
        tenantId,
        workspaceId,
        logicalRuntimeId,
        registrationId,
        credential,
        beat,
      ) => {
        // The caller plays no part here: the credential says which registration is beating. The
        // ids in the path are then compared with that registration, so a valid credential cannot
        // be used under another tenant, workspace or logical runtime.
        const before = requireCredential(plane, registrationId, credential);
        if (
          before.tenantId !== tenantId ||
          before.workspaceId !== workspaceId ||
          before.logicalRuntimeId !== logicalRuntimeId
        ) {
          throw new ApiError(403, "RUNTIME_REGISTRATION_SCOPE_CONFLICT");
        }
        // The answer is built from what `heartbeat` returns and not from `before`, so the runtime
        // learns its state as it stands after this beat.
        const { readiness, credentialGeneration, resourceVersion, capabilityRevision } = heartbeat(
          plane,
          before,
          beat,
        );
        return {
          registrationId,
          logicalRuntimeId,
          readiness,
          credentialGeneration,
          resourceVersion,
          capabilityRevision,
          acceptedAt: iso(plane.now()),
        };
      },
      drainRuntimeRegistrationV2: (caller, _tenantId, _workspaceId, registrationId, tag) =>
        toRecord(plane, drain(plane, requireCurrent(caller, registrationId, tag))),
      forceRevokeRuntimeRegistrationV2: (
        caller,
        _tenantId,
        _workspaceId,
        registrationId,
        tag,
        confirmation,
      ) => {
        // The caller must repeat the registration's id in the body. This is tested before anything
        // is looked up, so a mismatch gives a 400 even for an id that does not exist.
        if (confirmation.confirmationRegistrationId !== registrationId)
          throw new ApiError(400, "REQUEST_INVALID");
        const registration = requireCurrent(caller, registrationId, tag);
        endDevice(plane, registration);
        // Read again after `endDevice`, so that `revoke` starts from the current registration and
        // not from the copy that was checked against the tag.
        return toRecord(plane, revoke(plane, requireRegistration(plane, registration.registrationId)));
      },
      issueOriginAssertionV2: (caller, _tenantId, _workspaceId, request) =>
        issueAssertion(plane, challenges, caller, request),
    };
  },
});
