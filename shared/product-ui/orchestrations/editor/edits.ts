/*
 * Works out the graph commands for adding, inserting, moving and deleting nodes and for converting
 * edges; it applies none of them itself. New nodes and edges are drafted with fresh ids, placed by
 * the flow's direction and joined through matching ports. When a node is added after another or
 * put on an edge, a shared step then shifts what the grown containers would cover. The commands
 * have to be applied in the order given, because later ones refer to nodes added before and may
 * replace positions set before.
 */
import { withMembers } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { defaultNodeSize, FLOW_SPACING, overlaps, type MeasuredSizes } from "./canvas/geometry.ts";
import { enclosingGroups, frameAround } from "./canvas/groups.ts";
import { collectDownstreamNodeIds, findFreePositionAfterNode } from "./canvas/placement.ts";
import { matchingInput, matchingOutput, type Connection, type OpenEnd } from "./connections.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges" | "viewport">;

export interface AddedNode {
  readonly nodeId: string;
  readonly commands: readonly OrchestrationGraphCommand[];
}

const rounded = ({ x, y }: OrchestrationPoint) => ({ x: Math.round(x), y: Math.round(y) });

/**
 * A graph without a layout direction flows down. The axis for spacing and shifting follows from
 * this: y for "DOWN", x otherwise.
 */
export const flowDirection = ({ viewport }: Pick<Graph, "viewport">) => viewport.layoutDirection ?? "DOWN";

export const draftNode = (
  componentKey: string,
  position: OrchestrationPoint,
  groupId?: string,
): OrchestrationNode => ({
  id: crypto.randomUUID(),
  componentKey,
  position: rounded(position),
  config: newNodeConfiguration(componentKey),
  frozen: false,
  minimized: false,
  ...(groupId !== undefined && { groupId }),
});

export const draftEdge = (connection: Connection): OrchestrationEdge => ({
  id: crypto.randomUUID(),
  ...connection,
  mapping: { kind: "FIELD", transform: "NONE", sourcePath: "", targetPath: "", expression: "" },
});

/** A new node at the place, connected where it was asked for. */
export function addNode(
  componentKey: string,
  position: OrchestrationPoint,
  end: OpenEnd | undefined,
  groupId = end?.node.groupId,
): AddedNode {
  // The draft comes before the port is looked for, since matching reads its component key and
  // configuration.
  const node = draftNode(componentKey, position, groupId);
  const alone: AddedNode = { nodeId: node.id, commands: [{ type: "ADD_NODE", node }] };
  if (!end) return alone;
  const isAfter = end.side === "after";
  const port = isAfter ? matchingInput(end.node, end.port, node) : matchingOutput(node, end.node, end.port);
  // Without a matching port the node is still added, just unconnected.
  if (port === undefined) return alone;
  const edge = draftEdge(
    isAfter
      ? { sourceNodeId: end.node.id, sourcePort: end.port, targetNodeId: node.id, targetPort: port }
      : { sourceNodeId: node.id, sourcePort: port, targetNodeId: end.node.id, targetPort: end.port },
  );
  return { nodeId: node.id, commands: [{ type: "ADD_CONNECTED_NODE", node, edge }] };
}

/** Containers grow with what is put into them: moves what follows them out of their way. */
function makeRoom(
  { nodes, edges, viewport }: Graph,
  [first, ...others]: readonly [OrchestrationNode, ...OrchestrationNode[]],
  sizes: MeasuredSizes,
): OrchestrationGraphCommand[] {
  const isDown = flowDirection({ viewport }) === "DOWN";
  // Later entries replace earlier ones of the same id, so the nodes passed in count with their new
  // positions rather than those in `nodes`.
  const all = new Map([...nodes, first, ...others].map((node) => [node.id, node]));
  const boxOf = (node: OrchestrationNode) => ({
    ...node.position,
    ...(sizes[node.id] ?? defaultNodeSize(node)),
  });
  const positions: Record<string, OrchestrationPoint> = {};
  for (const group of enclosingGroups(first, all)) {
    const members = withMembers([...all.values()], [group.id]);
    // The frame is measured from its members, the new node among them, and not from the group's
    // own box.
    const inside = [...members].flatMap((id) => (id === group.id ? [] : (all.get(id) ?? [])));
    const { width, height } = frameAround(group, inside, sizes);
    // The spacing is added along the flow only, so that a gap stays between the frame and what
    // follows it.
    const reach = {
      ...group.position,
      width: width + (isDown ? 0 : FLOW_SPACING),
      height: height + (isDown ? FLOW_SPACING : 0),
    };
    // Members are left out: they make up the frame, and shifting them would change the size just
    // measured.
    const following = [...collectDownstreamNodeIds({ nodes, edges }, group.id, "")].flatMap((id) =>
      members.has(id) ? [] : (all.get(id) ?? []),
    );
    const startOf = ({ position }: OrchestrationNode) => (isDown ? position.y : position.x);
    const covered = following.filter((node) => overlaps(reach, boxOf(node))).map(startOf);
    if (covered.length === 0) continue;
    const start = Math.min(...covered);
    // If the reach starts at 100 and is 300 long, it ends at 400. With the nearest covered node at
    // 350, `missing` is 50, and the following nodes from 350 on move by 50. One at 340 that isn't
    // covered stays.
    const missing = (isDown ? reach.y + reach.height : reach.x + reach.width) - start;
    for (const node of following) {
      if (startOf(node) < start) continue;
      const { x, y } = node.position;
      const position = rounded(isDown ? { x, y: y + missing } : { x: x + missing, y });
      positions[node.id] = position;
      // Writes the shift back, so that the next group measures from it. A node moved for two
      // groups thus ends with both shifts in its one entry in `positions`.
      all.set(node.id, { ...node, position });
    }
  }
  return Object.keys(positions).length > 0 ? [{ type: "MOVE_NODES", positions }] : [];
}

