/*
 * Lets people view and manage the runtimes of a workspace, both members' computers and the cloud
 * nodes of fleets. Reads and access checks rest on the merged list in `store.ts`, so a runtime
 * that the caller may not see is treated as unknown. Both kinds of update run through `change`,
 * which checks the version, stores the settings and records an event in one transaction. Deletion
 * is planned and carried out in `deletion.ts`.
 */
import { runtimeOperations } from "@corvane/client-sdk/controlPlane/operations/runtimes.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { ApiError, controlPlaneModule, requireVersion, type WorkspaceCaller } from "../module.ts";
import { appendRuntimeEvent } from "../runtimeIdentity/registry.ts";
import { runnerDeviceOf } from "../runtimeIdentity/runnerDevices.ts";
import { runtimeRegistry } from "../runtimeIdentity/services.ts";
import { deleteRuntime, planDeletion } from "./deletion.ts";
import {
  fleets,
  listRuntimes,
  readSettings,
  requireRuntime,
  settingsMigration,
  type RuntimeSettings,
} from "./store.ts";
import { runtimeUsage } from "./usage.ts";

/** The administration of members' computers and of cloud nodes. */
export const runtimes = controlPlaneModule({
  name: "runtimes",
  operations: runtimeOperations,
  migrations: { "create-settings": settingsMigration, "create-fleets": fleets.createTable() },
  audits: {
    updateRuntimeV1: {
      action: "runtime.updated",
      targetType: "runtime",
      target: "runtimeId",
      shows: ["visibility"],
      // Undefined when the caller cannot see the runtime or it does not exist.
      state: (plane, caller, id) => listRuntimes(plane, caller).find((each) => each.id === id),
    },
    deleteRuntimeV1: {
      action: "runtime.deleted",
      targetType: "runtime",
      target: "runtimeId",
      riskLevel: "MEDIUM",
    },
    createRuntimeFleetV1: { action: "runtime-fleet.created", targetType: "runtime-fleet" },
  },
  handlers: (plane) => {
    // Shared by the two update operations. The whole of it is one transaction, so the settings and
    // their event are written together or not at all.
    const change = (
      caller: WorkspaceCaller,
      runtimeId: string,
      tag: string,
      changes: Partial<RuntimeSettings>,
    ) =>
      plane.transaction(() => {
        const before = requireRuntime(plane, caller, runtimeId, "MANAGE");
        // This is the version of the settings, not the registration's `resourceVersion`. A runtime
        // without stored settings counts as version 1, so its first change needs the tag `"1"` and
        // stores version 2.
        requireVersion(tag, before.version, "RUNTIME_VERSION_CONFLICT");
        const version = before.version + 1;
        // Later entries win: what is stored stays unless the request replaces it, and the version
        // comes last so that neither can set it.
        const settings = JSON.stringify({ ...readSettings(plane, runtimeId), ...present(changes), version });
        plane.sql
          .run`INSERT OR REPLACE INTO runtime_settings VALUES (${runtimeId}, ${caller.workspaceId}, ${settings})`;
        // A computer has a registration to hang the event on. A cloud node has none, so its event
        // is filed under the runtime's id with the new settings version.
        const registration = plane.service(runtimeRegistry).latest(runtimeId);
        const eventType = "RUNTIME_UPDATED";
        if (registration) appendRuntimeEvent(plane, registration, eventType);
        else {
          const aggregate = { aggregateType: "runtime", aggregateId: runtimeId, aggregateVersion: version };
          appendEvent(plane, caller, { ...aggregate, eventType, payload: { runtimeId } });
        }
        // Read again, so that the answer shows the stored change and its new version, ready for
        // the next tag.
        return requireRuntime(plane, caller, runtimeId, "READ");
      });

    return {
      listRuntimesV1: (caller) => listRuntimes(plane, caller),
      // Nothing here starts a host program on a registered node.
      getRuntimeCapabilitiesV1: () => ({ cloudRuntimes: false }),
      getRuntimeV1: (caller, _tenantId, _workspaceId, runtimeId) =>
        requireRuntime(plane, caller, runtimeId, "READ"),
      getRunnerDeviceV1(caller, _tenantId, _workspaceId, runtimeId) {
        const { remark } = requireRuntime(plane, caller, runtimeId, "READ");
        const registration = plane.service(runtimeRegistry).latest(runtimeId);
        // Reached by cloud nodes, which are visible runtimes but never registered. An unknown
        // runtime has already failed above with a different code.
        if (!registration) throw new ApiError(404, "RUNNER_DEVICE_NOT_FOUND");
        return { ...runnerDeviceOf(registration, caller.actorId), remark };
      },
      getRuntimeUsageV1(caller, _tenantId, _workspaceId, runtimeId, from, to, timeZone) {
        // Called for its check alone. `runtimeUsage` is not given the caller, so access has to be
        // settled here first.
        requireRuntime(plane, caller, runtimeId, "READ");
        return runtimeUsage(plane, runtimeId, from, to, timeZone);
      },
      /** One visibility serves all of a runtime's tools. */
      updateRuntimeV1: (caller, _tenantId, _workspaceId, runtimeId, tag, { remark, visibility }) =>
        change(caller, runtimeId, tag, { remark, visibility }),
      // Stores the request among the settings and does not contact the computer. With a
      // `targetVersion`, the runtime is listed as `REQUESTED` until the runner reports that
      // version.
      requestRuntimeUpdateV1: (caller, _tenantId, _workspaceId, runtimeId, tag, request) =>
        change(caller, runtimeId, tag, request),
      planRuntimeDeletionV1(caller, _tenantId, _workspaceId, runtimeId) {
        const { confirmation, executions, workers } = planDeletion(plane, caller, runtimeId);
        // The caller sees a count and the workers' names, and sends the confirmation back with the
        // deletion.
        return { confirmation, executions: executions.length, workers: workers.map(({ name }) => name) };
      },
      deleteRuntimeV1: (caller, _tenantId, _workspaceId, runtimeId, request) =>
        deleteRuntime(plane, caller, runtimeId, request),

      listRuntimeFleetsV1(caller) {
        // Nodes follow the same visibility as single runtimes. A fleet whose nodes are all hidden
        // is still listed, with an empty list.
        const visible = new Set(listRuntimes(plane, caller).map(({ id }) => id));
        return fleets
          .list(plane, caller)
          .map((fleet) => ({ ...fleet, nodes: fleet.nodes.filter(({ id }) => visible.has(id)) }));
      },
      // The owner and the empty node list come after the request's fields, so the request cannot
      // set them.
      createRuntimeFleetV1: (caller, _tenantId, _workspaceId, fields) =>
        fleets.create(plane, caller, "RuntimeFleetCreated", {
          ...fields,
          ownerActorId: caller.actorId,
          nodes: [],
        }),
      addRuntimeFleetNodeV1(caller, _tenantId, _workspaceId, id, fields) {
        const node = { id: newId(), ...fields };
        // Nodes are kept as an array within the fleet's record, so adding one writes the whole
        // array back.
        const nodes = [...fleets.get(plane, caller, id).nodes, node];
        fleets.update(plane, caller, { id, tag: null, eventType: "RuntimeFleetNodeAdded" }, { nodes });
        return node;
      },
    };
  },
});
