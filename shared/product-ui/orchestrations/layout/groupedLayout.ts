/*
 * Lays out a graph with nested groups by recursion, using the `layout` callback for each level as
 * if its members were plain nodes. The request's nodes are copied, and all steps change those
 * copies. The inner groups of a level are finished first, since their sizes feed into it; the
 * level is then projected, condensed, laid out and moved, and its group is fitted round it. Moving
 * a group later carries its contents along. The finished copies are compared with the request
 * before positions and changed group sizes are returned.
 */
import type { OrchestrationLayoutDirection } from "@corvane/client-sdk/orchestrations/graph.ts";
import { condenseStronglyConnectedComponents, projectEdgesToGroupLevel } from "./groupProjection.ts";
import { known } from "./known.ts";
import {
  axesOf,
  compareLayoutIds,
  isInBounds,
  layoutFailure,
  layoutSuccess,
  type IsCancelled,
  type OrchestrationLayoutFailure,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
  type OrchestrationLayoutResult,
  type Size,
} from "./records.ts";

/**
 * A node may stand in exactly this many groups; one more makes the graph invalid.
 */
const MAX_GROUP_DEPTH = 32;

type Mutable<Item> = { -readonly [Key in keyof Item]: Item[Key] };
type WorkingNode = Mutable<OrchestrationLayoutNode>;

/**
 * Without these two fields the callback receives a graph with no nesting.
 */
const flat = (node: OrchestrationLayoutNode): OrchestrationLayoutNode => ({
  ...node,
  groupId: undefined,
  isGroup: false,
});

/** The groups around each node, the nearest first; or the node whose groups lead nowhere. */
function groupChains(nodes: readonly WorkingNode[]): Map<string, WorkingNode[]> | string {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const chains = new Map<string, WorkingNode[]>();
  for (const node of nodes) {
    const chain: WorkingNode[] = [];
    for (let id = node.groupId; id !== undefined; id = known(chain.at(-1)).groupId) {
      const group = byId.get(id);
      // The walk fails on an id that is no group, on a group that contains itself and on a loop
      // further out, so every chain that is returned ends at the top level.
      if (!group?.isGroup || group === node || chain.includes(group) || chain.length === MAX_GROUP_DEPTH)
        return node.id;
      chain.push(group);
    }
    chains.set(node.id, chain);
  }
  return chains;
}

