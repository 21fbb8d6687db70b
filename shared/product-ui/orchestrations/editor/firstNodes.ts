/*
 * Builds the pair of commands that begins a graph: an entry node at a given point and an output
 * node straight below it, joined by one edge. A component that isn't an entry is refused before
 * anything is drafted.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { draftEdge, draftNode } from "./edits.ts";

const VERTICAL_GAP = 180;

/** The first two nodes of a graph: what starts it, and what it gives. */
export function createEntryAndOutputNodeCommands(
  entryComponentKey: string,
  { x, y }: OrchestrationPoint,
  verticalGap = VERTICAL_GAP,
): [OrchestrationGraphCommand, OrchestrationGraphCommand] {
  if (findComponent(entryComponentKey)?.role !== "entry") throw new Error("无法创建入口节点");
  const entry = draftNode(entryComponentKey, { x, y });
  const output = draftNode("native.output", { x, y: y + verticalGap });
  const edge = draftEdge({
    sourceNodeId: entry.id,
    sourcePort: "out",
    targetNodeId: output.id,
    targetPort: "in",
  });
  // The order counts: the second command's edge starts at the node that the first one adds.
  return [
    { type: "ADD_NODE", node: entry },
    { type: "ADD_CONNECTED_NODE", node: output, edge },
  ];
}
