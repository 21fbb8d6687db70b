/*
 * Checks the canvas's helpers on small graphs made by hand: how nodes are placed, moved and
 * framed, how edges are routed, labelled and inserted, and which problems and summaries are told.
 * The node and edge builders fill in defaults, so that a test names just what matters to it. Most
 * expectations are exact coordinates that follow from node sizes and gaps, so a changed spacing
 * shows up here as changed numbers.
 */
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { CalledInputs } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { computeBranchEdgeRouting } from "../../layout/edgeRouting.ts";
import { connectionProblem, onlyWayOn } from "../connections.ts";
import { addNodeAfter, insertNodeOnEdge } from "../edits.ts";
import { createEntryAndOutputNodeCommands } from "../firstNodes.ts";
import { importedNodeMatchBadge, orchestrationConnectionLabel } from "../validation/labels.ts";
import { collectGraphIssues } from "../validation/nodeIssues.ts";
import { edgePath } from "./edgePath.ts";
import { findScopeEntryNode } from "./flow.ts";
import { frameAround, propagateGroupMoves } from "./groups.ts";
import { nodeSummary } from "./nodeSummary.ts";
import { passNodes } from "./passing.ts";
import { collectDownstreamNodeIds, findFreePositionAfterNode, selectNodesForCopy } from "./placement.ts";
import { excludeOwnScopeEntries, subflowPreviewId } from "./scopes.ts";
import { fitViewportToContent, readSavedCanvasViewport } from "./viewport.ts";

/**
 * Expected labels below are the English ones, so they depend on this locale.
 */
const t = createTranslator("en-US");

/**
 * Stands at the origin unless told otherwise; whatever is in rest replaces the defaults.
 */
const node = (
  id: string,
  component = "output",
  rest: Partial<OrchestrationNode> = {},
): OrchestrationNode => ({
  id,
  componentKey: `native.${component}`,
  position: { x: 0, y: 0 },
  config: {},
  frozen: false,
  minimized: false,
  ...rest,
});
/**
 * The id is both node ids joined, as in "ab". Two edges between the same nodes by different ports
 * would share it, so a test needing those must set ids of its own.
 */
const edge = (sourceNodeId: string, targetNodeId: string, sourcePort = "out") => ({
  id: `${sourceNodeId}${targetNodeId}`,
  sourceNodeId,
  sourcePort,
  targetNodeId,
  targetPort: "in",
});

/**
 * Two containers deep: a stands in inner, inner in outer, and b outside of both.
 */
const nested = [
  node("outer", "group"),
  node("inner", "group", { groupId: "outer" }),
  node("a", "output", { groupId: "inner", position: { x: 300, y: 10 } }),
  node("b"),
];

test("members follow the nearest container that moves, and keep positions of their own", () => {
  // Gives the resulting positions by node id, moved containers as well as the members that follow.
  const moved = (positions: Record<string, { x: number; y: number }>) =>
    Object.fromEntries(propagateGroupMoves(nested, new Map(Object.entries(positions))));
  // The shift is passed on, not the position: outer goes 10 to the right, so a goes from 300 to
  // 310 by way of inner.
  expect(moved({ outer: { x: 10, y: 0 } })).toMatchObject({ inner: { x: 10, y: 0 }, a: { x: 310, y: 10 } });
  // With inner given a position of its own, a follows inner's shift of 0, 5 and not outer's.
  expect(moved({ outer: { x: 10, y: 0 }, inner: { x: 0, y: 5 } })["a"]).toEqual({ x: 300, y: 15 });
  // Containers that hold each other must not make the walk up endless; y still takes over the
  // shift of x.
  const cycle = [node("x", "group", { groupId: "y" }), node("y", "group", { groupId: "x" })];
  expect(propagateGroupMoves(cycle, new Map([["x", { x: 9, y: 9 }]])).get("y")).toEqual({ x: 9, y: 9 });
});

