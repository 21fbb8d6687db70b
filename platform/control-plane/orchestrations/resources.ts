/*
 * Connects the resource fields of nodes with the things they point to. optionsFor lists what the
 * caller can choose for a type, resourceNames turns those lists into lookups from id to name, and
 * referencesOf picks the ids out of a node's config. readableConfig joins the last two and keeps
 * an id for which no name is found.
 */
import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { findComponentSchema } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { isExpression } from "@corvane/client-sdk/orchestrations/configuration.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { TransferOption } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { isFilledText, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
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
  // The total of 1 is there to get the first page read. With 250 libraries the pages bring 100,
  // 100 and 50, and the loop ends at 250. An empty page sets the total to 0, so the loop also ends
  // if libraries vanish between pages.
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
  // Copies id and name only, so that other properties of the records don't travel along.
  const usable = (actors: readonly { readonly id: string; readonly name: string }[]) =>
    actors.map(({ id, name }) => ({ id, name }));
  switch (type) {
    case "agent":
      return usable(plane.service(agentDirectory).list(caller, "AGENT"));
    case "digital-employee":
      return usable(plane.service(agentDirectory).list(caller, "DIGITAL_EMPLOYEE"));
    case "squad":
      // Squads may come from several services or none; without one the list is empty, not
      // undefined.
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

/** By their ids. Each list is read once. */
export function resourceNames(plane: ControlPlane, caller: WorkspaceCaller) {
  const known = new Map<string, ReadonlyMap<string, string> | undefined>();
  return (type: ComponentResource): ReadonlyMap<string, string> | undefined => {
    // Asks has, not get, because undefined is a valid remembered answer for types without options.
    // The lookup is as old as its first use, so make a new one for each task.
    if (!known.has(type)) {
      const options = optionsFor(plane, caller, type);
      known.set(type, options && new Map(options.map(({ id, name }) => [id, name])));
    }
    return known.get(type);
  };
}

/** The fields that name something outside the graph. */
export const referencesOf = ({ componentKey, config }: Pick<OrchestrationNode, "componentKey" | "config">) =>
  Object.entries(findComponentSchema(componentKey)?.fields ?? {}).flatMap(([field, { resource: type }]) => {
    const originalId = config[field];
    // A model field is returned too, with the type "model"; optionsFor has no list for it, so
    // readableConfig leaves its text as it is.
    return type && isFilledText(originalId) && !isExpression(originalId) ? [{ field, type, originalId }] : [];
  });

/** Its settings for people, with names in place of ids. */
export const readableConfig = (
  node: Pick<OrchestrationNode, "componentKey" | "config">,
  namesOf: ReturnType<typeof resourceNames>,
): ValueRecord => ({
  ...node.config,
  ...Object.fromEntries(
    referencesOf(node).map(({ field, type, originalId }) => [
      field,
      namesOf(type)?.get(originalId) ?? originalId,
    ]),
  ),
});
