/*
 * Checks the layout from the outside: requests go in, and positions, error codes or edge routes
 * are compared with numbers that follow from the sizes and spacing. Small builders turn short
 * texts into nodes, edges and requests, and most cases go through one helper that throws when the
 * layout refuses. Seeded random graphs cover overlap and repeatability. The last parts go through
 * stored graphs, whose commands are applied to see the outcome, and through the framing of a
 * preview.
 */
import { applyGraphCommand } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationEdge, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { describe, expect, it } from "vitest";
import { computeBranchEdgeRouting } from "./edgeRouting.ts";
import { layoutOrchestrationGraph } from "./layoutGraph.ts";
import { fitFlowPreviewViewport } from "./previewFrame.ts";
import {
  rectanglesConflict,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
} from "./records.ts";
import { tidyGraph } from "./tidyGraph.ts";

/**
 * The expected numbers below rest on these defaults: 100 wide, 40 high, at the origin and free to
 * move.
 */
const node = (id: string, more: Partial<OrchestrationLayoutNode> = {}): OrchestrationLayoutNode => ({
  id,
  x: 0,
  y: 0,
  width: 100,
  height: 40,
  frozen: false,
  decoration: false,
  ...more,
});

/** "a-b" or, from the second port on, "a:1-b". */
const edge = (text: string, more: Partial<OrchestrationLayoutEdge> = {}): OrchestrationLayoutEdge => {
  // "a:1-b" gives source a, port 1 and target b; "a-b" has no port and gets 0. The whole text
  // becomes the id unless a test overrides it.
  const [, source = "", port = "0", target = ""] = /^(.+?)(?::(\d+))?-(.+)$/.exec(text) ?? [];
  return { id: text, source, target, sourcePortOrder: Number(port), ...more };
};

/**
 * The flow runs along x by default, so layers differ in x and neighbours within a layer in y.
 */
const request = (
  nodes: readonly (string | OrchestrationLayoutNode)[],
  edges: readonly (string | OrchestrationLayoutEdge)[],
  more: Partial<OrchestrationLayoutRequest> = {},
): OrchestrationLayoutRequest => ({
  nodes: nodes.map((given) => (typeof given === "string" ? node(given) : given)),
  edges: edges.map((given) => (typeof given === "string" ? edge(given) : given)),
  scope: "ALL",
  scopeNodeIds: [],
  direction: "RIGHT",
  spacing: { node: 40, layer: 80, clearance: 20 },
  graphDigest: "digest",
  ...more,
});

function placesOf(given: OrchestrationLayoutRequest, isCancelled?: () => boolean) {
  const result = layoutOrchestrationGraph(given, isCancelled);
  if (!result.ok) throw new Error(`${result.code}: ${result.nodeIds.join()}`);
  // A node that the answer leaves out keeps its own coordinates, which is how untouched nodes can
  // be checked too.
  const places = given.nodes.map(({ id, x, y }) => [id, result.positions[id] ?? { x, y }] as const);
  // Sizes are spread in beside the nodes, so no test node may have the id "sizes".
  return { ...Object.fromEntries(places), sizes: result.groupSizes } as Record<
    string,
    { x: number; y: number }
  > & { sizes?: typeof result.groupSizes };
}

/**
 * Gives the code and the ids in one string, such as "CYCLE a b", or the code alone if no node is
 * named.
 */
const codeOf = (given: OrchestrationLayoutRequest) => {
  const result = layoutOrchestrationGraph(given);
  return result.ok ? "ok" : [result.code, ...result.nodeIds].join(" ");
};

