import { describe, expect, it } from "vitest";
import { applyGraphCommand } from "../applyGraphCommand.ts";
import type { OrchestrationEdge, OrchestrationNode } from "../graph.ts";
import { pasteConfiguration } from "./configurationPaste.ts";
import { clipboardRefusal, copyNodes, originalsOf, pasteNodes } from "./copies.ts";
import { mergePastedArrayField, mergePastedSchema, remapConditionIds } from "./merging.ts";
import { createOrchestrationClipboardPayload, readOrchestrationClipboardPayload } from "./payload.ts";
import { retainOrchestrationClipboardScope } from "./scope.ts";
import { scrubClipboardSecrets } from "./secrets.ts";

const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const source = { tenantId: uuid(8), workspaceId: uuid(9) };

const node = (digit: number, componentKey: string, config = {}): OrchestrationNode => ({
  id: uuid(digit),
  componentKey,
  position: { x: 0, y: 0 },
  config,
  frozen: false,
  minimized: false,
});
const edge = (digit: number, from: number, to: number): OrchestrationEdge => ({
  id: uuid(digit),
  sourceNodeId: uuid(from),
  sourcePort: "out",
  targetNodeId: uuid(to),
  targetPort: "in",
});
const ids = () => {
  let count = 0;
  return () => `new-${(count += 1)}`;
};

describe("the copied text", () => {
  it("holds the nodes and the edges between them, and is read back", () => {
    const nodes = [node(1, "native.llm", { model: "m" }), node(2, "native.llm"), node(3, "somebody.else")];
    const payload = createOrchestrationClipboardPayload(source, nodes, [edge(4, 1, 2), edge(5, 2, 6)]);
    expect(payload).toMatchObject({ source, edges: [{ id: uuid(4) }] });
    expect(Object.keys(payload.schemas)).toEqual(["native.llm"]);
    expect(readOrchestrationClipboardPayload(JSON.stringify(payload))).toEqual(payload);
  });

  it("holds no secret", () => {
    const password = "hunter2-hunter2";
    const nodes = [
      node(1, "native.sql-database", {
        password,
        connection_uri: `postgres://me:${password}@db/x`,
        query: "select 1",
      }),
      node(2, "native.http-request", {
        url: `https://me:${password}@host/x`,
        authReference: password,
        headers: { Authorization: `Bearer ${password}`, "X-Auth-Token": password, Accept: "text/plain" },
        requestParameters: [
          { id: "1", location: "header", name: "X-Session-Token", value: password },
          { id: "2", location: "header", name: "Authorization", value: "Bearer {{secrets.KEY}}" },
        ],
      }),
      node(3, "native.llm", {
        max_tokens: 5,
        prompt: `-----BEGIN PRIVATE KEY-----\n${password}\n-----END PRIVATE KEY-----`,
      }),
    ];
    const text = JSON.stringify(createOrchestrationClipboardPayload(source, nodes, []));
    expect(text).not.toContain(password);
    for (const kept of [
      "select 1",
      "text/plain",
      "X-Session-Token",
      "Bearer {{secrets.KEY}}",
      '"max_tokens":5',
    ])
      expect(text).toContain(kept);
  });

  it.each([
    "",
    "{",
    "[]",
    '{"format":"corvane-orchestration-clipboard","version":2}',
    JSON.stringify({ ...createOrchestrationClipboardPayload(source, [], []), nodes: [{ id: "1" }] }),
    JSON.stringify(
      createOrchestrationClipboardPayload(
        source,
        [node(1, "native.http-request", { headers: { constructor: "x" } })],
        [],
      ),
    ),
  ])("is nothing else: %s", (text) => expect(readOrchestrationClipboardPayload(text)).toBeUndefined());
});

it("drops secrets by their exact names", () => {
  const given = {
    api_key: "a",
    "Client-Secret": "b",
    apiKeyHeader: "c",
    tokenCount: 4,
    list: [{ name: "Authorization", value: "d" }],
  };
  expect(scrubClipboardSecrets(given)).toEqual({
    apiKeyHeader: "c",
    tokenCount: 4,
    list: [{ name: "Authorization" }],
  });
});

