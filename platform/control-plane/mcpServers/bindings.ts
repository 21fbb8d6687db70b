import { changeServers, workersWithServers, type Member, type Worker } from "../agents/services.ts";
import type { ControlPlane } from "../module.ts";
import { keepPlaced, placeServers } from "./placements.ts";
import { findActiveServer, updateServer, type Server } from "./store.ts";

export const isBound = ({ configuration }: Worker, serverId: string): boolean =>
  configuration.toolServerReferences.some((id) => id.toLowerCase() === serverId.toLowerCase());

export const serversOf = (plane: ControlPlane, worker: Worker): Server[] =>
  worker.configuration.toolServerReferences.flatMap((id) => findActiveServer(plane, worker, id) ?? []);

export const setBound = (
  plane: ControlPlane,
  member: Member,
  worker: Worker,
  serverId: string,
  bound: boolean,
): void =>
  changeServers(plane, worker, (serverIds) => {
    const others = serverIds.filter((id) => id.toLowerCase() !== serverId);
    if (bound) placeServers(plane, member, worker.id, [serverId]);
    else keepPlaced(plane, worker.id, others);
    return bound ? [...others, serverId] : others;
  });

/** Its secrets go with it, and so do its bindings: a missing server would fail every run of its agents. */
export const archiveServer = (plane: ControlPlane, member: Member, id: string, tag: string): Server =>
  plane.transaction(() => {
    const write = { id, tag, eventType: "McpServerArchived", stops: true };
    const server = updateServer(plane, member, write, () => ({ lifecycle: "ARCHIVED", sealedValues: "" }));
    plane.database.prepare("DELETE FROM mcp_member_keys WHERE server_id = ?").run(server.id);
    plane.database.prepare("DELETE FROM mcp_tool_snapshots WHERE server_id = ?").run(server.id);
    for (const worker of workersWithServers(plane, member)) {
      if (isBound(worker, server.id)) setBound(plane, member, worker, server.id, false);
    }
    plane.sql.run`DELETE FROM mcp_placements WHERE server_id = ${server.id}`;
    return server;
  });
