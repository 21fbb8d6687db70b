import { expect, test } from "vitest";
import { boundedJsonRecord, canonicalJson, MASKED_VALUE } from "../validation/boundedJson.ts";
import { graphCommand } from "./commandRules.ts";

const id = "00000000-0000-4000-8000-000000000001";
const [command, record] = ["DESKTOP_ORCHESTRATION_COMMAND_INVALID", "DESKTOP_ORCHESTRATION_RESPONSE_INVALID"];
const point = { x: 0, y: 0 };
const node = { id, componentKey: "native.end", position: point, config: {}, frozen: false, minimized: false };
const edge = { id, sourceNodeId: id, sourcePort: "out", targetNodeId: id, targetPort: "in" };
const viewport = { ...point, zoom: 1 };

test.each<[string, unknown, string]>([
  ["unknown type", { type: "constructor" }, command],
  ["no type", {}, record],
  ["grid", { type: "SNAP_NODES", nodeIds: [id], gridSize: 201 }, command],
  ["short id", { type: "DELETE_NODES", nodeIds: ["1"] }, record],
  ["repeated id", { type: "DELETE_NODES", nodeIds: [id, id] }, record],
  ["zoom", { type: "SET_VIEWPORT", viewport: { ...point, zoom: 4.01 } }, record],
  ["configuration", { type: "UPDATE_NODE", nodeId: id, config: { constructor: 1 } }, command],
  ["port", { type: "ADD_EDGE", edge: { ...edge, sourcePort: ".x" } }, record],
  ["loose edge", { type: "REPLACE_GRAPH", nodes: [], edges: [edge], viewport }, command],
  ["repeated node", { type: "REPLACE_GRAPH", nodes: [node, node], edges: [], viewport }, record],
])("refuses a command: %s", (_name, value, code) => {
  expect(() => graphCommand(value)).toThrow(new Error(code));
});

test("a command keeps its own fields only, and its secrets", () => {
  const mapping = { password: "vault://a" };
  expect(graphCommand({ type: "ADD_EDGE", edge: { ...edge, mapping, actorId: id }, extra: 1 })).toEqual({
    type: "ADD_EDGE",
    edge: { ...edge, mapping },
  });
  const positions = { [id]: { x: 1_000_000, y: -0.5 } };
  expect(graphCommand({ type: "MOVE_NODES", positions, layoutDirection: null })).toEqual({
    type: "MOVE_NODES",
    positions,
  });
});

test("JSON is bounded, and masked where it is shown", () => {
  const nested = (levels: number): unknown => (levels === 0 ? 1 : { a: nested(levels - 1) });
  expect(boundedJsonRecord(nested(6), "X")).toEqual(nested(6));
  for (const value of [
    nested(7),
    [],
    { a: NaN },
    { "": 1 },
    { a: "x".repeat(20_001) },
    { a: Array(501).fill(0) },
  ])
    expect(() => boundedJsonRecord(value, "X")).toThrow("X");
  const shown = { "Api-Key": 1, author: "a", url: "ENV-REF://b", maxTokens: 5, clientSecret: { a: NaN } };
  expect(boundedJsonRecord(shown, "X", { mask: true })).toEqual({
    ...shown,
    "Api-Key": MASKED_VALUE,
    url: MASKED_VALUE,
    clientSecret: MASKED_VALUE,
  });
  expect(canonicalJson({ b: [1e21, -0], a: null }, "X")).toBe('{"a":null,"b":[1e+21,0]}');
  expect(() => canonicalJson({ a: undefined }, "X")).toThrow("X");
});