/** As `addNode`, at the nearest free place after the node. */
export function addNodeAfter(
  graph: Graph,
  componentKey: string,
  end: OpenEnd,
  sizes: MeasuredSizes,
): AddedNode {
  const size = defaultNodeSize({ componentKey, minimized: false });
  const { groupId } = end.node;
  // What stands outside its container makes room.
  const members = groupId === undefined ? undefined : withMembers(graph.nodes, [groupId]);
  // Only the container's own nodes count as obstacles when looking for a place; `makeRoom` deals
  // with those that follow outside.
  const near = members ? graph.nodes.filter(({ id }) => members.has(id)) : graph.nodes;
  const place = { ...graph, nodes: near };
  const position = findFreePositionAfterNode(place, end.node, flowDirection(graph), size, sizes);
  const added = addNode(componentKey, position, end);
  const node = { ...draftNode(componentKey, position, groupId), id: added.nodeId };
  return { ...added, commands: [...added.commands, ...makeRoom(graph, [node], sizes)] };
}

/** Puts a new node between two others, and moves what follows out of its way. */
export function insertNodeOnEdge(
  graph: Graph,
  componentKey: string,
  edge: OrchestrationEdge,
  sizes: MeasuredSizes,
): AddedNode | undefined {
  const source = graph.nodes.find(({ id }) => id === edge.sourceNodeId);
  const target = graph.nodes.find(({ id }) => id === edge.targetNodeId);
  if (!source || !target) return undefined;
  // The target's position is provisional, until the sizes are known. The node joins the target's
  // container, not the source's.
  const node = draftNode(componentKey, target.position, target.groupId);
  const into = matchingInput(source, edge.sourcePort, node);
  const from = matchingOutput(node, target, edge.targetPort);
  // Both sides must match before anything is changed; otherwise the edge stays as it is.
  if (into === undefined || from === undefined) return undefined;
  const isDown = flowDirection(graph) === "DOWN";
  const size = defaultNodeSize(node);
  const sourceSize = sizes[source.id] ?? defaultNodeSize(source);
  const end = isDown ? source.position.y + sourceSize.height : source.position.x + sourceSize.width;
  const start = isDown ? target.position.y : target.position.x;
  // The gap has to hold the node and a spacing on either side. For a node of 100, a spacing of 50
  // and a gap of 120, `missing` is 100 + 100 - 120 = 80. Zero or less means that there is room and
  // nothing moves.
  const missing = (isDown ? size.height : size.width) + 2 * FLOW_SPACING - (start - end);
  const place = end + FLOW_SPACING;
  // Stops at the source, so that in a graph that leads back to it the source isn't pushed along
  // and the gap does widen.
  const moved = missing > 0 ? collectDownstreamNodeIds(graph, target.id, source.id) : new Set<string>();
  const positions = graph.nodes.flatMap(({ id, position: { x, y } }) =>
    moved.has(id) ? [[id, rounded(isDown ? { x, y: y + missing } : { x: x + missing, y })] as const] : [],
  );
  // In line with what follows, also when one of them is a wide frame.
  const targetSize = sizes[target.id] ?? defaultNodeSize(target);
  // Centres the node on the target across the flow: a target at 100 that is 400 wide and a node
  // 200 wide give 100 + (400 - 200) / 2 = 200.
  const x = target.position.x + (targetSize.width - size.width) / 2;
  const y = target.position.y + (targetSize.height - size.height) / 2;
  const placed = { ...node, position: rounded(isDown ? { x, y: place } : { x: place, y }) };
  const places = new Map(positions);
  // `makeRoom` must see these new positions. Its moves set whole positions and come last, so
  // starting from the old ones would undo the shift above.
  const shifted = graph.nodes.flatMap((each) => {
    const position = places.get(each.id);
    return position ? [{ ...each, position }] : [];
  });
  // The new node is added together with its incoming edge, which keeps the old edge's mapping; the
  // outgoing edge can name the node only after that and starts with a fresh mapping.
  return {
    nodeId: node.id,
    commands: [
      ...(positions.length > 0
        ? [{ type: "MOVE_NODES", positions: Object.fromEntries(positions) } as const]
        : []),
      { type: "DELETE_EDGES", edgeIds: [edge.id] },
      {
        type: "ADD_CONNECTED_NODE",
        node: placed,
        // It keeps the branch that it leaves by.
        edge: { ...edge, id: crypto.randomUUID(), targetNodeId: node.id, targetPort: into },
      },
      {
        type: "ADD_EDGE",
        edge: draftEdge({
          sourceNodeId: node.id,
          sourcePort: from,
          targetNodeId: target.id,
          targetPort: edge.targetPort,
        }),
      },
      ...makeRoom(graph, [placed, ...shifted], sizes),
    ],
  };
}