test("a frame keeps its configured size until a member sticks out", () => {
  const group = node("g", "group", { config: { width: 400, height: 300 } });
  const at = (x: number) => [node("m", "output", { position: { x, y: 0 } })];
  const sizes = { m: { width: 100, height: 50 } };
  // The member ends at 200 + 100 = 300, well within the configured 400.
  expect(frameAround(group, at(200), sizes)).toEqual({ width: 400, height: 300 });
  // Now it ends at 410, past the frame, which grows to 410 + 24 = 434. The height stays, as
  // nothing sticks out below.
  expect(frameAround(group, at(310), sizes)).toEqual({ width: 434, height: 300 });
});

test("what follows a node includes the contents of containers, up to the last one", () => {
  const edges = [edge("b", "outer"), edge("a", "c"), edge("c", "d")];
  const nodes = [...nested, node("c"), node("d")];
  // The walk goes from b into outer and its contents, then along a's edge to c. It stops there, so
  // neither c nor d is included.
  expect([...collectDownstreamNodeIds({ nodes, edges }, "b", "c")].toSorted()).toEqual([
    "a",
    "b",
    "inner",
    "outer",
  ]);
  // Choosing a container takes what stands in it at any depth. An edge comes along if both its
  // ends do: b to outer and c to d are left behind.
  const copied = selectNodesForCopy(nodes, edges, ["outer", "c"]);
  expect(copied.nodes.map(({ id }) => id)).toEqual(["outer", "inner", "a", "c"]);
  expect(copied.edges.map(({ id }) => id)).toEqual(["ac"]);
});

test("a new node stands straight after the other, else at the nearest free place beside it", () => {
  const anchor = node("a");
  const below = node("b", "output", { position: { x: 0, y: 130 } });
  const place = (...nodes: OrchestrationNode[]) =>
    findFreePositionAfterNode({ nodes: [anchor, ...nodes], edges: [] }, anchor, "DOWN");
  // Straight below first; when that is taken, 288 to the right in the same row, then as far to the
  // left.
  expect(place()).toEqual({ x: 0, y: 130 });
  expect(place(below)).toEqual({ x: 288, y: 130 });
  expect(place(below, node("c", "output", { position: { x: 288, y: 130 } }))).toEqual({ x: -288, y: 130 });
});

test("content that can be read and seen whole doesn't move the view", () => {
  const current = { x: 5, y: 5, zoom: 0.9 };
  const container = { width: 1000, height: 800 };
  const small = { x: 0, y: 0, width: 400, height: 300 };
  // Compared by identity: the very same viewport object comes back, not an equal copy.
  expect(fitViewportToContent(current, small, container)).toBe(current);
  // Fitting a width of 9000 into 1000 would need a zoom near 0.11; the result stops at 0.7, where
  // nodes can still be read.
  expect(fitViewportToContent(current, { ...small, width: 9000 }, container).zoom).toBe(0.7);
});

test("a saved view counts only within the zoom's limits", () => {
  // Writes under the key that the reader looks up, so a changed prefix there has to be changed
  // here too.
  const saved = (key: string, zoom: number) => {
    sessionStorage.setItem(`cvn.orchestration.viewport.v1:${key}`, JSON.stringify({ x: 1, y: 2, zoom }));
    return readSavedCanvasViewport(key)?.zoom;
  };
  // The upper limit of 2 is itself allowed; anything above it, and zero, makes the whole saved
  // view count as absent.
  expect([saved("a", 2), saved("b", 2.01), saved("c", 0)]).toEqual([2, undefined, undefined]);
});

