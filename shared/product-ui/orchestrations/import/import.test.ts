/*
 * Exercises `importGraph` from file to finished message, with in-memory ports in place of the real
 * commands and variable storage. `run` performs an import and returns the graph command, the saved
 * variable names and the outcome, which the cases compare with small hand-built files. Covered are
 * flow files, the product's own export, files that must be refused, and the treatment of
 * variables.
 */
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { createTranslator } from "@corvane/localization";
import { expect, it } from "vitest";
import { importGraph } from "./importGraph.ts";

const t = createTranslator("en-US");
/**
 * Meant for one digit: uuid(1) ends in 0001, while a two-digit number would make the id too long.
 */
const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const fileOf = (value: unknown) => new File([JSON.stringify(value)], "graph.json");

/**
 * `file` is unknown so that the table of bad files can be passed without casts. `variableNames`
 * are the names that already exist in the workspace.
 */
async function run(file: unknown, variableNames: readonly string[] = []) {
  const sent: OrchestrationGraphCommand[] = [];
  const saved: string[] = [];
  // `apply` and `saveVariable` record what they are given. The name BROKEN is rejected, which lets
  // a case provoke a failed save without touching the others.
  const ports = {
    apply: async (command: OrchestrationGraphCommand) => void sent.push(command),
    loadVariableNames: () => Promise.resolve(variableNames),
    saveVariable: ({ name }: { readonly name: string }) =>
      name === "BROKEN" ? Promise.reject(new Error()) : Promise.resolve(void saved.push(name)),
  };
  const result = await importGraph(file, ports, t);
  // Looks at the first command and insists on REPLACE_GRAPH. The throw also narrows the type, so
  // callers can read nodes and edges directly.
  const [command] = sent;
  if (command?.type !== "REPLACE_GRAPH") throw new Error("nothing imported");
  return { ...result, command, saved };
}

/**
 * `more` is spread last, so it can replace the default `nodeType`, as the note below does.
 */
const flowNode = (id: string, config: object, more = {}) => ({
  id,
  position: { x: 1, y: 2 },
  data: { config, nodeType: "genericNode", ...more },
});

// Ids that are already UUIDs are kept, while "group" and "note" get new ones, and references to
// them have to follow.
it("reads a flow file, with new ids where they are needed", async () => {
  const flow = {
    nodes: [
      flowNode("group", { component_key: "native.group", frozen: true }),
      flowNode(uuid(1), {
        component_key: "native.condition",
        group_id: "group",
        fields: { a: 1, b: 1 },
        b: 2,
      }),
      flowNode("note", {}, { nodeType: "note" }),
    ],
    edges: [
      { id: "e", source: uuid(1), target: "note", sourceHandle: "output:true", targetHandle: "input:in" },
      { id: "f", source: uuid(1), target: "gone" },
    ],
  };
  const { command } = await run(fileOf({ data: flow, viewport: { x: 5 } }));
  const [group, condition, note] = command.nodes;
  expect(group).toMatchObject({ componentKey: "native.group", frozen: true, config: {} });
  // The value directly on the config wins over the one in `fields`: b is 1 there and 2 outside,
  // and 2 is expected. The group reference points to the new id of the group.
  expect(condition).toMatchObject({ id: uuid(1), groupId: group!.id, config: { a: 1, b: 2 } });
  expect(note!.componentKey).toBe("native.note");
  // One edge is left of two, because "f" leads to a node that is not in the file. The handles lose
  // their prefix: "output:true" becomes the port "true".
  expect(command.edges).toEqual([
    {
      id: expect.any(String) as string,
      sourceNodeId: uuid(1),
      sourcePort: "true",
      targetNodeId: note!.id,
      targetPort: "in",
    },
  ]);
  // The file gives only x; y and zoom are filled in with 0 and 1.
  expect(command.viewport).toEqual({ x: 5, y: 0, zoom: 1 });
});

/**
 * Builds an export with `count` identical items, so that one function serves both the accepted
 * single export and the refused multiple one. KEY carries no value because it is a secret.
 */
const exported = (count: number) => ({
  format: "corvane.orchestrations.v1",
  items: Array.from({ length: count }, () => ({
    sourceId: uuid(9),
    name: "Orders",
    description: "",
    nodes: [
      {
        id: uuid(1),
        componentKey: "native.note",
        position: { x: 1, y: 2 },
        config: { content: "Hello" },
        frozen: false,
        minimized: false,
      },
    ],
    edges: [],
    viewport: { x: 5, y: 0, zoom: 1 },
  })),
  variables: [
    { name: "HOST", kind: "VALUE", description: "", value: "db" },
    { name: "KEY", kind: "SECRET", description: "" },
  ],
});

it("reads what the export of one orchestration has written", async () => {
  const { command, message, saved } = await run(fileOf(exported(1)));
  expect(command).toMatchObject({
    nodes: [{ id: uuid(1), config: { content: "Hello" } }],
    viewport: { x: 5 },
  });
  // HOST is saved with its value, whereas the secret KEY only appears in the message.
  expect(saved).toEqual(["HOST"]);
  expect(message).toContain("1 secret variable");
});

// Each row holds a title, a file and a pattern for the error. The oversized file has 2,000,001
// bytes, and an empty file is refused with the same sentence. The "constructor" case is written as
// raw JSON and uses a name that plain objects inherit, so a lookup that does not check for own
// properties would find something there.
it.each([
  ["several orchestrations", fileOf(exported(2)), /several orchestrations/],
  ["an empty file", new File([], "x"), /at most 2 MB/],
  ["too large a file", new File([new Uint8Array(2_000_001)], "x"), /at most 2 MB/],
  ["a list", fileOf([]), /holds no graph/],
  ["no nodes", fileOf({ data: { nodes: [] } }), /no nodes/],
  [
    "an unknown component",
    fileOf({ data: { nodes: [flowNode("a", { component_key: "x.y", label: "Mine" })] } }),
    /Mine/,
  ],
  [
    "a header named constructor",
    new File(
      [
        `{"nodes":[{"id":"${uuid(1)}","componentKey":"native.http-request","position":{"x":0,"y":0},"frozen":false,"minimized":false,"config":{"label":"Call","headers":{"constructor":"x"}}}],"edges":[]}`,
      ],
      "x",
    ),
    /“Call” has a field named “constructor”/,
  ],
  [
    "an older node",
    fileOf({ nodes: [{ id: uuid(1), componentKey: "native.llm" }], edges: [] }),
    /older version/,
  ],
])("says what is wrong with %s", (_, file, sentence) => expect(run(file)).rejects.toThrow(sentence));

// Four variables, one for each outcome: saved, already present, secret, and failed.
it("takes over variables, but neither secrets nor what is there", async () => {
  const variable = (name: string, isSecret = false) => ({
    name,
    value: "1",
    description: "",
    is_secret: isSecret,
  });
  const flow = {
    data: { nodes: [flowNode("a", { component_key: "native.llm" })], edges: [] },
    variables: [variable("new"), variable("Old"), variable("key", true), variable("broken")],
  };
  // The existing name is "OLD" and the file says "Old", so the match depends on names being put
  // into upper case first. For the same reason "new" is saved as "NEW" and "broken" reaches the
  // rejecting port.
  const { kind, message, saved } = await run(fileOf(flow), ["OLD"]);
  // One failed variable is enough for the kind "error", although the graph itself was imported and
  // NEW was saved.
  expect({ kind, saved }).toEqual({ kind: "error", saved: ["NEW"] });
  expect(message).toBe(
    "The graph was imported. 1 variable imported, 1 existing variable kept, 1 secret variable has to be set by hand, 1 variable could not be imported",
  );
});
