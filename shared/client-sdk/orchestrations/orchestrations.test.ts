import { expect, test } from "vitest";
import { collectRunInputAttachmentIds, pendingRunInputNodes } from "./runInputs.ts";
import { collectSchemaPaths } from "./schemaPaths.ts";

test("only a run that goes on has nodes that wait for input", () => {
  const nodes = [
    { status: "WAITING", outputs: { pending_input_request_id: "r" } },
    { status: "WAITING", outputs: {} },
  ];
  expect(pendingRunInputNodes({ run: { status: "RUNNING" }, nodes })).toEqual([nodes[0]]);
  expect(pendingRunInputNodes({ run: { status: "CANCELLING" }, nodes })).toEqual([]);
});

test("a run's input files are those in lists, with the keys under which its message has them", () => {
  const [listed, single] = ["a", "b"].map((end) => ({
    name: "f",
    id: `0198C0DE-0000-7000-8000-00000000000${end}`,
  }));
  const fields = [
    { type: "attachment", value: [listed] },
    { type: "attachment", value: single },
  ];
  const messageAttachments = { KEY: listed?.id ?? "", other: single?.id ?? "" };
  expect([
    ...collectRunInputAttachmentIds([{ runId: "r", inputSummary: { fields }, messageAttachments }]),
  ]).toEqual([listed?.id.toLowerCase(), "key"]);
});

test("schema paths are relative to the selected collection, and a cyclic schema ends", () => {
  const rows = {
    type: "array",
    items: { properties: { id: {}, tags: { type: "array" }, "a-b": {}, constructor: {} } },
  };
  const schema = { properties: { total: {}, rows } };
  expect(collectSchemaPaths([{ name: "in", schema }])).toEqual({
    collections: ["in.rows"],
    fields: ["in.total"],
  });
  expect(collectSchemaPaths([{ name: "in", schema }], "in.rows")).toEqual({
    collections: ["in.rows", "tags"],
    fields: ["id"],
  });
  Object.assign(schema.properties, { self: schema });
  expect(collectSchemaPaths([{ name: "in", schema }]).fields).toHaveLength(6);
});
