/*
 * Runs the validator and the reference parser on small graphs written with numbers in place of
 * ids. `node` and `edge` turn the numbers into UUID-shaped ids, and `problems` turns the result
 * back into short strings such as "2: CYCLE". Lists are compared in order, which ties the tests to
 * the order in which the validator collects its issues.
 */
import { expect, test } from "vitest";
import { newNodeConfiguration } from "./components/registry.ts";
import type { GraphEdge, GraphNode } from "./graph.ts";
import { validateOrchestrationGraph } from "./graphValidation.ts";
import { findUnknownUpstreamReferences, parseUpstreamReferenceTemplate } from "./references.ts";

/**
 * Pads to the twelve digits of a UUID's last part, which `problems` cuts off and reads as a number
 * again: 12 gives "000000000012" and comes back as 12.
 */
const idOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;

/**
 * Starts from the component's new configuration, so a test names only what it changes. The group
 * is compared with undefined because 0 is a usable number: one case puts a node into the start
 * node.
 */
const node = (index: number, component: string, config = {}, groupId?: number): GraphNode => ({
  id: idOf(index),
  componentKey: `native.${component}`,
  config: { ...newNodeConfiguration(`native.${component}`), ...config },
  ...(groupId !== undefined && { groupId: idOf(groupId) }),
});

const edge = (
  source: number,
  target: number,
  sourcePort = "out",
  targetPort = "in",
  mapping = {},
): GraphEdge => ({
  id: idOf(1000 * source + target),
  sourceNodeId: idOf(source),
  sourcePort,
  targetNodeId: idOf(target),
  targetPort,
  mapping,
});

/** As "node number: code", or only the code. */
const problems = (nodes: GraphNode[], edges: GraphEdge[]) =>
  validateOrchestrationGraph({ nodes, edges }).map(({ nodeId, code }) =>
    nodeId ? `${Number(nodeId.slice(-12))}: ${code}` : code,
  );

const start = node(0, "start");
const model = { modelId: "model" };

test("a sound graph has no problems", () => {
  // Nodes 3 and 6 mention node 9, which doesn't exist, yet neither may be reported: one does so
  // inside `lfx_import`, the other is a note and not a step.
  const nodes = [
    start,
    node(1, "llm", model),
    node(2, "condition", { conditions: [{ field: `{{upstream.${idOf(1)}.outputs.text}}`, operator: "eq" }] }),
    node(3, "output", {
      template: `{{${idOf(1)}.text}} {{upstream.${idOf(1)}.config.modelId}} {{${idOf(1)}.usage[0].total > 3}}`,
      lfx_import: { original_node: `{{${idOf(9)}.out}}` },
    }),
    node(4, "end"),
    node(5, "mcp-tools", { server: "s", tools: ["t"] }),
    node(6, "note", { content: `{{${idOf(9)}.out}}` }),
    node(7, "ai-worker", { agent_id: "a" }),
  ];
  // A branch can be named in two ways: edge(2, 3) uses the port "true" itself, edge(2, 4) leaves
  // from "out" and names "false" in its mapping.
  const edges = [
    edge(0, 1),
    edge(0, 7),
    edge(1, 2, "text"),
    edge(2, 3, "true"),
    edge(2, 4, "out", "in", { controlPort: "false" }),
    edge(5, 7, "tools", "tools"),
  ];
  expect(problems(nodes, edges)).toEqual([]);
  expect(problems(nodes, [...edges, edge(5, 1, "tools", "tools")])).toEqual(["1: NOT_SUPPORTED"]);
});

