/*
 * Checks the path from form fields to graph commands, and the wording of failures on the way back.
 * Field readers and canvas builders are called directly on small forms. The full submission runs
 * against ports that record what is applied, so the order of commands can be compared. No server
 * or rendered page is involved.
 */
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { createTranslator } from "@corvane/localization";
import { describe, expect, it } from "vitest";
import { canvasCommand } from "./canvasCommands.ts";
import { jsonListField, jsonRecordField, numberField, requiredText, squadVersion } from "./formFields.ts";
import { submitGraphForm } from "./graphForms.ts";
import { problemMessage } from "./problemMessage.ts";

const t = createTranslator("en-US");
/**
 * An array is appended value by value under one key, the way a form repeats nodeId for several
 * nodes. A single value is wrapped first, so both take the same loop.
 */
const formOf = (fields: Readonly<Record<string, string | readonly string[] | File>>) => {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields))
    for (const each of Array.isArray(value) ? value : [value]) form.append(name, each as string);
  return form;
};

describe("form fields", () => {
  it("read numbers with a fallback", () => {
    const form = formOf({ a: " 12 ", b: "abc", c: " " });
    // " 12 " is trimmed to 12. "abc" is no number, " " is blank after trimming and "d" is absent,
    // so these three take the fallback 1.
    expect(["a", "b", "c", "d"].map((key) => numberField(form, key, 1))).toEqual([12, 1, 1, 1]);
  });

  // Each row pairs a read with the code it must throw. The JSON rows hold valid JSON of the wrong
  // shape, a list for a record and the reverse. For versions, 1.5 is not whole and 2 ** 53 is one
  // above the largest safe integer.
  it.each([
    [() => requiredText(formOf({ name: " " }), "name"), "DESKTOP_ORCHESTRATION_FIELD_REQUIRED:name"],
    [() => jsonRecordField(formOf({ config: "[]" }), "config"), "DESKTOP_ORCHESTRATION_JSON_INVALID:config"],
    [() => jsonListField(formOf({ list: "{}" }), "list"), "DESKTOP_ORCHESTRATION_JSON_INVALID:list"],
    [() => squadVersion(formOf({ version: "1.5" })), "DESKTOP_SQUAD_VERSION_INVALID"],
    [() => squadVersion(formOf({ version: `${2 ** 53}` })), "DESKTOP_SQUAD_VERSION_INVALID"],
  ])("refuse what they can't be (%#)", (read, code) => expect(read).toThrow(code));

  it("are empty when absent", () => {
    expect(jsonListField(formOf({}), "list")).toEqual([]);
    // An absent version reads as "", which Number turns into 0, and 0 is accepted as a count.
    expect(squadVersion(formOf({}))).toBe(0);
  });
});

/**
 * Wraps the detail in the prefix that Electron puts before an error from an invoked handler, so
 * the rows show that the prefix is stripped.
 */
const request = (detail: string) =>
  new Error(`Error invoking remote method 'orchestrations:apply': Error: ${detail}`);
/**
 * The code is fixed, so that the row whose message is also "ANY_CODE" shows that a message merely
 * repeating the code gives way to the fallback.
 */
const refusal = (message: string) => new OrchestrationApiError({ code: "ANY_CODE", message, status: 409 });

// The left side is what was thrown and the right side is what people read. Sentences come through
// trimmed and without their technical prefix; codes, stringified objects, "null" and a missing
// failure give the fallback.
it.each([
  [request("IPC_PAYLOAD_INVALID"), "fallback"],
  [request("Name already used"), "Name already used"],
  [new Error("OrchestrationApiResponseError: Conflict"), "Conflict"],
  [refusal("[object Object]"), "fallback"],
  [refusal(" Taken "), "Taken"],
  [refusal("ANY_CODE"), "fallback"],
  [new Error("TypeError: fetch failed"), "fallback"],
  [new Error("null"), "fallback"],
  [new Error("DESKTOP_ORCHESTRATION_FIELD_REQUIRED:name"), "fallback"],
  [undefined, "fallback"],
])("a failure is shown as what it says to people, never as a code (%#)", (failure, shown) =>
  expect(problemMessage(failure, "fallback")).toBe(shown),
);

describe("forms of the canvas", () => {
  it("place nodes in rows of three, and connect and name by default", () => {
    const add = (fields: Record<string, string>) =>
      canvasCommand("add-node", formOf({ componentKey: "native.llm", ...fields }));
    // Index 4 is the fifth node: second column and second row, hence 460 and 260.
    expect(add({ nodeIndex: "4" })).toMatchObject({ node: { position: { x: 460, y: 260 } } });
    expect(add({ x: "10", y: "20" })).toMatchObject({ node: { position: { x: 10, y: 20 } } });
    const edge = canvasCommand("add-edge", formOf({ nodeId: "a", targetNodeId: "b" }));
    expect(edge).toMatchObject({ edge: { sourcePort: "out", targetPort: "in" } });
    expect(canvasCommand("group-nodes", formOf({ nodeId: ["a", "b"] }))).toMatchObject({
      nodeIds: ["a", "b"],
      label: "Group",
    });
    // "constructor" exists on every plain object through its prototype, so this fails if the
    // lookup stops checking own keys.
    expect(() => canvasCommand("constructor", formOf({}))).toThrow(
      "DESKTOP_ORCHESTRATION_COMMAND_UNSUPPORTED",
    );
  });

  it("save what the panels hold before they change the structure", async () => {
    const sent: OrchestrationGraphCommand[] = [];
    // The ports record applied commands in order and do nothing else.
    const ports = {
      apply: async (command: OrchestrationGraphCommand) => void sent.push(command),
      loadVariableNames: () => Promise.resolve([]),
      saveVariable: () => Promise.resolve(),
      reload: () => Promise.resolve(),
    };
    // Only the draft for "a" is a record. The 2 under "b" is skipped, which is why a single
    // UPDATE_NODE is expected before the copy and the deletion.
    const form = formOf({ nodeId: ["a"], draftConfigs: '{"a":{"x":1},"b":2}' });
    await submitGraphForm("cut-nodes", form, ports, t);
    expect(sent.map(({ type }) => type)).toEqual(["UPDATE_NODE", "COPY_NODES", "DELETE_NODES"]);
    // This form has no draftConfigs, which reads as an empty record. Moving a node succeeds with
    // an empty message, as it is one of the quiet commands.
    const moved = formOf({ nodeId: "a", x: "1", y: "2" });
    expect(await submitGraphForm("move-node", moved, ports, t)).toEqual({ kind: "success", message: "" });
    // "publish" is no graph form, so the answer is undefined and the caller can try other
    // handlers.
    expect(await submitGraphForm("publish", form, ports, t)).toBeUndefined();
  });
});
