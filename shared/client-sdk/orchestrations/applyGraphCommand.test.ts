import { expect, test } from "vitest";
import { applyGraphCommand, groupSelectedNodes, type EditableGraph } from "./applyGraphCommand.ts";
import type { OrchestrationEdge, OrchestrationNode } from "./graph.ts";

const node = (id: string, groupId?: string, componentKey = "native.output"): OrchestrationNode => ({
  id,
  componentKey,
  position: { x: 100, y: 100 },
  config: {},
  frozen: false,
  minimized: false,
  ...(groupId !== undefined && { groupId }),
});
const edge = (sourceNodeId: string, targetNodeId: string): OrchestrationEdge => ({
  id: `${sourceNodeId}-${targetNodeId}`,
  sourceNodeId,
  sourcePort: "out",
  targetNodeId,
  targetPort: "in",
});
const graph = (nodes: OrchestrationNode[], edges: OrchestrationEdge[] = []): EditableGraph => ({
  nodes,
  edges,
  selectedNodeIds: [],
  viewport: { x: 0, y: 0, zoom: 1 },
});
const groups = ({ nodes }: EditableGraph) =>
  Object.fromEntries(nodes.map(({ id, groupId }) => [id, groupId]));

test("deleting a group takes its members and their edges at any depth", () => {
  const nested = graph(
    [
      node("outer", undefined, "native.group"),
      node("inner", "outer", "native.group"),
      node("a", "inner"),
      node("b"),
    ],
    [edge("b", "a")],
  );
  const left = applyGraphCommand(nested, { type: "DELETE_NODES", nodeIds: ["outer"] });
  expect([groups(left), left.edges]).toEqual([{ b: undefined }, []]);
});

test("nodes are grouped within their common group and freed into it", () => {
  const before = graph([node("outer", undefined, "native.group"), node("a", "outer"), node("b", "outer")]);
  const grouped = applyGraphCommand(before, {
    type: "GROUP_NODES",
    nodeIds: ["a", "b"],
    label: "Both",
    groupId: "new",
  });
  expect(groups(grouped)).toEqual({ outer: undefined, a: "new", b: "new", new: "outer" });
  expect(groupSelectedNodes(before.nodes, ["a", "a"], "new", "")).toBeUndefined();
  expect(groupSelectedNodes(before.nodes, ["a", "gone"], "new", "")).toBeUndefined();
  const freed = applyGraphCommand(grouped, { type: "UNGROUP_NODES", groupIds: ["new"] });
  expect(groups(freed)).toEqual(groups(before));
});

test("an edit of something that is gone changes nothing, and a repeated one happens once", () => {
  const before = graph([node("a"), node("b")]);
  const add = { type: "ADD_EDGE", edge: edge("a", "b") } as const;
  const once = applyGraphCommand(before, add);
  expect(applyGraphCommand(once, add).edges).toHaveLength(1);
  expect(applyGraphCommand(before, { type: "ADD_EDGE", edge: edge("a", "gone") })).toBe(before);
  expect(
    applyGraphCommand(before, { type: "UPDATE_NODE", nodeId: "gone", config: { label: "x" } }).nodes,
  ).toEqual(before.nodes);
});
