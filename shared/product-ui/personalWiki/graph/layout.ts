/*
 * Decides which notes of a link graph are drawn and where. One function cuts the graph down to the
 * surroundings of a note; the other runs a force simulation over whatever graph it gets and
 * returns a position for each node id. The simulation works in short slices and can be aborted
 * between them.
 */
import {
  forceCollide,
  forceLink,
  forceManyBody,
  forceSimulation,
  forceX,
  forceY,
  type SimulationLinkDatum,
  type SimulationNodeDatum,
} from "d3-force";
import type { WikiLinkGraph } from "./useWikiGraph.ts";

const TICKS = 240;
const SLICE_MS = 8;
/** More can't be told apart. */
const MAX_NEIGHBOURS = 120;

/** The nodes at most two links away, the nearest first. */
export function neighbourhood(
  { graphNodes, graphEdges, graphTruncated }: WikiLinkGraph,
  path: string,
): WikiLinkGraph {
  const near = new Set([path]);
  for (let distance = 0; distance < 2; distance += 1) {
    // The copy keeps a round to one step. With links A to B, B to C and C to D, starting at A, the
    // first round adds B and the second C, while D stays out whatever the order of the edges.
    const last = new Set(near);
    for (const { sourceNodeId, targetNodeId } of graphEdges) {
      // An edge adds one node at most, so checking before each edge keeps the set within the
      // limit.
      if (near.size >= MAX_NEIGHBOURS) break;
      if (last.has(sourceNodeId)) near.add(targetNodeId);
      else if (last.has(targetNodeId)) near.add(sourceNodeId);
    }
  }
  return {
    graphNodes: graphNodes.filter(({ id }) => near.has(id)),
    graphEdges: graphEdges.filter(
      ({ sourceNodeId, targetNodeId }) => near.has(sourceNodeId) && near.has(targetNodeId),
    ),
    graphTruncated,
  };
}

interface PlacedNode extends SimulationNodeDatum {
  readonly id: string;
}

export type Places = ReadonlyMap<string, { readonly x: number; readonly y: number }>;

/** Works between frames, so that a large graph holds up nothing. */
export async function placeNodes(
  graph: WikiLinkGraph,
  centre: string | undefined,
  signal: AbortSignal,
): Promise<Places> {
  // Fixed coordinates pin the centre to the origin, and the other nodes settle around it.
  const nodes: PlacedNode[] = graph.graphNodes.map(({ id }) =>
    id === centre ? { id, fx: 0, fy: 0 } : { id },
  );
  // The link force replaces these ids with node objects, so it gets objects of its own and the
  // graph's edges stay untouched. It throws when an end is missing from the nodes.
  const links: SimulationLinkDatum<PlacedNode>[] = graph.graphEdges.map(({ sourceNodeId, targetNodeId }) => ({
    source: sourceNodeId,
    target: targetNodeId,
  }));
  // A simulation starts its own timer when it is made; stopping it leaves the ticks to the loop
  // below.
  const simulation = forceSimulation(nodes)
    .force(
      "links",
      forceLink<PlacedNode, SimulationLinkDatum<PlacedNode>>(links)
        .id(({ id }) => id)
        .distance(110),
    )
    .force("apart", forceManyBody().strength(-420).distanceMax(900))
    .force("room", forceCollide(46))
    .force("x", forceX().strength(0.06))
    .force("y", forceY().strength(0.09))
    .stop();
  // If a tick takes 0.1 ms, a slice fits about 80 of them, and the 240 are done after about three
  // slices.
  for (let tick = 0; tick < TICKS;) {
    const end = performance.now() + SLICE_MS;
    while (tick < TICKS && performance.now() < end) {
      simulation.tick();
      tick += 1;
    }
    // oxlint-disable-next-line no-await-in-loop -- gives the page a turn
    await new Promise((resolve) => setTimeout(resolve));
    // Checked after the pause, as an abort can only arrive while the page has its turn.
    signal.throwIfAborted();
  }
  return new Map(nodes.map(({ id, x = 0, y = 0 }) => [id, { x, y }]));
}