test("what is open in a node's own scope is told from the rest", () => {
  // Results below are indexes into this list. "ab" is there to show that an id merely beginning
  // like "a" isn't taken for it.
  const open = [["b"], ["inner"], ["outer"], ["a", "x"], ["ab", "x"], ["b", "x"]].map(subflowPreviewId);
  const context = { ownerId: open[0] ?? "", path: [], sourceDefinition: { nodes: nested } };
  const rest = (id: string) => {
    const sourceNode = nested.find((each) => each.id === id) ?? node(id);
    const left = excludeOwnScopeEntries({ ...context, sourceNode }, new Map(open.map((key) => [key, 1])));
    return [...left.keys()].map((key) => open.indexOf(key));
  };
  // For a, the owner's entry goes, as do those of inner and outer around it and the one below a
  // itself.
  expect(rest("a")).toEqual([4, 5]);
  // For b, what goes is its own entry and the one below it; the containers stay, as b stands in
  // neither.
  expect(rest("b")).toEqual([1, 2, 3, 4]);
});

test("a run begins at the start node of its scope", () => {
  const nodes = [
    node("form", "user-input"),
    node("g", "group"),
    node("start", "start", { groupId: "g" }),
    node("l", "loop"),
    node("other", "start", { groupId: "l" }),
  ];
  // The start node wins over the user input listed before it, though it stands in a group: groups
  // are looked through.
  expect(findScopeEntryNode(nodes)?.id).toBe("start");
  expect(findScopeEntryNode(nodes, "g")?.id).toBe("start");
  // A loop isn't looked through, and asking for the loop itself finds nothing either.
  expect(findScopeEntryNode(nodes, "l")).toBeUndefined();
});

test("a new graph begins with an entry that leads to an output", () => {
  const [entry, output] = createEntryAndOutputNodeCommands("native.user-input", { x: 100.4, y: 99.6 });
  // Positions are rounded to whole numbers, and the output stands 180 below the entry.
  expect(entry).toMatchObject({ type: "ADD_NODE", node: { position: { x: 100, y: 100 } } });
  expect(output).toMatchObject({ type: "ADD_CONNECTED_NODE", node: { position: { x: 100, y: 280 } } });
  // A component that can't begin a graph is refused by throwing, before any command is returned.
  expect(() => createEntryAndOutputNodeCommands("native.llm", { x: 0, y: 0 })).toThrow("无法创建入口节点");
});

test("nodes are connected only where something can go on", () => {
  const nodes = [node("a"), node("b"), node("c", "start")];
  const graph = { nodes, edges: [edge("a", "b")] };
  // Asks about an edge that isn't in the graph yet, except for a to b, which is there already.
  const problem = (source: string, target: string) => connectionProblem(graph, edge(source, target));
  // A start node has no input to enter, hence the unknown port; leaving from it is fine.
  expect([problem("b", "a"), problem("a", "b"), problem("a", "c"), problem("c", "a")]).toEqual([
    "CYCLE",
    "EDGE_REPEATED",
    "TARGET_PORT_UNKNOWN",
    undefined,
  ]);
});

test("a step goes in between where the flow has one way on, and moves the rest along", () => {
  const nodes = [
    node("a"),
    node("b", "output", { position: { x: 0, y: 130 } }),
    node("c"),
    node("if", "condition"),
  ];
  const graph = {
    nodes,
    edges: [edge("a", "b"), edge("if", "b", "true"), edge("if", "c", "false")],
    viewport: { x: 0, y: 0, zoom: 1 },
  };
  const wayOn = (index: number, port: string) =>
    onlyWayOn(graph, { node: nodes[index] as OrchestrationNode, port, side: "after" })?.id;
  // In order: a's single edge, nothing after b, and for the condition just the edge of the port
  // asked about, not its other branch.
  expect([wayOn(0, "out"), wayOn(1, "out"), wayOn(3, "false")]).toEqual(["ab", undefined, "ifc"]);
  // With a second edge from the same port there is no single way on, so nothing is offered.
  const forked = { ...graph, edges: [...graph.edges, edge("a", "c")] };
  expect(onlyWayOn(forked, { node: node("a"), port: "out", side: "after" })).toBeUndefined();

  const added = insertNodeOnEdge(graph, "native.output", edge("a", "b"), {});
  // The order counts. Room is made first, b going from 130 to 260, then the old edge gives way to
  // the new node with its edge from a, and the last edge leads on to b.
  expect(added?.commands).toMatchObject([
    { type: "MOVE_NODES", positions: { b: { x: 0, y: 260 } } },
    { type: "DELETE_EDGES", edgeIds: ["ab"] },
    { type: "ADD_CONNECTED_NODE", node: { position: { x: 0, y: 130 } }, edge: { sourceNodeId: "a" } },
    { type: "ADD_EDGE", edge: { sourceNodeId: added?.nodeId, targetNodeId: "b" } },
  ]);
});

