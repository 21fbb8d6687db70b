import { expect, test } from "vitest";
import { omitUndefinedGraphFields } from "./absentFields.ts";

test("graph records lose only the entries without a value", () => {
  const graph = { a: undefined, b: null, c: [{ d: undefined, e: 0 }] };
  expect(Object.keys(omitUndefinedGraphFields(graph) as object)).toEqual(["b", "c"]);
  expect(omitUndefinedGraphFields(graph)).toEqual({ b: null, c: [{ e: 0 }] });
});