describe("layered placement", () => {
  it("places a chain at the layer gap", () => {
    const places = placesOf(request(["a", "b", "c"], ["a-b", "b-c"]));
    // A node is 100 wide and the layer gap 80, so each step is 180. The one lane would need just
    // 20 * 2 = 40.
    expect([places["a"], places["b"], places["c"]]).toEqual([
      { x: 0, y: 0 },
      { x: 180, y: 0 },
      { x: 360, y: 0 },
    ]);
  });

  it("leaves a lane for each edge that turns between two layers", () => {
    const targets = ["b", "c", "d", "e", "f"];
    const places = placesOf(
      request(
        ["a", ...targets],
        targets.map((id, port) => `a:${port}-${id}`),
      ),
    );
    // Five ports need 20 * 6 = 120, more than the layer gap of 80, so b starts at 220.
    expect(places["b"]).toMatchObject({ x: 100 + 20 * 6 });
    // Compares the places with their sorted copy: the targets must stand in the order of their
    // ports, whatever the exact distances are.
    expect(targets.map((id) => places[id]!.y)).toEqual(
      targets.map((id) => places[id]!.y).toSorted((one, other) => one - other),
    );
  });

  it("moves a node past a locked one, and nothing outside the selection", () => {
    const locked = node("b", { x: 180, y: 10, frozen: true });
    // From y 0 to 40, c would run into the locked node at 10 to 50. It goes behind that node and
    // the clearance: 50 + 20 = 70.
    expect(placesOf(request(["a", locked, "c"], ["a-b", "a-c"]))["c"]).toEqual({ x: 180, y: 70 });
    const apart = [node("a"), node("b", { x: 500, y: 300 }), node("c", { x: 700, y: 300 })];
    // The whole graph is handed over, but b alone may move; a and c are just in the way.
    const some = request(apart, ["a-b", "b-c"], { scope: "SELECTION", scopeNodeIds: ["b"] });
    expect(layoutOrchestrationGraph(some)).toMatchObject({ movedNodeIds: ["b"] });
  });

  it("centres a tree's nodes over their children", () => {
    const aligned = ["a:0-b", "a:1-c", "c-d"].map((text) => edge(text, { alignAllBranches: true }));
    const places = placesOf(request(["a", "b", "c", "d"], aligned));
    // Nodes are equally high, so comparing their upper edges is the same as comparing their
    // centres.
    expect(places["a"]!.y).toBe((places["b"]!.y + places["c"]!.y) / 2);
    expect(places["c"]!.y).toBe(places["d"]!.y);
  });
});

// Each row holds a name, a request and the expected text of code and ids. In the first, b is named
// although it is in no circle itself, because it waits for a, while the unconnected c is not. The
// spacing with a fourth entry needs a cast, as the types would not let it through.
it.each([
  ["a cycle, with what follows", request(["a", "b", "c"], ["a-a", "a-b"]), "CYCLE a b"],
  [
    "a fourth spacing",
    request(["a"], [], { spacing: { node: 1, layer: 1, clearance: 1, x: 1 } as never }),
    "INVALID_GRAPH",
  ],
  ["an unknown node", request(["a"], ["a-b"]), "INVALID_GRAPH"],
  ["a group in itself", request([node("g", { isGroup: true, groupId: "g" })], []), "INVALID_GRAPH g"],
  ["a group that is none", request(["g", node("a", { groupId: "g" })], []), "INVALID_GRAPH a"],
  [
    "too many nodes",
    request(
      Array.from({ length: 1001 }, (_, at) => `n${at}`),
      [],
    ),
    "LIMIT_EXCEEDED",
  ],
  [
    "a node at the edge of the canvas",
    request([node("a", { x: 999_900 }), "b"], ["a-b", "b-a"]),
    "CYCLE a b",
  ],
])("refuses %s", (_, given, code) => expect(codeOf(given)).toBe(code));

it("answers that it was cancelled before it looks at the graph", () => {
  // The edge leads to an unknown node, which would be INVALID_GRAPH; getting CANCELLED shows which
  // check comes first.
  const result = layoutOrchestrationGraph(request(["a"], ["a-b"]), () => true);
  expect(result).toMatchObject({ ok: false, code: "CANCELLED" });
});

it("puts unconnected parts beside each other, and notes beside the graph", () => {
  const places = placesOf(request(["c", "a", "b", "d", node("note", { decoration: true })], ["a-b", "c-d"]));
  // The parts are stacked by id and not as listed, so a comes before c. Each part is 40 high and
  // followed by a gap of 40, which gives 0, 80 and then 160 for the note.
  expect(places["a"]).toEqual({ x: 0, y: 0 });
  expect(places["c"]).toEqual({ x: 0, y: 80 });
  expect(places["note"]).toEqual({ x: 0, y: 160 });
});

