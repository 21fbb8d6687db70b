import { isPrimary, type OrchestrationLayoutEdge } from "./records.ts";

/**
 * The nodes that one way reaches early and another late: a node that leads to one of them also leads to another of
 * its sources, and to an end elsewhere. They stand beside the main flow.
 */
export function findReconvergentMergeTargets(
  nodes: readonly { readonly id: string }[],
  edges: readonly OrchestrationLayoutEdge[],
): Set<string> {
  const sources = new Map<string, Set<string>>();
  const primary = new Map<string, string[]>();
  const leading = new Set<string>();
  for (const edge of edges) {
    leading.add(edge.source);
    const known = sources.get(edge.target);
    if (known) known.add(edge.source);
    else sources.set(edge.target, new Set([edge.source]));
    if (!isPrimary(edge)) continue;
    const targets = primary.get(edge.source);
    if (targets) targets.push(edge.target);
    else primary.set(edge.source, [edge.target]);
  }

  function isEarly(start: string, merge: string, others: ReadonlySet<string>): boolean {
    let reachesOther = false;
    let reachesEnd = false;
    const visited = new Set([start]);
    for (const id of visited) {
      reachesOther ||= id !== start && others.has(id);
      reachesEnd ||= !leading.has(id);
      if (reachesOther && reachesEnd) return true;
      for (const target of primary.get(id) ?? []) if (target !== merge) visited.add(target);
    }
    return false;
  }

  return new Set(
    nodes.flatMap(({ id }) => {
      const before = sources.get(id);
      return before && before.size > 1 && before.values().some((start) => isEarly(start, id, before))
        ? id
        : [];
    }),
  );
}
