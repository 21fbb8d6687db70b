/*
 * Merges members' registered computers and the cloud nodes of fleets into one list of runtimes.
 * For each it lays the stored settings over the defaults of its kind, then works out what the
 * caller may do with it. `requireRuntime` searches that same list, so listing and single access
 * follow the same rules. Settings are kept apart from registrations and fleets, keyed by the
 * runtime's id.
 */
import type { RuntimeFleet, RuntimeView, RuntimeVisibility } from "@corvane/client-sdk/runtimes/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { countActiveLeases, lastSeenAt } from "../runtimeIdentity/registry.ts";
import { runtimeRegistry } from "../runtimeIdentity/services.ts";
import { recordTable } from "../storage/records.ts";
import { hasRole } from "../workspaces/membership.ts";

export const fleets = recordTable<Omit<RuntimeFleet, "id"> & { readonly ownerActorId: string }>({
  name: "runtime_fleets",
  aggregateType: "runtime_fleet",
  notFoundCode: "RUNTIME_FLEET_NOT_FOUND",
});

/**
 * `runtime_id` has no foreign key, since it may name a computer or a node inside a fleet's record.
 * Deleting a runtime therefore has to delete this row itself; the cascade covers just the end of
 * the workspace.
 */
export const settingsMigration = `
  CREATE TABLE runtime_settings (
    runtime_id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    settings TEXT NOT NULL
  ) STRICT`;

/** What people set on a computer or a cloud node. Heartbeats leave its version alone. */
export interface RuntimeSettings {
  readonly version: number;
  readonly remark: string;
  /**
   * When absent, the kind decides: `PRIVATE` for a computer, `WORKSPACE` for a cloud node.
   */
  readonly visibility?: RuntimeVisibility;
  readonly targetVersion?: string;
}

export function readSettings({ sql }: ControlPlane, runtimeId: string): RuntimeSettings {
  const row = sql.get`SELECT settings FROM runtime_settings WHERE runtime_id = ${runtimeId}`;
  // No row means that nothing has been set yet. Version 1 is then what the first change must name.
  return row ? (JSON.parse(row["settings"] as string) as RuntimeSettings) : { version: 1, remark: "" };
}

export function listRuntimes(plane: ControlPlane, caller: WorkspaceCaller): RuntimeView[] {
  const { tenantId, workspaceId, actorId, role } = caller;
  // Asks for the computers of all members; those the caller may not see are dropped further down.
  // Any readiness other than `READY`, draining included, shows as `OFFLINE` with no free slots.
  const computers = plane
    .service(runtimeRegistry)
    .list(workspaceId)
    .map((registration) => ({
      id: registration.logicalRuntimeId,
      ownerActorId: registration.actorId,
      name: registration.displayName,
      visibility: "PRIVATE" as const,
      runnerVersion: registration.runnerVersion,
      status: registration.readiness === "READY" ? "ONLINE" : "OFFLINE",
      totalSlots: registration.totalSlots,
      availableSlots: registration.readiness === "READY" ? registration.availableSlots : 0,
      activeExecutions: countActiveLeases(plane, registration),
      updatedAt: new Date(lastSeenAt(registration)).toISOString(),
    }));
  // No runner connects for a cloud node, so it stays offline.
  const nodes = fleets.list(plane, caller).flatMap(({ nodes, ownerActorId, updatedAt }) =>
    nodes.map(({ id, name, slots }) => ({
      id,
      ownerActorId,
      name,
      visibility: "WORKSPACE" as const,
      runnerVersion: "",
      status: "OFFLINE",
      totalSlots: slots,
      availableSlots: 0,
      activeExecutions: 0,
      updatedAt,
    })),
  );
  return [...computers, ...nodes].flatMap((runtime) => {
    const {
      version,
      remark,
      visibility = runtime.visibility,
      targetVersion,
    } = readSettings(plane, runtime.id);
    const owns = runtime.ownerActorId === actorId;
    // Owners need the `MEMBER` role to manage their own runtime, and others need `ADMIN`. An owner
    // with a lesser role can still read and use it.
    const manages = hasRole(role, owns ? "MEMBER" : "ADMIN");
    // Another member's private computer is left out altogether. Once its visibility is
    // `WORKSPACE`, that same caller sees it with `READ` alone.
    if (!owns && !manages && visibility === "PRIVATE") return [];
    // A leading `v` in the target is ignored, so `v1.4.0` matches a runner at `1.4.0`. A cloud
    // node has an empty runner version, so such a target stays `REQUESTED`.
    const isCurrent = !targetVersion || targetVersion.replace(/^v/, "") === runtime.runnerVersion;
    return {
      ...runtime,
      tenantId,
      workspaceId,
      version,
      remark,
      visibility,
      updateState: isCurrent ? "CURRENT" : "REQUESTED",
      allowedActions: ["READ", ...(owns ? ["USE"] : []), ...(manages ? ["MANAGE"] : [])],
    };
  });
}

export function requireRuntime(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  runtimeId: string,
  action: "READ" | "MANAGE",
): RuntimeView {
  // A hidden runtime is missing from the list and gives the same 404 as an unknown id. The 403
  // below is for one that the caller can see but not manage.
  const runtime = listRuntimes(plane, caller).find(({ id }) => id === runtimeId);
  if (!runtime) throw new ApiError(404, "RUNTIME_NOT_FOUND");
  if (!runtime.allowedActions.includes(action)) throw new ApiError(403, "RUNTIME_ACCESS_DENIED");
  return runtime;
}