it("leaves a branch that is being made where it is, and room for it", () => {
  const pending = node("b", { x: 7, y: 9, pendingBranch: true });
  const places = placesOf(request(["a", pending, "c"], ["a:0-b", "a:1-c"]));
  expect(places["b"]).toEqual({ x: 7, y: 9 });
  // The slot of b is still kept between them: 40 for its height and 40 for the gap.
  expect(places["c"]!.y - places["a"]!.y).toBe(80);
});

it("puts a side branch beside the main flow, on the side of its port", () => {
  // The main edge leaves b at port 1, so port 2 puts the error branch at greater y and port 0 at
  // smaller y. Either way the distance is at least a node and a gap, 40 + 40.
  const failed = (port: number) => edge(`b:${port}-e`, { branchKind: "ERROR" });
  const right = placesOf(request(["a", "b", "c", "e"], ["a-b", "b:1-c", failed(2)]));
  expect(right["e"]!.y).toBeGreaterThanOrEqual(right["c"]!.y + 80);
  const left = placesOf(request(["a", "b", "c", "e"], ["a-b", "b:1-c", failed(0)]));
  expect(left["e"]!.y).toBeLessThanOrEqual(left["c"]!.y - 80);
});

describe("groups", () => {
  // A group that takes its size from its contents, with a padding of 10 and an inset of 30.
  const group = (id: string, more: Partial<OrchestrationLayoutNode> = {}) =>
    node(id, { isGroup: true, fitContents: true, contentPadding: 10, contentInsetY: 30, ...more });

  it("fit what is in them, with the entry in the middle", () => {
    const places = placesOf(
      request(
        [
          group("g", { contentEntryIds: ["a"] }),
          ...["a", "b", "c"].map((id) => node(id, { groupId: "g" })),
          "z",
        ],
        ["a-b", "a:1-c", "b-z"],
        { direction: "DOWN" },
      ),
    );
    const { g, a, z } = places;
    // The flow runs down here, so the middle is measured along x, and half of a's width of 100 is
    // 50.
    expect(a!.x + 50).toBe(g!.x + places.sizes!["g"]!.width / 2);
    // The distance counts from the fitted height, not from the 40 that the group was given.
    expect(z!.y).toBeGreaterThanOrEqual(g!.y + places.sizes!["g"]!.height + 80);
  });

  it("stand in one layer when each leads to the other", () => {
    const inner = ["a", "b"].map((id) => node(id, { groupId: "g" }));
    const others = ["c", "d"].map((id) => node(id, { groupId: "h" }));
    // No node is in a circle, but the groups are: a-c leads from g to h and d-b back from h to g.
    // The layout must still succeed, with the groups apart in y, across the flow.
    const places = placesOf(request([group("g"), group("h"), ...inner, ...others], ["a-c", "d-b"]));
    expect(Math.abs(places["g"]!.y - places["h"]!.y)).toBeGreaterThan(0);
  });

  it("keep their place with a locked node in them", () => {
    const locked = node("a", { x: 110, y: 130, groupId: "g", frozen: true });
    const fixed = group("g", { x: 100, y: 100, width: 200, height: 200 });
    const result = layoutOrchestrationGraph(request([fixed, locked, "b"], ["a-b"]));
    // The locked node holds its group in place, so b is the only one reported as moved.
    expect(result).toMatchObject({ ok: true, movedNodeIds: ["b"] });
  });

  it("nest 32 deep, and no deeper", () => {
    // Makes as many groups as the depth says, each inside the one before, and a leaf in the
    // innermost. At 33 the leaf is the node that gets named.
    const nested = (depth: number) =>
      Array.from({ length: depth + 1 }, (_, at) =>
        at === depth
          ? node("leaf", { groupId: `g${at - 1}` })
          : group(`g${at}`, at > 0 ? { groupId: `g${at - 1}` } : {}),
      );
    expect(codeOf(request(nested(32), []))).toBe("ok");
    expect(codeOf(request(nested(33), []))).toBe("INVALID_GRAPH leaf");
  });
});

