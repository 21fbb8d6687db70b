import { readOwnPath } from "@corvane/client-sdk/results/presentation.ts";
import { expect, test } from "vitest";
import { prepareQuery } from "./sql.ts";

const values = new Map<string, unknown>([
  ["name", "'; DROP TABLE orders; --"],
  ["ids", [1, 2]],
]);
const read = (path: readonly string[]) => readOwnPath(Object.fromEntries(values), path) ?? null;

test.each([
  [
    "SELECT * FROM orders WHERE name = {{name}}",
    "SELECT * FROM orders WHERE name = $1",
    ["'; DROP TABLE orders; --"],
  ],
  [
    "SELECT 'it''s', * FROM orders WHERE name LIKE '%{{name}}%' AND id = ANY({{ids}})",
    "SELECT 'it''s', * FROM orders WHERE name LIKE $1 AND id = ANY($2)",
    ["%'; DROP TABLE orders; --%", [1, 2]],
  ],
  [
    "SELECT interval '{{ids.0}} days' WHERE id IN ({{ids}}) AND list = {{ids}}",
    "SELECT CAST($1 AS interval) WHERE id IN ($2, $3) AND list = $4",
    ["1 days", 1, 2, "[1,2]"],
  ],
  ["SELECT 1 -- {{name}}\n, 2", "SELECT 1  \n, 2", []],
])("what %s refers to is sent beside the SQL", (query, text, sent) => {
  expect(prepareQuery(query, { read }, "postgresql")).toEqual({ text, values: sent });
});

test("a reference can't name a table", () => {
  expect(() => prepareQuery('SELECT * FROM "{{name}}"', { read }, "mysql")).toThrow(
    "ORCHESTRATION_NODE_CONFIGURATION_INVALID",
  );
});
