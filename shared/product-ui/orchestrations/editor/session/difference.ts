/*
 * Brings edits made on an older graph onto a newer one by comparing three states: before, mine and
 * theirs. Whatever mine changed wins, field by field, and everything else stays as theirs has it.
 * Configuration fields that both sides changed differently are reported as contested. Nodes are
 * merged before edges, because edges and group memberships are kept only where the nodes they name
 * are left.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { withItems } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import { isSealed } from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { isString, ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { replaceEqualDeep } from "@tanstack/react-query";

/**
 * replaceEqualDeep returns its first argument itself when both are deeply equal, so the identity
 * check is enough.
 */
export const isEqual = (one: unknown, other: unknown): boolean => replaceEqualDeep(one, other) === one;

/** Whether `latest` is `known`, also where a key that was typed here has come back sealed. */
export function isStill(known: unknown, latest: unknown): boolean {
  // A sealed value can't be compared with the text that was typed, so any non-empty, unsealed
  // string counts as its origin.
  if (isSealed(latest)) return known === latest || (isString(known) && known !== "" && !isSealed(known));
  if (typeof known !== "object" || typeof latest !== "object" || !known || !latest) return known === latest;
  if (isEqual(known, latest)) return true;
  const [one, other] = [known, latest] as unknown as [ValueRecord, ValueRecord];
  // Goes down key by key, since a sealed value may sit at any depth. The array check keeps an
  // empty list from passing for an empty record.
  return (
    Array.isArray(known) === Array.isArray(latest) &&
    Object.keys(one).length === Object.keys(other).length &&
    Object.keys(one).every((key) => isStill(ownValue(one, key), ownValue(other, key)))
  );
}

/** A setting that two people have changed at the same time. */
export interface ContestedField {
  readonly nodeId: string;
  readonly field: string;
  /** Undefined: they removed it. */
  readonly theirs: unknown;
  /**
   * Undefined when the field was removed here.
   */
  readonly mine: unknown;
  /** Which of the two the graph has. */
  readonly isMine: boolean;
}

/** All of a graph, or without its edges only the nodes that matter. */
export interface EditsBase {
  readonly nodes: readonly OrchestrationNode[];
  readonly edges?: readonly OrchestrationEdge[];
}

/** `theirs` with what `mine` changes in `before`. */
function mergeFields<Fields extends object>(before: Fields, mine: Fields, theirs: Fields) {
  const [former, own, other] = [before, mine, theirs] as unknown as ValueRecord[] as [
    ValueRecord,
    ValueRecord,
    ValueRecord,
  ];
  // Starts from theirs, so keys that only they have added survive without being visited below.
  const merged = new Map(Object.entries(other));
  const contested: string[] = [];
  for (const key of new Set([...Object.keys(former), ...Object.keys(own)])) {
    if (isEqual(ownValue(former, key), ownValue(own, key))) continue;
    const their = ownValue(other, key);
    // Contested only when theirs is neither the old value nor mine. From 1, with mine 2, a 3 of
    // theirs is contested, while 1 or 2 isn't.
    if (!isStill(ownValue(former, key), their) && !isStill(ownValue(own, key), their)) contested.push(key);
    // Mine wins even when contested; a key that is missing from mine was removed and goes.
    if (Object.hasOwn(own, key)) merged.set(key, own[key]);
    else merged.delete(key);
  }
  return { fields: Object.fromEntries(merged) as Fields, contested };
}

export function mergeConfiguration(
  nodeId: string,
  before: ValueRecord,
  mine: ValueRecord,
  theirs: ValueRecord,
): { readonly config: ValueRecord; readonly contested: readonly ContestedField[] } {
  const { fields: config, contested } = mergeFields(before, mine, theirs);
  return {
    config,
    contested: contested.map((field) => ({
      nodeId,
      field,
      theirs: ownValue(theirs, field),
      mine: ownValue(mine, field),
      isMine: true,
    })),
  };
}

const byId = <Item extends { readonly id: string }>(items: readonly Item[]) =>
  new Map(items.map((item) => [item.id, item]));

/** `theirs` with the difference between `before` and `mine`, for edits that write more than they change. */
export function bringOver(before: EditableGraph, mine: EditableGraph, theirs: EditableGraph) {
  const contested: ContestedField[] = [];
  const deletedNodes: OrchestrationNode[] = [];
  const [nodesBefore, nodesMine, nodesTheirs] = [before, mine, theirs].map(({ nodes }) => byId(nodes)) as [
    Map<string, OrchestrationNode>,
    Map<string, OrchestrationNode>,
    Map<string, OrchestrationNode>,
  ];
  const changedNodes = mine.nodes.flatMap((node): OrchestrationNode[] => {
    const [former, present] = [nodesBefore.get(node.id), nodesTheirs.get(node.id)];
    // Not there before, so it was added here and is taken whole.
    if (!former) return [node];
    if (isEqual(former, node)) return [];
    if (!present) {
      // A node they deleted isn't brought back. It is reported only if its configuration was
      // edited here; a mere move is lost without notice.
      if (!isEqual(former.config, node.config)) deletedNodes.push(node);
      return [];
    }
    // Merged on its own, since config would otherwise count as a single field of the node and mine
    // would replace all of theirs.
    const merged = mergeConfiguration(node.id, former.config, node.config, present.config);
    contested.push(...merged.contested);
    // Conflicts outside the configuration, such as two different positions, go to mine and aren't
    // reported.
    return [{ ...mergeFields(former, node, present).fields, config: merged.config }];
  });
  const removedNodes = before.nodes.flatMap(({ id }) => (nodesMine.has(id) ? [] : [id]));
  const placed = withItems(theirs.nodes, changedNodes, removedNodes);
  // The nodes that are left after both sides' deletions; groups and edges are checked against
  // these.
  const ids = new Set(placed.map(({ id }) => id));

  const [edgesBefore, edgesMine, edgesTheirs] = [byId(before.edges), byId(mine.edges), byId(theirs.edges)];
  const changedEdges = mine.edges.flatMap((edge): OrchestrationEdge[] => {
    const [former, present] = [edgesBefore.get(edge.id), edgesTheirs.get(edge.id)];
    if (!former) return [edge];
    // An edge they removed stays removed, even if it was changed here.
    return present && !isEqual(former, edge) ? [mergeFields(former, edge, present).fields] : [];
  });
  const removedEdges = before.edges.flatMap(({ id }) => (edgesMine.has(id) ? [] : [id]));
  return {
    graph: {
      ...theirs,
      // A group may be gone on either side.
      nodes: placed.map((node) => {
        const { groupId, ...free } = node;
        // A node whose group is gone stays in the graph and only loses its groupId.
        return groupId === undefined || ids.has(groupId) ? node : free;
      }),
      edges: withItems(theirs.edges, changedEdges, removedEdges).filter(
        ({ sourceNodeId, targetNodeId }) => ids.has(sourceNodeId) && ids.has(targetNodeId),
      ),
      viewport: mergeFields(before.viewport, mine.viewport, theirs.viewport).fields,
    },
    contested,
    deletedNodes,
  };
}