describe("edge routing", () => {
  // Three nodes in a row at y 0 to 40, each with an error edge to the same target further on and
  // lower down.
  const row = [node("a"), node("b", { x: 200 }), node("c", { x: 400 }), node("t", { x: 600, y: 300 })];
  const failures = ["a-t", "b-t", "c-t"].map((text) => edge(text, { branchKind: "ERROR" }));

  it("gives each way out a lane of its own", () => {
    const routes = computeBranchEdgeRouting(row, failures, "RIGHT", 20);
    // The lanes start one clearance beyond the row, at 40 + 20 = 60, and stay 20 apart. The exit
    // offsets grow from 20 to 60 while the entry offsets shrink from 60 to 20.
    expect(failures.map(({ id }) => routes[id])).toMatchObject([
      { lane: 60, exitOffset: 20, entryOffset: 60, separateLane: true },
      { lane: 80, exitOffset: 40, entryOffset: 40 },
      { lane: 100, exitOffset: 60, entryOffset: 20 },
    ]);
    // Without clearance there is no room for lanes, and no route is given.
    expect(computeBranchEdgeRouting(row, failures, "RIGHT", 0)).toEqual({});
  });

  it("crosses the outcomes of an approval on its two sides", () => {
    const outcome = (text: string, controlPort: string) =>
      edge(text, { controlPort, approvalSource: true, sharedSourceTrunk: true });
    const nodes = [node("p"), node("yes", { x: 300, y: -100 }), node("no", { x: 300 })];
    const routes = computeBranchEdgeRouting(
      nodes,
      [outcome("p:0-yes", "approved"), outcome("p:1-no", "rejected")],
      "RIGHT",
      20,
    );
    // The node p covers y 0 to 40, so 100 lies on one side of it and -80 on the other. The bend at
    // 200 is halfway between p's end at 100 and the targets' start at 300.
    expect(routes["p:1-no"]).toMatchObject({ forkCross: 100, approvalFork: true, sourceBend: 200 });
    expect(routes["p:0-yes"]).toMatchObject({ forkCross: -80 });
  });
});

