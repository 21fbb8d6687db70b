/*
 * Collects the workers that a flow's steps name, then does the same for the flows it calls,
 * passing one `visited` set down the recursion. The same nodes yield the tool servers and the
 * references to agents and squads. A flow or agent that is refused adds nobody, and the rest still
 * count.
 */
import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import { agentDirectory, squadProfiles } from "../agents/services.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { unlessRefused, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { calledBy, confirmedVersion } from "./confirmations.ts";
import { referencesOf } from "./resources.ts";
import { loadGraph } from "./store.ts";
import { toolServerOf } from "./toolSteps.ts";
import { requireStartable } from "./versions.ts";

/**
 * Whom the steps name of what would start by itself in the caller's name, also in the flows that it calls. Each has the
 * servers of all steps "MCP tools" there.
 */
export function unattendedWorkers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  orchestrationId: string,
  visited = new Set<string>(),
): WorkerProfile[] {
  if (visited.has(orchestrationId)) return [];
  // Marked before calls are followed, so a cycle ends: if A calls B and B calls A, the second
  // visit to A returns an empty list.
  visited.add(orchestrationId);
  const startable = unlessRefused(() => requireStartable(plane, caller, orchestrationId));
  if (!startable) return [];
  const { orchestration, active } = startable;
  // `calledBy` below gets this same id, so workers and called flows come from one version.
  const snapshotId = confirmedVersion(plane, caller, orchestration) ?? active.snapshotId;
  const { nodes } = loadGraph(plane, snapshotId);
  const stepServers = nodes.flatMap((node) => {
    const serverId = toolServerOf(node);
    const { tools } = node.config;
    return serverId !== undefined && isTextList(tools) ? [{ serverId, placeId: orchestrationId, tools }] : [];
  });
  const directory = plane.service(agentDirectory);
  const own = nodes.flatMap(referencesOf).flatMap(({ type, originalId: id }): readonly WorkerProfile[] => {
    if (type === "squad") return squadProfiles(plane, caller, id);
    if (type !== "agent" && type !== "digital-employee") return [];
    return unlessRefused(() => [directory.profile(caller, id)]) ?? [];
  });
  // A worker named in two flows appears once for each, with that flow's servers only.
  return [
    ...own.map((worker) => ({ ...worker, stepServers })),
    ...calledBy(plane, snapshotId).flatMap((id) => unattendedWorkers(plane, caller, id, visited)),
  ];
}
