/*
 * Checks joins, loops, participants and output schemas on tiny graphs written out in place. `node`
 * and `edge` build them from single digits, and the ids in the expectations come from the same
 * digits, so an expected "1-3" is the edge from node 1 to node 3. The tests share these helpers
 * and an English translator, but no graph, so they can run in any order.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import type { GraphNode } from "../graph.ts";
import { planJoinRepair, orchestrationJoinPolicyValid } from "./joins.ts";
import {
  filterLoopVariableOptions,
  introducesNestedInlineLoop,
  loopSequentialFeature,
  loopStateFields,
  loopStateRows,
  migrateLoopConfiguration,
} from "./loops.ts";
import { normalizeTaskParticipants, taskOutputFieldAvailable } from "./participants.ts";
import {
  endNodeLoopResultSchema,
  joinOutputSchema,
  loopOutputSchema,
  upstreamReferenceResolves,
} from "./schemas.ts";

const t = createTranslator("en-US");
/**
 * Takes one digit: a second one would make the last group 13 characters long, which is no UUID
 * shape.
 */
const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
/**
 * `groupId` is the digit of the loop or group that holds the node. Without it the node stands at
 * the top level.
 */
const node = (digit: number, component: string, config = {}, groupId?: number): GraphNode => ({
  id: uuid(digit),
  componentKey: `native.${component}`,
  config,
  groupId: groupId === undefined ? undefined : uuid(groupId),
});
/**
 * The id comes from the two ends alone, so two edges between the same nodes in one graph would
 * share it.
 */
const edge = (from: number, to: number, sourcePort = "out") => ({
  id: `${from}-${to}`,
  sourceNodeId: uuid(from),
  sourcePort,
  targetNodeId: uuid(to),
  targetPort: "in",
});

test("a join gives one branch's value, or all by the nodes that they come from", () => {
  const nodes = [node(1, "web-search"), node(2, "member")];
  const schemaOf = (policy: string) => {
    const join = node(3, "join", { join_policy: policy });
    return joinOutputSchema(join, "data", [...nodes, join], [edge(1, 3), edge(2, 3)]);
  };
  expect(schemaOf("ANY_SUCCESS")).toEqual({ type: "any" });
  expect(Object.keys(schemaOf("ALL_COMPLETED").properties ?? {})).toEqual([uuid(1), uuid(2)]);
  // The join feeds itself. Its id is in the visited set by the time its own edge is followed, so
  // the inner call answers "any" instead of recursing without end.
  const self = node(3, "join");
  expect(joinOutputSchema(self, "data", [self], [edge(3, 3, "data")]).properties?.[uuid(3)]).toEqual({
    type: "any",
  });
});

test("a loop's result follows from its end node, and references to it are checked by it", () => {
  // The sample value 1 is what makes `score` a number in the schemas below.
  const end = node(3, "end", { output_variables: [{ name: "score", value: 1 }] }, 1);
  const loop = (config: object) => node(1, "loop", { exit_node_id: end.id, ...config });
  // No edges are needed here, as the end node's `output_variables` are looked at before its
  // incoming edges.
  const out = (config: object) => loopOutputSchema(loop(config), "out", [loop(config), end], []);
  const item = { type: "object", properties: { score: { type: "number" } } };
  // AUTO gives a list for a loop through a collection, which is also what a missing `loop_mode`
  // means, and a single item for a condition. Without a result mode the declared schema of the
  // port counts.
  expect(out({ result_mode: "AUTO" })).toEqual({ type: "array", items: item });
  expect(out({ result_mode: "AUTO", loop_mode: "CONDITION" })).toEqual(item);
  expect(out({})).toEqual({ type: "any" });

  const graph = { nodes: [loop({ result_mode: "LAST" }), end, node(4, "output")], edges: [edge(1, 4)] };
  // The first segment of `path` is the port, the rest leads into its value. `at` is the node that
  // holds the reference.
  const resolves = (path: string[], at = 4) =>
    upstreamReferenceResolves(graph, { sourceNodeId: uuid(1), path }, uuid(at));
  // In order: a known field; a name that the item's properties lack; a port that the loop doesn't
  // have; and a node that no edge leads to, so that the loop isn't before it.
  expect([
    resolves(["out", "score"]),
    resolves(["out", "other"]),
    resolves(["none"]),
    resolves(["out"], 3),
  ]).toEqual([true, false, false, false]);
  // `score` comes from the end node's variables; `out` and `result` are added behind it and hold
  // the whole result again.
  expect(Object.keys(endNodeLoopResultSchema(graph, [end.id], t).properties ?? {})).toEqual([
    "score",
    "out",
    "result",
  ]);
  // No loop names this end node as its exit, yet the fields after it are still offered `result`.
  expect(
    endNodeLoopResultSchema({ nodes: [node(5, "end")], edges: [] }, [uuid(5)], t).properties,
  ).toHaveProperty("result");
});

