import type { Member } from "../agents/services.ts";
import { selectWorkers, workers, type Worker } from "../agents/store.ts";
import type { ControlPlane } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { findActiveServer, updateServer, type Server } from "./store.ts";

/** The workers of the workspace that have any server. */
export const workersWithServers = (plane: ControlPlane, { workspaceId }: WorkspaceScope): Worker[] =>
  selectWorkers(
    plane,
    fragment`workspace_id = ${workspaceId} AND json_array_length(data, '$.configuration.toolServerReferences') > 0`,
  );

export const isBound = ({ configuration }: Worker, serverId: string): boolean =>
  configuration.toolServerReferences.some((id) => id.toLowerCase() === serverId.toLowerCase());

export const serversOf = (plane: ControlPlane, worker: Worker): Server[] =>
  worker.configuration.toolServerReferences.flatMap((id) => findActiveServer(plane, worker, id) ?? []);

export function setBound(plane: ControlPlane, worker: Worker, serverId: string, bound: boolean): void {
  workers.update(
    plane,
    worker,
    { id: worker.id, tag: null, eventType: "AgentUpdated" },
    ({ configuration }) => {
      const others = configuration.toolServerReferences.filter((id) => id.toLowerCase() !== serverId);
      return {
        configuration: { ...configuration, toolServerReferences: bound ? [...others, serverId] : others },
      };
    },
  );
}

/** Its secrets go with it, and so do its bindings: a missing server would fail every run of its agents. */
export const archiveServer = (plane: ControlPlane, member: Member, id: string, tag: string): Server =>
  plane.transaction(() => {
    const server = updateServer(plane, member, { id, tag, eventType: "McpServerArchived" }, () => ({
      lifecycle: "ARCHIVED",
      sealedValues: "",
    }));
    plane.database.prepare("DELETE FROM mcp_member_keys WHERE server_id = ?").run(server.id);
    plane.database.prepare("DELETE FROM mcp_tool_snapshots WHERE server_id = ?").run(server.id);
    for (const worker of workersWithServers(plane, member)) {
      if (isBound(worker, server.id)) setBound(plane, worker, server.id, false);
    }
    return server;
  });
