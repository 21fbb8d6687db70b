import { expect, test } from "vitest";
import { prepareQuery } from "./sql.ts";

const values = new Map<string, unknown>([
  ["name", "'; DROP TABLE orders; --"],
  ["ids", [1, 2]],
]);
const read = ([first = ""]: readonly string[]) => values.get(first) ?? null;

test.each([
  [
    "SELECT * FROM orders WHERE name = {{name}}",
    "SELECT * FROM orders WHERE name = $1",
    ["'; DROP TABLE orders; --"],
  ],
  [
    "SELECT 'it''s', * FROM orders WHERE name LIKE '%{{name}}%' AND id = ANY({{ids}})",
    "SELECT 'it''s', * FROM orders WHERE name LIKE $1 AND id = ANY($2)",
    ["%'; DROP TABLE orders; --%", "[1,2]"],
  ],
  ["SELECT 1 -- {{name}}\n, 2", "SELECT 1  \n, 2", []],
])("what %s refers to is sent beside the SQL", (query, text, sent) => {
  expect(prepareQuery(query, { read }, (index) => `$${index}`)).toEqual({ text, values: sent });
});

test("a reference can't name a table", () => {
  expect(() => prepareQuery('SELECT * FROM "{{name}}"', { read }, () => "?")).toThrow(
    "ORCHESTRATION_NODE_CONFIGURATION_INVALID",
  );
});