// A null `policy` is no conflict, a different second policy is one. Policy names are compared with
// their case, and an empty configuration falls back to ALL_COMPLETED.
test.each([
  [{ join_policy: "ANY_SUCCESS", policy: null }, true],
  [{ join_policy: "ANY_SUCCESS", policy: "ALL_COMPLETED" }, false],
  [{ join_policy: "any_success" }, false],
  [{}, true],
])("the join policy %j is valid: %s", (config, isValid) => {
  const join = node(2, "join", config);
  expect(orchestrationJoinPolicyValid({ nodes: [node(1, "file"), join], edges: [edge(1, 2)] }, join)).toBe(
    isValid,
  );
  // The edge's source is no longer among the nodes, which makes the join invalid whatever its
  // policy.
  expect(orchestrationJoinPolicyValid({ nodes: [join], edges: [edge(1, 2)] }, join)).toBe(false);
});

test("edges into a join are mended by the outlets that their sources have now", () => {
  const nodes = [node(1, "file"), node(2, "condition"), node(3, "join")];
  // Three kinds of broken edge: a source with one outlet to offer, a source with two, and a source
  // that isn't in the graph.
  const edges = [edge(1, 3, "gone"), edge(2, 3, "gone"), edge(9, 3)];
  const { items, commands } = planJoinRepair({ nodes, edges }, uuid(3), new Map());
  expect(items.map(({ status, ports }) => [status, ports])).toEqual([
    ["matched", ["out"]],
    ["pending", ["true", "false"]],
  ]);
  // The pending edge yields no command, and the deletion comes after the updates.
  expect(commands).toMatchObject([{ edgeId: "1-3", sourcePort: "out" }, { edgeIds: ["9-3"] }]);
  // A choice for the condition's edge adds its update: two updates and one deletion.
  const chosen = planJoinRepair({ nodes, edges }, uuid(3), new Map([["2-3", "false"]]));
  expect(chosen.commands).toHaveLength(3);
});

test("participants are known by kind and id, and one wrong one refuses the list", () => {
  const upper = "ABCDEF00-0000-4000-8000-000000000001";
  // Three entries become two. The member and the agent share an id but differ in kind, while the
  // two agents differ in case alone.
  expect(
    normalizeTaskParticipants([
      upper,
      { type: "AGENT", id: upper },
      { type: "AGENT", id: upper.toLowerCase() },
    ]),
  ).toEqual([
    { type: "MEMBER", id: upper.toLowerCase() },
    { type: "AGENT", id: upper.toLowerCase() },
  ]);
  // An unknown kind, a key too many and a text that is no id. The valid entry in front doesn't
  // save the list.
  for (const wrong of [{ type: "ORCHESTRATION", id: upper }, { type: "AGENT", id: upper, name: "" }, "x"])
    expect(normalizeTaskParticipants([upper, wrong])).toBeUndefined();
  // One member is the sole participant, so `member_id` exists. `decision` needs an approval, and
  // `out` falls under no rule and is there.
  const configuration = { task_kind: "TASK", assignee_mode: "PARTICIPANTS", participants: [upper] };
  expect(
    ["member_id", "participants", "decision", "out"].map((field) =>
      taskOutputFieldAvailable(field, configuration),
    ),
  ).toEqual([true, true, false, true]);
});

