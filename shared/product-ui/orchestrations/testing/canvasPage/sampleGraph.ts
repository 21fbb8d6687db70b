/*
 * Builds a definition of any size for the canvas page, the same for the same two counts. Nodes
 * fill rows from left to right and cycle through a fixed list of components; edges are worked out
 * from their index alone. Ids, positions and dates hold nothing random, so measurements can be
 * compared.
 */
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";

const COLUMNS = 20;
const KEYS = ["llm", "http-request", "condition", "web-search", "output", "web-crawler", "output", "join"];

/** Each component takes its own; a finished graph has hardly a problem. */
const SETTINGS = {
  modelId: "acme swift",
  url: "https://acme.example/orders",
  query: "orders",
  conditions: [{ field: "{{workspace.region}}", operator: "eq", value: "south" }],
};

/**
 * Pads the index to twelve digits, which keeps the shape of a UUID: kind 1 and index 7 end in
 * 000000000007. The kind, one digit, keeps nodes, edges and the definition apart.
 */
const idOf = (kind: number, index: number) =>
  `0000000${kind}-0000-4000-8000-${String(index).padStart(12, "0")}`;

/** A graph in rows, in which each node leads to the one below it and some to that one's neighbour. */
export function sampleGraph(nodeCount: number, edgeCount: number): OrchestrationDefinition {
  const nodes = Array.from({ length: nodeCount }, (_, index): OrchestrationNode => {
    // The first node is the start; after it the list repeats every eight, so nodes 8 and 16 are
    // both "llm".
    const componentKey = index === 0 ? "native.start" : `native.${KEYS[index % KEYS.length]}`;
    return {
      id: idOf(1, index),
      componentKey,
      position: { x: (index % COLUMNS) * 288, y: Math.floor(index / COLUMNS) * 156 },
      config: { ...newNodeConfiguration(componentKey), label: `Step ${index}`, ...SETTINGS },
      frozen: false,
      minimized: false,
    };
  });
  const edges = Array.from({ length: edgeCount }, (_, index): OrchestrationEdge | undefined => {
    // With 500 nodes the sources are 0 to 478, so even the neighbour below, 478 + 21 = 499,
    // exists.
    const source = index % (nodeCount - COLUMNS - 1);
    // The first 479 edges lead straight down, as 0 to 20; from index 479 on they lead one further,
    // as 0 to 21. With 21 nodes or fewer no target exists, and the filter below drops every edge.
    const target = source + COLUMNS + (index < nodeCount - COLUMNS - 1 ? 0 : 1);
    const [from, to] = [nodes[source], nodes[target]];
    return (
      from &&
      to && {
        id: idOf(2, index),
        sourceNodeId: from.id,
        sourcePort: from.componentKey === "native.condition" ? (index < nodeCount ? "true" : "false") : "out",
        targetNodeId: to.id,
        targetPort: "in",
      }
    );
  }).filter((edge) => edge !== undefined);
  return {
    id: idOf(3, 0),
    name: "Sample",
    description: "",
    version: 1,
    nodes,
    edges,
    selectedNodeIds: [],
    viewport: { x: 0, y: 0, zoom: 1 },
    undoCount: 0,
    redoCount: 0,
    createdAt: "2026-01-01T00:00:00.000Z",
    updatedAt: "2026-01-01T00:00:00.000Z",
  };
}