describe("pasting a configuration onto another", () => {
  const merge = (field: string, existing: unknown[], incoming: unknown[], schema?: object) =>
    mergePastedArrayField(field, existing, incoming, schema as never, ids());

  it("adds conditions that aren't there, with ids of their own", () => {
    const same = { id: "a", field: "x", operator: "eq", value: 1 };
    const group = { id: "g", conditions: [{ id: "h", parentId: "g", field: "y" }] };
    expect(merge("conditions", [same], [{ ...same, id: "b" }, group])).toEqual([
      same,
      { id: "new-1", conditions: [{ id: "new-2", parentId: "new-1", field: "y" }] },
    ]);
  });

  it("keeps names unique, texts once, and other lists as they are", () => {
    const names = ["b", "b", "a"].map((name) => ({ name }));
    expect(merge("fields", [{ name: "a" }], names, { uniqueBy: "name" })).toEqual([
      { name: "a" },
      { name: "b" },
    ]);
    expect(merge("tags", ["a", "a"], ["b", "a"], { items: { type: "string" } })).toEqual(["a", "b"]);
    expect(merge("other", [1], [2])).toEqual([1]);
    expect(merge("other", [], [{ id: "a" }])).toEqual([{ id: "new-1" }]);
  });

  it("adds the properties that a schema lacks", () => {
    const existing = { type: "object", properties: { a: { type: "string" } } };
    const incoming = { type: "object", properties: { b: {}, a: {} }, required: ["a", "b"] };
    expect(mergePastedSchema(existing, incoming)).toEqual({
      type: "object",
      properties: { a: { type: "string" }, b: {} },
      required: ["b"],
    });
    expect(mergePastedSchema(existing, { type: "array" })).toEqual(existing);
  });
});

it("leaves ids that no condition has", () =>
  expect(remapConditionIds({ id: "a", parentId: "z", other: { id: "a" } }, ids())).toEqual({
    id: "new-1",
    parentId: "z",
    other: { id: "a" },
  }));

describe("copied nodes", () => {
  const scope = { ...source, actorId: uuid(7) };
  const nodes = [
    node(1, "native.group"),
    { ...node(2, "native.http-request", { headers: { Authorization: "Bearer abc" } }), groupId: uuid(1) },
    node(3, "native.llm", { prompt: `{{${uuid(2)}.out}} {{${uuid(6)}.out}}` }),
  ];
  const graph = { nodes, edges: [edge(4, 2, 3)] };
  const paste = (text: string, into = graph) => {
    const payload = readOrchestrationClipboardPayload(text)!;
    expect(clipboardRefusal(payload, scope)).toBeUndefined();
    const { commands, nodeIds } = pasteNodes(originalsOf(payload, text, scope), into, { x: 100, y: 50 });
    const empty = { selectedNodeIds: [], viewport: { x: 0, y: 0, zoom: 1 } };
    return {
      nodeIds,
      ...commands.reduce((before, command) => applyGraphCommand(before, command as never), {
        ...into,
        ...empty,
      }),
    };
  };

  it("come with what stands in them, and refer to each other", () => {
    const { nodes: all, edges, nodeIds } = paste(copyNodes(graph, [uuid(1), uuid(3)], scope));
    const [group, call, llm] = all.slice(3);
    expect(nodeIds).toEqual([group!.id, llm!.id]);
    expect(call).toMatchObject({ groupId: group!.id, position: { x: 100, y: 50 } });
    expect(llm!.config["prompt"]).toBe(`{{${call!.id}.out}} {{${uuid(6)}.out}}`);
    expect(edges[1]).toMatchObject({ sourceNodeId: call!.id, targetNodeId: llm!.id });
  });

  it("keep their secrets within the page, until the workspace is left", () => {
    const release = retainOrchestrationClipboardScope(scope);
    const text = copyNodes(graph, [uuid(2)], scope);
    expect(text).not.toContain("abc");
    expect(paste(text).nodes[3]!.config).toEqual({ headers: { Authorization: "Bearer abc" } });
    release();
    expect(paste(text, { nodes: [], edges: [] }).nodes[0]).toMatchObject({ config: { headers: {} } });
  });

  it("are for their workspace, and for the components that they were made with", () => {
    const payload = createOrchestrationClipboardPayload(source, [node(1, "native.llm")], []);
    expect(clipboardRefusal(payload, { ...source, workspaceId: uuid(1) })).toBe("scopeDenied");
    expect(clipboardRefusal({ ...payload, schemas: { "native.llm": "{}" } }, source)).toBe("unavailable");
  });
});

it("pastes settings, but neither the name nor over the node's own secrets", () => {
  const copied = node(1, "native.http-request", {
    label: "A",
    url: `{{${uuid(1)}.x}}`,
    headers: { Accept: "x" },
  });
  const target = node(2, "native.http-request", { label: "B", headers: { Authorization: "y", Other: "z" } });
  const { config, changes } = pasteConfiguration(copied, target, "replace");
  expect(config).toEqual({
    label: "B",
    url: `{{${uuid(2)}.x}}`,
    headers: { Authorization: "y", Accept: "x" },
  });
  expect(changes.map(({ path }) => path)).toEqual(["headers", "url"]);
  expect(pasteConfiguration(copied, target, "merge").config["headers"]).toHaveProperty("Other");
});