// The second loop has no `loop_mode`, so it counts as a collection when the limit of 1000 is
// filled in, although its exit expression then makes it a condition. The third was a condition
// from the start and gets no limit; its given parallelism stays.
test.each([
  [
    { result_mode: "AUTO" },
    { result_mode: "ALL", loop_mode: "COLLECTION", max_iterations: 1000, parallelism: 4 },
  ],
  [
    { exit_expression: "a" },
    { loop_mode: "CONDITION", max_iterations: 1000, parallelism: 1, result_mode: "LEGACY" },
  ],
  [
    { loop_mode: "CONDITION", parallelism: 8 },
    { parallelism: 8, loop_mode: "CONDITION", result_mode: "LEGACY" },
  ],
])("the older loop %j runs as it did", (configuration, expected) => {
  // The exit expression is carried over unchanged, so it is taken out here rather than repeated in
  // the expected values.
  const {
    loop_config_version: version,
    loop_migration: migration,
    exit_expression: _exit,
    ...rest
  } = migrateLoopConfiguration(configuration);
  expect([version, migration, rest]).toMatchObject([2, { execution_version: 1 }, {}]);
  expect(rest).toEqual(expected);
});

test("fields that run before a loop see nothing of its body", () => {
  const nodes = [node(1, "loop"), node(2, "llm", {}, 1), node(3, "llm")];
  // One reference into the body, one to a node outside it, and one to a variable of the loop
  // itself.
  const options = [`{{${uuid(2)}.text}}`, `{{upstream.${uuid(3)}.outputs.text}}`, "{{loop.item}}"].map(
    (value) => ({ value }),
  );
  // Gives positions in `options`, which works because the filter hands back the same objects.
  const left = (phase: "ENTRY" | "AFTER") =>
    filterLoopVariableOptions(nodes[0] as GraphNode, nodes, options, phase).map((option) =>
      options.indexOf(option),
    );
  expect([left("ENTRY"), left("AFTER")]).toEqual([[1], [0, 1, 2]]);
  // "0" counts as no wait, while a text that is no number counts as one.
  expect([{ interval_seconds: "0" }, { interval_seconds: "soon" }].map(loopSequentialFeature)).toEqual([
    undefined,
    "interval",
  ]);
});

test("an inline loop can't move into another's body", () => {
  // Group 3 is the body of inline loop 2. Moving that group into loop 1 is what nests the loops,
  // though loop 2 itself stays where it is.
  const body = node(3, "group", {}, 1);
  const inner = node(2, "loop", { body_mode: "INLINE", body_group_id: uuid(3) });
  const before = [node(1, "loop"), inner, { ...body, groupId: undefined }];
  const after = [node(1, "loop"), inner, body];
  // With the nesting already there before the edit, nothing new is introduced.
  expect([introducesNestedInlineLoop(before, after), introducesNestedInlineLoop(after, after)]).toEqual([
    true,
    false,
  ]);
});

test("an update that only repeats a loop variable follows its new name", () => {
  const rows = loopStateRows({
    initial_state: { a: 0, b: 1 },
    state_mapping: { a: "{{loop.state.a}}", b: "{{loop.state.b}}+1" },
  });
  // `originalName` stays, which is how the rename is noticed. The update of `a` is nothing but its
  // own reference and follows; the one of `b` computes something and is left as written.
  const renamed = rows.map((row) => ({ ...row, name: `${row.name}2` }));
  expect(loopStateFields(renamed)).toEqual({
    initial_state: { a2: 0, b2: 1 },
    state_mapping: { a2: "{{loop.state.a2}}", b2: "{{loop.state.b}}+1" },
  });
});
