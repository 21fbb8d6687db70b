import type { TransferOption } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { agentDirectory, squadAccess } from "../agents/services.ts";
import { listLibraries } from "../knowledge/services.ts";
import { listOwnServers } from "../mcpServers/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { listMemberNames } from "../workspaces/membership.ts";
import { orchestrationTable } from "./store.ts";

const LIBRARIES_PAGE = 100;

/** Those of the knowledge centre that the member may read. */
function readableLibraries(plane: ControlPlane, caller: WorkspaceCaller): TransferOption[] {
  const found: TransferOption[] = [];
  for (let page = 1, total = 1; found.length < total; page += 1) {
    const { items, total: all } = listLibraries(plane, caller, { page, pageSize: LIBRARIES_PAGE });
    found.push(...items.map(({ id, name }) => ({ id, name })));
    total = items.length === 0 ? 0 : all;
  }
  return found;
}

/** What the value of a field with a resource can be; undefined where values mean the same everywhere, as models do. */
export function optionsFor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  type: string,
): TransferOption[] | undefined {
  const usable = (actors: readonly { readonly id: string; readonly name: string }[]) =>
    actors.map(({ id, name }) => ({ id, name }));
  switch (type) {
    case "agent":
      return usable(plane.service(agentDirectory).list(caller, "AGENT"));
    case "digital-employee":
      return usable(plane.service(agentDirectory).list(caller, "DIGITAL_EMPLOYEE"));
    case "squad":
      return usable(plane.services(squadAccess).flatMap((squads) => squads.list(caller)));
    case "member":
      return usable(listMemberNames(plane, caller.workspaceId));
    case "orchestration":
      return usable(orchestrationTable.list(plane, caller, { where: { deletedAt: null } }));
    case "mcp-server":
      return usable(listOwnServers(plane, caller));
    case "knowledge-base":
      return readableLibraries(plane, caller);
    default:
      return undefined;
  }
}