test("a loop that grows with its second step moves what follows it out of its way", () => {
  const first = node("a", "llm", { groupId: "l", position: { x: 24, y: 64 } });
  const nodes = [node("l", "loop"), first, node("b", "output", { position: { x: 24, y: 220 } })];
  const graph = { nodes, edges: [edge("l", "b")], viewport: { x: 0, y: 0, zoom: 1 } };
  const added = addNodeAfter(graph, "native.llm", { node: first, port: "text", side: "after" }, {});
  // Below the first one, whose loop ends 24 below it.
  const y = 64 + 58 + 72;
  // In numbers: y is 194, so the new step ends at 252 and the loop at 276. b stood at 220, inside
  // that, and goes 72 below the loop to 348.
  expect(added.commands).toMatchObject([
    { type: "ADD_CONNECTED_NODE", node: { groupId: "l", position: { x: 24, y } } },
    { type: "MOVE_NODES", positions: { b: { x: 24, y: y + 58 + 24 + 72 } } },
  ]);
});

test("edges are named after the way that they take", () => {
  const branching = {
    componentKey: "native.condition",
    config: { routingMode: "branches", branches: [{ id: "b1", name: "High" }] },
  };
  // In branches mode the port "true" doesn't exist, so it gets no name, while "default" and
  // "error" have fixed ones.
  const label = (port: string) => orchestrationConnectionLabel(branching, port, t);
  expect([label("b1"), label("default"), label("true"), label("error")]).toEqual([
    "High",
    "Otherwise",
    undefined,
    "On failure",
  ]);
});

test.each([
  // Failures leave at the side.
  ["ERROR", 288, { x: 240, y: 29 }, ["L240 45", "L400 53", "L408 260"]],
  ["PRIMARY", 288, { x: 120, y: 58 }, ["L120 74", "L400 82", "L408 260"]],
  ["PRIMARY", 0, { x: 120, y: 58 }, ["L120 74", "L256 82", "L264 216", "L128 224", "L120 260"]],
])(
  "an edge that passes other nodes runs beside them, not behind: %s to %i",
  (branchKind, x, source, path) => {
    // ask stands between call and end and fills 130 to 188, right where a straight edge from call
    // to end would run.
    const nodes = [
      { id: "call", x: 0, y: 0 },
      { id: "ask", x: 0, y: 130 },
      { id: "end", x, y: 260 },
    ].map((each) => ({ ...each, width: 240, height: 58 }));
    // Edge 3 is the one that passes ask; the other two join neighbours.
    const edges = [
      { id: "1", source: "call", target: "ask", sourcePortOrder: 0 },
      { id: "2", source: "ask", target: "end", sourcePortOrder: 0 },
      { id: "3", source: "call", target: "end", sourcePortOrder: 1, branchKind },
    ];
    const routes = computeBranchEdgeRouting(nodes, edges, "DOWN", 24);
    const drawn = passNodes(nodes, edges, "DOWN", 24, routes);
    // An edge that needs no way around keeps the very same route object.
    expect(drawn["2"]).toBe(routes["2"]);
    const ends = { source, target: { x: x + 120, y: 260 } };
    // Picks the straight runs out of the path and leaves out the rounded corners. In the last row
    // the lane is at 264, the node's width of 240 and the clearance of 24; runs end 8 short of
    // each corner, so the one toward it stops at 256.
    expect(edgePath(ends, "DOWN", drawn["3"])?.path.match(/L[^LQ]+/g)).toEqual(path);
  },
);