/** Lays groups out from the inside out; each then stands among its neighbours as one node. */
export function layoutGroupedOrchestrationGraph(
  request: OrchestrationLayoutRequest,
  isCancelled: IsCancelled,
  layout: (part: OrchestrationLayoutRequest) => OrchestrationLayoutResult,
): OrchestrationLayoutResult {
  const nodes: WorkingNode[] = request.nodes.map((node) => ({ ...node }));
  const found = groupChains(nodes);
  if (typeof found === "string") return layoutFailure(request, "INVALID_GRAPH", [found]);
  // The nested functions are hoisted and do not see the narrowing of `found`; this constant has
  // the map type alone.
  const chains = found;
  // Nothing can move in this call, as all nodes are frozen and none is selected. It serves to
  // reject a bad graph before any group is touched, and its positions are ignored.
  const validation = layout({
    ...request,
    scope: "SELECTION",
    scopeNodeIds: [],
    nodes: request.nodes.map((node) => ({ ...flat(node), frozen: true })),
  });
  if (!validation.ok) return validation;

  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Direct members only, with the top level under `undefined`; `contents` below holds the nodes at
  // every depth.
  const membersOf = Map.groupBy(nodes, ({ groupId }) => groupId);
  const contents = new Map<string, WorkingNode[]>(nodes.map(({ id }) => [id, []]));
  for (const node of nodes)
    for (const { id } of known(chains.get(node.id))) known(contents.get(id)).push(node);
  // The nested functions read these constants, so they must be set before the first level is laid
  // out, and this one needs the chains.
  const movable = movableIds();
  const { spacing } = request;
  const pathGap = Math.max(spacing.layer, 2 * spacing.clearance);

  const failure = layoutLevel(undefined);
  if (failure) return failure;

  const groupSizes: [string, Size][] = [];
  for (const [at, node] of nodes.entries()) {
    const { id, x, y, width, height } = node;
    // The copies keep the request's order, so the same index finds the original.
    const before = known(request.nodes[at]);
    const hasMoved = x !== before.x || y !== before.y;
    if (!isInBounds(node) || (hasMoved && !movable.has(id)))
      return layoutFailure(request, "CONSTRAINT_CONFLICT", [id]);
    if (node.isGroup && (width !== before.width || height !== before.height))
      groupSizes.push([id, { width, height }]);
  }
  return layoutSuccess(
    request,
    new Map(nodes.map(({ id, x, y }) => [id, { x, y }])),
    Object.fromEntries(groupSizes),
  );

  /** A group moves only when all in it may. */
  function movableIds(): Set<string> {
    // Selecting a group selects all that stands in it, while one frozen group or node is enough to
    // hold its contents.
    const scope = request.scope === "ALL" ? undefined : new Set(request.scopeNodeIds);
    const mayMove = (node: WorkingNode) => {
      const around = [node, ...known(chains.get(node.id))];
      return !around.some(({ frozen }) => frozen) && (!scope || around.some(({ id }) => scope.has(id)));
    };
    const fixed = nodes.filter((node) => !mayMove(node));
    const ids = new Set(nodes.map(({ id }) => id));
    // A fixed node also pins every group around it, but not its siblings: in a group with one
    // frozen and one free node, the group stays and the free node may still move.
    for (const node of fixed) for (const { id } of [node, ...known(chains.get(node.id))]) ids.delete(id);
    return ids;
  }

  function move(node: WorkingNode, dx: number, dy: number): void {
    if (dx === 0 && dy === 0) return;
    // The contents include nested nodes at all depths, so one loop moves each of them once;
    // recursing here would move them several times.
    for (const moved of [node, ...known(contents.get(node.id))]) {
      moved.x += dx;
      moved.y += dy;
    }
  }

  function directionOf(group: WorkingNode | undefined): OrchestrationLayoutDirection {
    // The nearest group with a direction of its own decides, starting with this one.
    const around = group ? [group, ...known(chains.get(group.id))] : [];
    return around.find(({ layoutDirection }) => layoutDirection)?.layoutDirection ?? request.direction;
  }

  /** The member of the group that a node is or stands in. */
  function representativeIn(group: WorkingNode | undefined) {
    // The search goes outwards from the node. It yields the node itself for a direct member, the
    // enclosing member for a deeper node and undefined for one outside the group.
    return (id: string): string | undefined =>
      [known(byId.get(id)), ...known(chains.get(id))].find(({ groupId }) => groupId === group?.id)?.id;
  }

  function layoutLevel(group: WorkingNode | undefined): OrchestrationLayoutFailure | undefined {
    if (isCancelled()) return layoutFailure(request, "CANCELLED");
    // Such a group is skipped with everything nested in it, and also keeps its size.
    if (group?.preserveContents) return undefined;
    const members = (membersOf.get(group?.id) ?? []).toSorted((one, other) =>
      compareLayoutIds(one.id, other.id),
    );
    for (const member of members) {
      const inner = member.isGroup ? layoutLevel(member) : undefined;
      if (inner) return inner;
    }
    // A full layout may rearrange the whole level. Otherwise only the movable members are passed
    // as a selection, and the rest are frozen.
    const isFull =
      members.every(({ id }) => movable.has(id)) &&
      (request.scope === "ALL" || !members.some(({ decoration }) => decoration));
    const direction = directionOf(group);
    const axes = axesOf(direction);
    const projected = projectEdgesToGroupLevel(
      byId,
      request.edges,
      representativeIn(group),
      direction,
      isCancelled,
      pathGap,
    );
    const ids = members.map(({ id }) => id);
    const { edges, cycles } = condenseStronglyConnectedComponents(ids, projected, byId, direction, pathGap);
    // Offsets apply only to a full layout; the fallback turns both `false` and `undefined` into 0.
    const offsetOf = (id: string) => (isFull && cycles?.offsets.get(id)) || 0;

    // Each member is made longer by its offset so that its layer reserves the room, and is moved
    // by the offset afterwards. A member 80 long with an offset of 100 is laid out as 180 and ends
    // up in the last 80.
    const result = layout({
      ...request,
      direction,
      edges,
      scope: isFull ? "ALL" : "SELECTION",
      scopeNodeIds: isFull ? [] : ids.filter((id) => movable.has(id)),
      nodes: members.map((member) => ({
        ...flat(member),
        frozen: !movable.has(member.id),
        [axes.flowExtent]: member[axes.flowExtent] + offsetOf(member.id),
        ...(cycles && { rankHint: cycles.rankHints.get(member.id) }),
      })),
    });
    if (!result.ok) return result;
    for (const member of members) {
      // The own-property test keeps an id such as "constructor" from finding something inherited.
      // A member without a position stays where it is.
      const corner = Object.hasOwn(result.positions, member.id) ? known(result.positions[member.id]) : member;
      const offset = offsetOf(member.id);
      const [dx, dy] = axes.flow === "x" ? [offset, 0] : [0, offset];
      move(member, corner.x - member.x + dx, corner.y - member.y + dy);
    }
    return group && fitGroup(group, members, isFull, direction);
  }

  function fitGroup(
    group: WorkingNode,
    members: readonly WorkingNode[],
    isFull: boolean,
    direction: OrchestrationLayoutDirection,
  ): OrchestrationLayoutFailure | undefined {
    const { minimumWidth = 0, minimumHeight = 0 } = group;
    const padding = group.contentPadding ?? spacing.clearance;
    const inset = group.contentInsetY ?? spacing.node;
    const canMove = movable.has(group.id);
    if (members.length === 0) {
      if (canMove && group.fitContents) {
        // A minimum of 0 counts as unset here and leaves the current size.
        group.width = minimumWidth || group.width;
        group.height = minimumHeight || group.height;
      }
      return undefined;
    }

    const minX = Math.min(...members.map(({ x }) => x));
    const minY = Math.min(...members.map(({ y }) => y));
    const maxX = Math.max(...members.map(({ x, width }) => x + width));
    const maxY = Math.max(...members.map(({ y, height }) => y + height));
    const moveAll = (dx: number, dy: number) => {
      for (const member of members) move(member, dx, dy);
    };
    // Only then may the group take a new size that is smaller than before.
    const isFitted = isFull && canMove && group.fitContents;
    if (isFitted) {
      const isDown = direction === "DOWN";
      const { cross, crossExtent } = axesOf(direction);
      const centres = axisMembers(group).map((node) => node[cross] + node[crossExtent] / 2);
      // The axis is the mean centre of the entry or exit members, or the middle of the contents if
      // there are none.
      const axis =
        centres.length > 0
          ? centres.reduce((sum, centre) => sum + centre, 0) / centres.length
          : isDown
            ? (minX + maxX) / 2
            : (minY + maxY) / 2;
      // A group that centres its flow has as much room on one side of it as on the other.
      const centresX = isDown && !group.visualGroup;
      const centresY = !isDown && !group.visualGroup;
      // Both halves take the size of the larger one. Contents from 0 to 200 with the axis at 60
      // and a padding of 20 give 2 * (140 + 20) = 320.
      group.width = Math.max(
        minimumWidth,
        centresX ? 2 * (Math.max(axis - minX, maxX - axis) + padding) : maxX - minX + 2 * padding,
      );
      group.height = Math.max(
        minimumHeight,
        centresY ? 2 * Math.max(axis - minY + inset, maxY - axis + padding) : maxY - minY + inset + padding,
      );
      // A centred axis lands in the middle of the group, even when the minimum size makes it
      // larger than its contents need; in the other direction the contents start at the padding or
      // inset.
      moveAll(
        centresX ? group.x + group.width / 2 - axis : group.x + padding - minX,
        centresY ? group.y + group.height / 2 - axis : group.y + inset - minY,
      );
    } else if (isFull) moveAll(group.x + padding - minX, group.y + inset - minY);

    // Here the group only grows, towards higher coordinates, so its corner and the room it already
    // had remain.
    if (canMove && !isFitted)
      for (const { x, y, width, height } of members) {
        group.width = Math.max(group.width, x + width - group.x + padding);
        group.height = Math.max(group.height, y + height - group.y + padding);
      }

    const outside = members.filter((member) => {
      const sizes = [group, member].flatMap(({ x, y, width, height }) => [
        Math.abs(x),
        Math.abs(y),
        width,
        height,
      ]);
      // The tolerance grows with the largest value involved, since rounding errors do too; a fixed
      // one would fail for contents far from the origin.
      const tolerance = 8 * Number.EPSILON * Math.max(1, ...sizes, padding, inset);
      return (
        member.x < group.x + padding - tolerance ||
        member.y < group.y + inset - tolerance ||
        member.x + member.width > group.x + group.width - padding + tolerance ||
        member.y + member.height > group.y + group.height - padding + tolerance
      );
    });
    if (outside.length === 0) return undefined;
    // Reached when the contents do not fit a group that may not grow, or lie before its corner.
    return layoutFailure(
      request,
      "GROUP_BOUNDS_CONFLICT",
      [group, ...outside].map(({ id }) => id),
    );
  }

  /** The members that the group's flow enters, or else leaves, through. */
  function axisMembers(group: WorkingNode): WorkingNode[] {
    const representativeOf = representativeIn(group);
    // Entries may be deep nodes, so they are mapped to direct members first. The Set makes a
    // member with several entries count once in the mean.
    const [entries, exits] = [group.contentEntryIds, group.contentExitIds].map((ids) =>
      [...new Set((ids ?? []).map(representativeOf))].flatMap((id) =>
        id === undefined ? [] : known(byId.get(id)),
      ),
    ) as [WorkingNode[], WorkingNode[]];
    return entries.length > 0 ? entries : exits;
  }
}
