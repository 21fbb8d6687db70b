/*
 * Checks where pasted copies come to stand: clear of every node already there, and in their
 * original's group only if they land on it. The first test feeds each result back into the graph,
 * so later copies meet ever more neighbours.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect, test } from "vitest";
import { defaultNodeSize, overlaps } from "./canvas/geometry.ts";
import { placeCopies } from "./landing.ts";
import { withEdits } from "./session/rebase.ts";

const node = (
  id: string,
  x: number,
  componentKey = "native.output",
  groupId?: string,
): OrchestrationNode => ({
  id,
  componentKey,
  position: { x, y: 0 },
  config: {},
  frozen: false,
  minimized: false,
  ...(groupId !== undefined && { groupId }),
});

test.each([
  ["beside its original", undefined],
  ["around the pointer", { x: 120, y: 30 }],
])("each of many copies stands free, %s", (_name, pointer) => {
  const copied = { nodes: [node(crypto.randomUUID(), 0), node(crypto.randomUUID(), 300)], edges: [] };
  let graph: EditableGraph = { ...copied, selectedNodeIds: [], viewport: { x: 0, y: 0, zoom: 1 } };
  for (let count = 0; count < 30; count += 1)
    graph = withEdits(graph, placeCopies(copied, graph, {}, pointer).commands);
  const places = graph.nodes.map((each) => ({ ...each.position, ...defaultNodeSize(each) }));
  // Two originals and 30 rounds of two copies: 2 + 30 × 2 = 62.
  expect(places).toHaveLength(62);
  // Each place is compared only with those after it, which covers every pair once and never a node
  // with itself.
  for (const [index, place] of places.entries())
    expect(places.slice(index + 1).some((other) => overlaps(place, other))).toBe(false);
});

test("a copy stays in its group only where that stands", () => {
  const copied = { nodes: [node("a", 24, "native.output", "group")], edges: [] };
  const graph = { nodes: [node("group", 0, "native.group"), ...copied.nodes], edges: [] };
  const groupAt = (pointer?: { x: number; y: number }) =>
    placeCopies(copied, graph, { group: { width: 400, height: 300 } }, pointer).commands.map(
      (command) => command.type === "ADD_NODE" && command.node.groupId,
    );
  // Without a pointer the copy is wanted at 24 + 36 = 60, well inside the group's width of 400. At
  // 5000 it is far outside, so it loses its groupId.
  expect([groupAt(), groupAt({ x: 5000, y: 0 })]).toEqual([["group"], [undefined]]);
});