test("problems are found once each, with the setting that they concern", () => {
  const nodes = [
    node("s", "start"),
    node("m", "llm"),
    node("q", "squad", { config: { squad_id: "gone" } }),
    node("o", "output", { config: { outputMode: "json" } }),
  ];
  const edges = [edge("s", "m"), edge("m", "q", "text"), edge("q", "o")];
  // Leaving out squads means that they aren't known yet, which differs from an empty list.
  const found = (squads?: readonly { readonly id: string }[]) =>
    collectGraphIssues({ nodes, edges }, { squads }, t).map(({ nodeId, code }) => `${nodeId}: ${code}`);
  // The squad isn't reported while the list is unknown; with an empty list it is, on the next
  // line.
  expect(found()).toEqual(["m: missing-llm-model", "o: missing-output-variable"]);
  expect(found([])).toContain("q: unknown-squad");
});

test("a call that leaves a required field of the called flow empty is told with the field's name", () => {
  const id = "10000000-0000-4000-8000-000000000001";
  const graph = (fields: unknown) => ({
    nodes: [node("s", "start"), node("c", "orchestration", { config: { orchestration_id: id, fields } })],
    edges: [edge("s", "c")],
  });
  const field = { type: "string", required: true };
  const inputs = [
    { ...field, name: "input", label: "" },
    { ...field, name: "to", label: "Recipient" },
  ];
  const found = (fields: unknown, called?: CalledInputs) =>
    collectGraphIssues(graph(fields), { called }, t).map(({ message }) => message);
  const called = new Map([[id, inputs]]);
  // Both fields are required and empty, yet just the labelled one is reported, not "input".
  expect(found({}, called)).toEqual([expect.stringContaining("Recipient")]);
  // Nothing is reported while the called flow's inputs are unknown, when the field is filled, or
  // when a template stands in place of the fields.
  expect([found({}), found({ to: "Ann" }, called), found("{{input}}", called)].flat()).toEqual([]);
});

test.each([
  ["https://me:pw@host/a/{{ upstream.x.outputs.id }}?api_key=k", "host/a/{ID}"],
  ["{{variables.base}}/v1/", "{base}/v1"],
  ["https://host/{{sys.date}}", "host/{Today's date}"],
])("the address %s is summed up as %s", (url, summary) => {
  // Scheme, login, query and closing slash are dropped, and each reference becomes a short name in
  // braces. The node list is empty, so a reference to a step falls back to the output's name.
  expect(nodeSummary(node("a", "web-crawler", { config: { url } }), [], t)).toBe(summary);
});

test("a summary names what it refers to as the steps are called by now", () => {
  const id = "10000000-0000-4000-8000-000000000001";
  const output = node("o", "output", {
    config: { template: `{{upstream.${id}.outputs.text}} {{sys.date}}` },
  });
  // The same output object is passed both times, so a summary remembered for that object alone
  // would show the old label.
  const summaryWith = (label: string) =>
    nodeSummary(output, [{ ...node(id, "llm", { config: { label } }) }, output], t);
  expect([summaryWith("Draft"), summaryWith("Letter")]).toEqual([
    "{Draft} {Today's date}",
    "{Letter} {Today's date}",
  ]);
});

test("an imported node says whether it has a counterpart here", () => {
  const badge = (status: string) => importedNodeMatchBadge({ lfx_import: { status } });
  // A pending import gives no badge. An unsupported one warns, with a general name when the
  // original type wasn't saved.
  expect(badge("pending")).toBeUndefined();
  expect(badge("unsupported")).toMatchObject({ tone: "warning", originalType: "Imported component" });
});