/** Moves nodes into a container, or out of every one, with what stands in them and their edges. */
export function moveToContainer(
  { nodes, edges }: Graph,
  nodeIds: readonly string[],
  containerId: string | undefined,
): OrchestrationGraphCommand[] {
  const moved = withMembers(nodes, nodeIds);
  // A container can't go into itself or into something that stands in it, so no commands result.
  if (containerId !== undefined && moved.has(containerId)) return [];
  const chosen = new Set(nodeIds);
  // Only the nodes named by the caller change their container; what merely stands in them keeps
  // its `groupId`. A member that is named along with its container leaves it and goes straight to
  // the new place.
  const drafts = nodes.flatMap((node) => {
    if (!moved.has(node.id)) return [];
    if (!chosen.has(node.id)) return [node];
    const { groupId: _former, ...free } = node;
    return [containerId === undefined ? free : { ...free, groupId: containerId }];
  });
  // One moved end is enough, so edges to nodes that stay behind are added again too.
  const kept = edges.filter(
    ({ sourceNodeId, targetNodeId }) => moved.has(sourceNodeId) || moved.has(targetNodeId),
  );
  // Nodes and edges return under their former ids, the nodes first because the edges refer to
  // them.
  return [
    { type: "DELETE_NODES", nodeIds: [...moved] },
    ...drafts.map((node) => ({ type: "ADD_NODE", node }) as const),
    ...kept.map((edge) => ({ type: "ADD_EDGE", edge }) as const),
  ];
}

export function deleteSelection(
  nodeIds: readonly string[],
  edgeIds: readonly string[],
): OrchestrationGraphCommand[] {
  // An empty list yields no command, so an empty selection gives an empty array.
  return [
    ...(edgeIds.length > 0 ? [{ type: "DELETE_EDGES", edgeIds } as const] : []),
    ...(nodeIds.length > 0 ? [{ type: "DELETE_NODES", nodeIds } as const] : []),
  ];
}

/**
 * Components whose "in" port gets its value converted to text.
 */
const TEXT_READERS = new Set([
  "native.member",
  "native.llm",
  "native.ai-worker",
  "native.digital-employee",
  "native.squad",
]);

/** Has whatever the edge carries arrive as text; undefined where it does already, or needn't. */
export function convertEdgeToText(
  edge: OrchestrationEdge,
  target: Pick<OrchestrationNode, "componentKey"> | undefined,
): OrchestrationGraphCommand | undefined {
  const { id: edgeId, sourcePort, targetPort, mapping } = edge;
  if (!target || !TEXT_READERS.has(target.componentKey) || targetPort !== "in") return undefined;
  if (mapping?.["transform"] === "STRING") return undefined;
  // The ports and the rest of the mapping are carried over unchanged; an edge without a mapping
  // gets one with just the transform.
  return {
    type: "UPDATE_EDGE",
    edgeId,
    sourcePort,
    targetPort,
    mapping: { ...mapping, transform: "STRING" },
  };
}
