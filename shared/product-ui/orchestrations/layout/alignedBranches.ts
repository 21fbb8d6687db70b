/*
 * Computes positions across the layout's direction for a forest of nodes, in two passes. measure
 * goes from the leaves up and records how far each subtree reaches around its root, then place
 * goes down and turns those relative offsets into positions. Trees stand side by side, nodeGap
 * apart.
 */
import { known } from "./known.ts";
import { compareInEnglish, type OrchestrationLayoutEdge, type OrchestrationLayoutNode } from "./records.ts";

interface Subtree {
  /** How far it reaches on both sides of its root's centre. */
  readonly left: number;
  readonly right: number;
  readonly children: readonly { readonly id: string; readonly offset: number }[];
}

/** Lays a tree out with every node centred over its children; undefined when the graph is none or wants none. */
export function computeAlignedBranchOffsets(
  workNodes: readonly OrchestrationLayoutNode[],
  workEdges: readonly OrchestrationLayoutEdge[],
  crossExtent: "width" | "height",
  nodeGap: number,
): Map<string, number> | undefined {
  if (!workEdges.some(({ alignAllBranches }) => alignAllBranches)) return undefined;
  const parents = new Map<string, string>();
  for (const { source, target } of workEdges) {
    // Several edges from one source are fine, but a second source means this is no tree. Checking
    // first also keeps measure from recursing without end, as a cycle reachable from a root needs
    // a node with two parents.
    if ((parents.get(target) ?? source) !== source) return undefined;
    parents.set(target, source);
  }
  const outgoing = Map.groupBy(workEdges, ({ source }) => source);
  const extents = new Map(workNodes.map((node) => [node.id, node[crossExtent]]));
  const subtrees = new Map<string, Subtree>();

  // Parallel edges to one target count as a single child.
  const childrenOf = (id: string) =>
    [...new Map((outgoing.get(id) ?? []).map((edge) => [edge.target, edge])).values()].sort(
      (one, other) =>
        one.sourcePortOrder - other.sourcePortOrder || compareInEnglish(one.target, other.target),
    );

  function measure(id: string): Subtree {
    let cursor = 0;
    const children = childrenOf(id).map(({ target }) => {
      const tree = measure(target);
      const centre = cursor - tree.left;
      cursor += tree.right - tree.left + nodeGap;
      return { id: target, centre, tree };
    });
    // Two leaves of 100 with a gap of 20 have their centres at 50 and 170. The middle is 110, so
    // their offsets are -60 and 60, and the subtree reaches from -110 to 110.
    const middle = ((children[0]?.centre ?? 0) + (children.at(-1)?.centre ?? 0)) / 2;
    const half = known(extents.get(id)) / 2;
    const subtree = {
      left: Math.min(-half, ...children.map(({ centre, tree }) => centre - middle + tree.left)),
      right: Math.max(half, ...children.map(({ centre, tree }) => centre - middle + tree.right)),
      children: children.map((child) => ({ id: child.id, offset: child.centre - middle })),
    };
    subtrees.set(id, subtree);
    return subtree;
  }

  const positions = new Map<string, number>();
  function place(id: string, centre: number): void {
    // Stores the node's leading edge, not its centre.
    positions.set(id, centre - known(extents.get(id)) / 2);
    for (const child of known(subtrees.get(id)).children) place(child.id, centre + child.offset);
  }

  let cursor = 0;
  const roots = workNodes.filter(({ id }) => !parents.has(id)).map(({ id }) => id);
  for (const root of roots.sort(compareInEnglish)) {
    const { left, right } = measure(root);
    // Moves the root so that the leftmost reach of its tree falls on the cursor.
    place(root, cursor - left);
    cursor += right - left + nodeGap;
  }
  // Nodes in a cycle all have parents, so no root leads to them and they are missing from the
  // count.
  return positions.size === workNodes.length ? positions : undefined;
}
