/*
 * Works out what it means for nodes to stand in groups: which groups surround a node, how far
 * members travel with a moved container, and how large a frame must be. Membership is stored only
 * as a `groupId` on the member, so the code climbs from member to group, and each climb has to end
 * even when the ids form a loop. Positions are in one shared coordinate system and not relative to
 * the group, which is why members need moving at all.
 */
import type { OrchestrationNode, OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  defaultNodeSize,
  GROUP_MINIMUM,
  GROUP_PADDING,
  isContainer,
  type MeasuredSizes,
  type Size,
} from "./geometry.ts";

type GroupedNode = Pick<OrchestrationNode, "id" | "componentKey" | "groupId" | "position">;

/** The groups around a node, the nearest first, as far as they exist and don't come back to themselves. */
export function enclosingGroups<Node extends Pick<OrchestrationNode, "id" | "groupId">>(
  node: Node,
  byId: ReadonlyMap<string, Node>,
): Node[] {
  const groups: Node[] = [];
  for (let id = node.groupId; id !== undefined;) {
    const group = byId.get(id);
    // With a in b and b in a, a gets just b. The comparison is by identity, so `node` has to be
    // the very object that the map holds.
    if (!group || group === node || groups.includes(group)) break;
    groups.push(group);
    id = group.groupId;
  }
  return groups;
}

/** Moves what stands in moved containers along with them. */
export function propagateGroupMoves(
  nodes: readonly GroupedNode[],
  positions: ReadonlyMap<string, OrchestrationPoint>,
): ReadonlyMap<string, OrchestrationPoint> {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const moved = new Map(
    nodes.flatMap((node) => {
      const to = positions.get(node.id);
      return to && isContainer(node) ? [[node.id, { from: node.position, to }] as const] : [];
    }),
  );
  if (moved.size === 0) return positions;
  const all = new Map(positions);
  for (const node of nodes) {
    // A node with a position of its own keeps it; adding the container's move as well would shift
    // it twice.
    if (positions.has(node.id)) continue;
    const passed = new Set([node.id]);
    let id = node.groupId;
    // Stops at the nearest moved container and adds up nothing further out. If a group and the
    // group around it both move by 10, a node inside moves by 10, not 20.
    while (id !== undefined && !moved.has(id) && !passed.has(id)) {
      passed.add(id);
      id = byId.get(id)?.groupId;
    }
    const move = id === undefined || passed.has(id) ? undefined : moved.get(id);
    if (!move) continue;
    const { x, y } = node.position;
    // A container that goes from 100 to 130 takes a member from 150 to 180.
    all.set(node.id, { x: x + move.to.x - move.from.x, y: y + move.to.y - move.from.y });
  }
  return all;
}

const configured = (config: ValueRecord, key: "width" | "height", minimum: number) => {
  const value = config[key];
  return typeof value === "number" && Number.isFinite(value) ? value : minimum;
};

/** As large as it is configured, and around everything that stands in it. */
export function groupFrameSize(
  group: OrchestrationNode,
  nodes: readonly OrchestrationNode[],
  sizes: MeasuredSizes = {},
): Size {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Found by identity, so `group` has to be one of the objects in `nodes`.
  const members = nodes.filter((node) => node !== group && enclosingGroups(node, byId).includes(group));
  return frameAround(group, members, sizes);
}

/** As `groupFrameSize`, given what stands in the group at any depth. */
export function frameAround(
  { position, config }: OrchestrationNode,
  members: readonly OrchestrationNode[],
  sizes: MeasuredSizes = {},
): Size {
  // A configured size can enlarge the frame but never takes it below the minimum.
  let width = Math.max(GROUP_MINIMUM.width, configured(config, "width", GROUP_MINIMUM.width));
  let height = Math.max(GROUP_MINIMUM.height, configured(config, "height", GROUP_MINIMUM.height));
  for (const member of members) {
    const size = sizes[member.id] ?? defaultNodeSize(member);
    // A member 300 to the right and 240 wide needs 540 plus padding. The frame grows only to the
    // right and down, since its corner stays at the group's position.
    width = Math.max(width, member.position.x - position.x + size.width + GROUP_PADDING);
    height = Math.max(height, member.position.y - position.y + size.height + GROUP_PADDING);
  }
  return { width, height };
}
