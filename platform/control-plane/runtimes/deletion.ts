/*
 * Deletes a runtime in two steps, so that nobody removes work they have not seen. A plan lists the
 * unfinished executions and active workers that refer to the runtime and condenses them into a
 * confirmation. The deletion plans again inside its transaction and goes ahead only if the
 * confirmation still matches. It then stops the executions, removes the workers and drops the
 * settings, and lastly the runtime itself, from the registry or from its fleet.
 */
import type { RuntimeDeletionMode } from "@corvane/client-sdk/runtimes/records.ts";
import { archiveWorker, deleteEmployees } from "../agents/lifecycle.ts";
import { workersOnRuntime } from "../agents/services.ts";
import { executionQueue } from "../executions/services.ts";
import { hashOf } from "../login/secrets.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { runtimeRegistry } from "../runtimeIdentity/services.ts";
import { fleets, requireRuntime } from "./store.ts";

/**
 * Workers in any other state neither block a deletion nor are touched by it. The filter also ends
 * the loop in `deleteRuntime`, because a removed worker drops out of this list.
 */
const boundWorkers = (plane: ControlPlane, caller: WorkspaceCaller, runtimeId: string) =>
  workersOnRuntime(plane, caller, runtimeId).filter(({ lifecycle }) => lifecycle === "ACTIVE");

export function planDeletion(plane: ControlPlane, caller: WorkspaceCaller, runtimeId: string) {
  requireRuntime(plane, caller, runtimeId, "MANAGE");
  const filter = { workspaceId: caller.workspaceId, runtimeId, unfinished: true } as const;
  // In effect no limit: an execution left out here would be missing from the confirmation and
  // would not be stopped.
  const executions = plane.service(executionQueue).list(filter, Number.MAX_SAFE_INTEGER);
  const workers = boundWorkers(plane, caller, runtimeId);
  const references = [...executions, ...workers].map(({ id }) => id).toSorted();
  // The ids are sorted, so the order of the lists does not change the hash. Runtime `r1` with
  // execution `e2` and worker `a7` hashes `r1,a7,e2`.
  return { executions, workers, references, confirmation: hashOf([runtimeId, ...references].join()) };
}

/** Workers are removed with the caller's own rights. Only digital employees can be deleted; agents are archived. */
export const deleteRuntime = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  runtimeId: string,
  { mode, confirmation }: { readonly mode: RuntimeDeletionMode; readonly confirmation: string },
): void =>
  plane.transaction(() => {
    const plan = planDeletion(plane, caller, runtimeId);
    // Work queued or a worker bound since the plan was shown changes the ids and so the hash, and
    // the caller has to plan again.
    if (confirmation !== plan.confirmation) throw new ApiError(409, "RUNTIME_DELETION_PLAN_CHANGED");
    if (mode === "REFUSE_REFERENCES" && plan.references.length > 0) throw new ApiError(409, "RUNTIME_IN_USE");
    // The first one first: those that wait for it end with it.
    for (const { id } of plan.executions.toReversed())
      plane.service(executionQueue).stop(id, "EXECUTION_RUNTIME_DELETED");
    // Read again each time, because removing a supervisor gives its reports new versions.
    for (let worker; (worker = boundWorkers(plane, caller, runtimeId)[0]);) {
      const { id, version, workerKind } = worker;
      if (mode === "DELETE_REFERENCES" && workerKind === "DIGITAL_EMPLOYEE")
        deleteEmployees(plane, caller, [{ id, version }]);
      else archiveWorker(plane, caller, workerKind, id, `"${version}"`);
    }

    plane.sql.run`DELETE FROM runtime_settings WHERE runtime_id = ${runtimeId}`;
    // A cloud node is an entry in a fleet, while a member's computer is in none and goes from the
    // registry.
    const fleet = fleets.list(plane, caller).find(({ nodes }) => nodes.some(({ id }) => id === runtimeId));
    if (!fleet) return plane.service(runtimeRegistry).remove(runtimeId);
    const nodes = fleet.nodes.filter(({ id }) => id !== runtimeId);
    const write = { id: fleet.id, tag: null, eventType: "RuntimeFleetNodeRemoved" };
    // A fleet goes with its last node: of two nodes one stays, of one node nothing does.
    if (nodes.length > 0) fleets.update(plane, caller, write, { nodes });
    else fleets.remove(plane, caller, write);
  });