// Each row holds a name, nodes, edges and the expected problems. In the cycle row, taking off
// loose ends removes 0 from the front and 3 from the back, which leaves 1 and 2.
test.each<[string, GraphNode[], GraphEdge[], string[]]>([
  ["no entry", [node(1, "end")], [], ["ENTRY_MISSING"]],
  ["an unknown component", [start, node(1, "constructor")], [edge(0, 1)], ["1: COMPONENT_UNKNOWN"]],
  ["a step that nothing leads to", [start, node(1, "end")], [], ["1: UNREACHABLE"]],
  ["missing configuration", [start, node(1, "llm")], [edge(0, 1)], ["1: REQUIRED"]],
  [
    "a cycle, without the nodes before and after it",
    [start, node(1, "output"), node(2, "output"), node(3, "end")],
    [edge(0, 1), edge(1, 2), edge(2, 1), edge(2, 3)],
    ["1: CYCLE", "2: CYCLE"],
  ],
  ["an edge to a deleted node", [start], [edge(0, 1)], ["1: EDGE_NODE_MISSING"]],
  ["an edge that is there twice", [start, node(1, "end")], [edge(0, 1), edge(0, 1)], ["1: EDGE_REPEATED"]],
  [
    "a port that only an error branch has",
    [start, node(1, "llm", model), node(2, "end")],
    [edge(0, 1), edge(1, 2, "error")],
    ["2: SOURCE_PORT_UNKNOWN"],
  ],
  [
    "a decision without its branch",
    [start, node(1, "member", { member_id: "m", task_kind: "APPROVAL" }), node(2, "end")],
    [edge(0, 1), edge(1, 2)],
    ["2: SOURCE_PORT_UNKNOWN"],
  ],
  [
    "an input that isn't there",
    [start, node(1, "end")],
    [edge(0, 1, "out", "tools")],
    ["1: TARGET_PORT_UNKNOWN"],
  ],
  [
    "tools as text",
    [start, node(1, "mcp-tools", { server: "s", tools: ["t"] }), node(2, "llm", model)],
    [edge(0, 2), edge(1, 2, "tools")],
    ["2: PORT_INCOMPATIBLE"],
  ],
  [
    "groups in each other",
    [start, node(1, "group", {}, 2), node(2, "group", {}, 1)],
    [],
    ["1: GROUP_INVALID", "2: GROUP_INVALID"],
  ],
  ["a group that is none", [start, node(1, "end", {}, 0)], [edge(0, 1)], ["1: GROUP_INVALID"]],
  ["a join without branches", [start, node(1, "join")], [], ["1: JOIN_INPUT_MISSING", "1: UNREACHABLE"]],
  [
    "references to a deleted node, a later one and an output that isn't there",
    [
      start,
      node(1, "output", { template: `{{upstream.${idOf(9)}.outputs.out}}` }),
      node(2, "output", { template: `{{${idOf(3)}.out}}` }),
      node(3, "output", { template: `{{nodes.${idOf(1)}.nothing}}` }),
    ],
    [edge(0, 1), edge(1, 2), edge(2, 3)],
    ["1: REFERENCE_UNKNOWN", "2: REFERENCE_NOT_UPSTREAM", "3: REFERENCE_OUTPUT_UNKNOWN"],
  ],
])("%s", (_name, nodes, edges, expected) => {
  expect(problems(nodes, edges)).toEqual(expected);
});

test("a loop's body sees what comes before the loop, and nothing outside sees the body", () => {
  const loop = (config = {}) => node(2, "loop", { collection: "{{in.items}}", ...config });
  // No edge enters node 3. It may still read node 1, since the search upstream also starts from
  // its loop, node 2.
  const body = node(3, "output", { template: `{{${idOf(1)}.out}}` }, 2);
  const before = node(1, "output");
  const edges = [edge(0, 1), edge(1, 2), edge(2, 4)];
  const result = { result_mapping: { all: `{{${idOf(3)}.out}}` } };
  expect(problems([start, before, loop(result), body, node(4, "end")], edges)).toEqual([]);
  const peeking = node(4, "output", { template: `{{${idOf(3)}.out}}` });
  // With the edge from 3 to 4, node 3 counts as upstream of node 4, so the reference raises
  // nothing and the crossing edge is reported instead. Node 4 is no valid exit because it stands
  // outside the body.
  expect(
    problems([start, before, loop({ exit_node_id: idOf(4) }), body, peeking], [...edges, edge(3, 4)]),
  ).toEqual(["2: LOOP_EXIT_INVALID", "4: EDGE_CROSSES_LOOP"]);
  expect(problems([start, before, loop(), node(4, "end")], edges)).toEqual(["2: LOOP_BODY_EMPTY"]);
});

test("references", () => {
  // The capitals show that ids come out in lower case.
  const id = "ABCDEF00-0000-4000-8000-000000000001";
  const sourceNodeId = id.toLowerCase();
  expect(parseUpstreamReferenceTemplate(`{{ Upstream.${id}.outputs.data.items }}`)).toEqual({
    sourceNodeId,
    path: ["data", "items"],
  });
  expect(parseUpstreamReferenceTemplate("{{node.Fetch_1.数据}}")).toBeUndefined();
  expect(parseUpstreamReferenceTemplate("{{node.Fetch_1.out.数据}}")).toEqual({
    sourceNodeId: "Fetch_1",
    path: ["out", "数据"],
  });
  // Refused are text around the reference, a missing output name, `constructor` in the path and a
  // value that isn't a string.
  for (const text of [`x{{${id}.out}}`, `{{upstream.${id}.outputs}}`, `{{${id}.out.constructor}}`, 1])
    expect(parseUpstreamReferenceTemplate(text)).toBeUndefined();
  const configuration = {
    a: [{ b: `see {{nodes.${id}.out}} and {{${idOf(1)}.out}}` }],
    c: `{{${idOf(1)}.x}}`,
  };
  // The problem is placed at the top-level field `a`, not at the nested `a[0].b`, and `c` is
  // absent because its source is known.
  expect(findUnknownUpstreamReferences(configuration, [idOf(1)])).toEqual([
    { path: "a", sourceIds: [sourceNodeId] },
  ]);
});
