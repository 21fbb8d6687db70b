/*
 * Computes two things that placement needs for edges: how wide the room between neighbouring
 * layers must be, and which outgoing edges a source is lined up with. The room is counted from the
 * distinct source ports that meet at one target port or leave one node, so several edges from the
 * same port share a lane.
 */
import { isPrimary, type OrchestrationLayoutEdge, type OrchestrationLayoutRequest } from "./records.ts";

const distinct = <Key>(groups: Map<Key, Set<string>>, group: Key, value: string) => {
  const values = groups.get(group);
  if (values) values.add(value);
  else groups.set(group, new Set([value]));
};

/**
 * Starting at 1 keeps room for one lane even where no edge enters or leaves.
 */
const largest = (groups: ReadonlyMap<unknown, ReadonlySet<string>>) =>
  groups.values().reduce((most, { size }) => Math.max(most, size), 1);

/** The room between a layer and the next: a lane for each edge that turns there. */
export function computeLayerGap(
  { edges, spacing }: Pick<OrchestrationLayoutRequest, "edges" | "spacing">,
  ranks: ReadonlyMap<string, number>,
  layer: number,
): number {
  const entering = new Map<string, Set<string>>();
  const leaving = new Map<string, Set<string>>();
  let gap = spacing.layer;
  for (const { source, target, sourcePortOrder, targetPort = "in", minimumGap = 0 } of edges) {
    const enters = ranks.get(target) === layer + 1;
    const leaves = ranks.get(source) === layer;
    if (enters) distinct(entering, `${targetPort}\0${target}`, `${sourcePortOrder}\0${source}`);
    if (leaves) distinct(leaving, source, `${sourcePortOrder}`);
    if (enters && leaves) gap = Math.max(gap, minimumGap);
  }
  // Five ports leaving one node at a clearance of 20 need 20 * (5 + 1) = 120, which wins over a
  // layer spacing of 80.
  return Math.max(gap, spacing.clearance * (Math.max(largest(entering), largest(leaving)) + 1));
}

/** The edges whose targets their source is centred over. */
export function alignedEdges(outgoing: readonly OrchestrationLayoutEdge[]): OrchestrationLayoutEdge[] {
  if (outgoing.some(({ alignAllBranches }) => alignAllBranches)) return [...outgoing];
  const primary = outgoing.filter(isPrimary);
  const first = Math.min(...primary.map(({ sourcePortOrder }) => sourcePortOrder));
  return primary.filter(({ sourcePortOrder }) => sourcePortOrder === first);
}