/** Deterministic, so that a failure can be looked into. */
function randomGraph(seed: number, count: number, links: number): OrchestrationLayoutRequest {
  let state = seed;
  const next = (limit: number) => {
    // The seed must not be 0, which would stay 0 forever. The product stays within the integers
    // that a number holds exactly, so the sequence is the same everywhere.
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const nodes = Array.from({ length: count }, (_, at) =>
    node(`n${at}`, { x: next(2000), y: next(2000), width: 80 + next(200), height: 40 + next(120) }),
  );
  const edges = Array.from({ length: links }, (_, at) => {
    const source = next(count - 1);
    // The target always has a higher number than the source, so no circle can arise. With 6 nodes
    // and source 4, the limit is 1 and the target must be 5.
    const target = source + 1 + next(Math.min(12, count - 1 - source));
    const branch = next(6) === 0 ? { branchKind: "ERROR" } : {};
    // The same text can come up twice, so the id is taken from the position; duplicate ids would
    // be refused.
    return edge(`n${source}:${next(3)}-n${target}`, { id: `e${at}`, ...branch });
  });
  return request(nodes, edges, { direction: seed % 2 ? "DOWN" : "RIGHT" });
}

it("never puts one node on another, and always answers the same", () => {
  // Runs from 6 nodes with 7 links up to 45 nodes with 85 links, with the direction changing from
  // one seed to the next.
  for (let seed = 1; seed <= 40; seed += 1) {
    const given = randomGraph(seed, 5 + seed, 5 + seed * 2);
    const result = layoutOrchestrationGraph(given);
    expect(result.ok).toBe(true);
    // A copy shares no objects with the first request, so equal answers cannot come from object
    // identity.
    expect(layoutOrchestrationGraph(structuredClone(given))).toEqual(result);
    const places = placesOf(given);
    const placed = given.nodes.map((item) => ({ ...item, ...places[item.id] }));
    // Looks at each pair once and asks for a clearance of 0, so spacing that is merely tight does
    // not count.
    const conflicts = placed.flatMap((one, at) =>
      placed
        .slice(at + 1)
        .flatMap((other) => (rectanglesConflict(one, other, 0) ? `${one.id}/${other.id}` : [])),
    );
    // The seed in the message is enough to build the failing graph again.
    expect(conflicts, `seed ${seed}`).toEqual([]);
  }
});

describe("of a stored graph", () => {
  const stored = (
    id: string,
    componentKey: string,
    more: Partial<OrchestrationNode> = {},
  ): OrchestrationNode => ({
    id,
    componentKey,
    position: { x: 0, y: 0 },
    config: {},
    frozen: false,
    minimized: false,
    ...more,
  });
  // The id joins both ends, so a test can have one link per pair of nodes.
  const link = (sourceNodeId: string, targetNodeId: string, sourcePort = "out"): OrchestrationEdge => ({
    id: `${sourceNodeId}${targetNodeId}`,
    sourceNodeId,
    sourcePort,
    targetNodeId,
    targetPort: "in",
  });
  const tidy = (nodes: readonly OrchestrationNode[], edges: readonly OrchestrationEdge[]) => {
    // Stored nodes carry no measured size, so each is given 240 by 80 here. The layout runs
    // directly and is wrapped in a promise, as the caller expects one.
    const sizes = nodes.map(({ id }) => [id, { width: 240, height: 80, direction: "DOWN" }] as const);
    return tidyGraph(
      { nodes, edges },
      { direction: "DOWN", measurements: Object.fromEntries(sizes) },
      AbortSignal.timeout(10_000),
      (given) => Promise.resolve(layoutOrchestrationGraph(given)),
    );
  };

  it("moves nodes and fits groups, once", async () => {
    const nodes = [
      stored("start", "native.start"),
      stored("group", "native.group"),
      stored("llm", "native.llm", { groupId: "group" }),
      stored("odd", "somebody.else", { groupId: "group" }),
      stored("note", "native.note"),
    ];
    const edges = [link("start", "llm"), link("llm", "odd")];
    const commands = await tidy(nodes, edges);
    expect(commands.map(({ type }) => type)).toEqual(["MOVE_NODES", "UPDATE_NODE"]);
    const graph = { nodes, edges, selectedNodeIds: [], viewport: { x: 0, y: 0, zoom: 1 } };
    // Commands are applied one after the other, each to the graph that the one before it left.
    const tidied = commands.reduce((before, command) => applyGraphCommand(before, command as never), graph);
    const group = tidied.nodes[1]!;
    // Both inner nodes stand below each other: 160 for their heights and 160 around and between
    // them make 320. The width leaves 48 beyond the 240 of a node.
    expect(group.config).toMatchObject({ width: 288, height: 80 * 2 + 72 + 24 + 64 });
    expect(group.position.y).toBeGreaterThan(80);
  });

  it("names the nodes of a circle", async () => {
    const nodes = ["a", "b"].map((id) => stored(id, "native.llm"));
    const failure = tidy(nodes, [link("a", "b"), link("b", "a")]);
    await expect(failure).rejects.toMatchObject({ code: "CYCLE", nodeIds: ["a", "b"] });
  });
});

it("frames a preview in the middle, at three quarters of its size", () => {
  const one = { position: { x: 0, y: 0 }, width: 300 };
  // At 0.75 the node is 225 wide. A margin of 48 on both sides leaves 504 of 600, and half of the
  // remaining 279 is 139.5. The node's centre is then at 187.5 + 112.5 = 300, the middle.
  expect(fitFlowPreviewViewport([one], 300, 600)).toMatchObject({ zoom: 0.75, width: 600, x: 48 + 139.5 });
  // With nothing to show, the width is the given 300 plus the two margins of 48.
  expect(fitFlowPreviewViewport([], 300)).toEqual({ x: 48, y: 48, width: 396, height: 208, zoom: 1 });
});
