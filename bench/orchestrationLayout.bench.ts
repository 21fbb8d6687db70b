/** Tidying the largest usual graph, against a plain layered layout of the same nodes. */
import dagre from "@dagrejs/dagre";
import { layoutOrchestrationGraph } from "../shared/product-ui/orchestrations/layout/layoutGraph.ts";
import type { OrchestrationLayoutRequest } from "../shared/product-ui/orchestrations/layout/records.ts";
import { median, report } from "./report.ts";

const NODES = 500;
const EDGES = 800;

/** A flow with branches that meet again, side branches for failures, and now and then an edge that leads far. */
function graph(seed: number): OrchestrationLayoutRequest {
  // The same seed gives the same graph in every run, so results can be compared. The product stays
  // below 2^53, so the arithmetic is exact; a seed of 0 would give nothing but zeros.
  let state = seed;
  const next = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const edges = Array.from({ length: EDGES }, (_, at) => {
    // The first 499 edges give nodes 1 to 499 one incoming edge each, so the graph hangs together.
    // The other 301 join random places.
    const isTree = at < NODES - 1;
    const target = isTree ? at + 1 : 1 + next(NODES - 1);
    // The source lies 1 to 8 nodes before the target, or up to 60 for about one in ten of the
    // extra edges. Target 100 with a draw of 7 gives source 92. As it is always smaller than the
    // target, no cycle can arise.
    const source = Math.max(0, target - 1 - next(isTree || next(10) > 0 ? 8 : 60));
    return {
      id: `edge-${at}`,
      source: `node-${source}`,
      target: `node-${target}`,
      sourcePortOrder: next(3),
      ...(next(12) === 0 && { branchKind: "ERROR" }),
    };
  });
  return {
    nodes: Array.from({ length: NODES }, (_, at) => ({
      id: `node-${at}`,
      x: next(5000),
      y: next(5000),
      width: 240,
      height: 80 + next(80),
      frozen: false,
      decoration: false,
    })),
    edges,
    scope: "ALL",
    scopeNodeIds: [],
    direction: "DOWN",
    spacing: { node: 48, layer: 72, clearance: 24 },
    graphDigest: "bench",
  };
}

function layoutWithDagre({ nodes, edges }: OrchestrationLayoutRequest): void {
  // Extra edges can repeat a pair of nodes, so the graph has to be a multigraph and each edge
  // needs its id as a name; otherwise a repeated pair would overwrite the first.
  const other = new dagre.graphlib.Graph({ multigraph: true });
  // The same direction and distances as in the request, so both layouts solve a like task.
  other.setGraph({ rankdir: "TB", nodesep: 48, ranksep: 72 });
  other.setDefaultEdgeLabel(() => ({}));
  for (const { id, width, height } of nodes) other.setNode(id, { width, height });
  for (const { id, source, target } of edges) other.setEdge(source, target, {}, id);
  dagre.layout(other);
}

const milliseconds = (run: () => void) => {
  const start = performance.now();
  run();
  return performance.now() - start;
};

const graphs = [1, 2, 3, 4, 5].map(graph);
const ours = graphs.map((given) =>
  milliseconds(() => {
    const result = layoutOrchestrationGraph(given);
    // A refused layout may return quickly, and its time must not pass for a good result.
    if (!result.ok) throw new Error(result.code);
  }),
);
const theirs = graphs.map((given) => milliseconds(() => layoutWithDagre(given)));
console.log(`a plain layered layout: ${median(theirs).toFixed(0)} ms`);
report(`tidying ${NODES} nodes and ${EDGES} edges`, median(ours), "ms", median(theirs));
