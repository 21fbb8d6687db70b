/*
 * Pins what two payload builders return: one a fixed set of keys, the other a graph without its
 * undefined entries.
 */
import { expect, test } from "vitest";
import { agentMutationPayload, omitUndefinedGraphFields } from "./payloads.ts";

test("an agent's edit always has its 24 keys and nothing else", () => {
  // model is null and parameters absent, yet the first becomes an empty string and the second
  // null.
  const payload = agentMutationPayload({ name: "A", model: null, clearAvatar: true, secret: "x" });
  expect(Object.keys(payload)).toHaveLength(24);
  expect(payload).toMatchObject({ name: "A", model: "", parameters: null, clearAvatar: true });
  expect(payload).not.toHaveProperty("secret");
  expect(payload["toolServerReferences"]).toEqual([]);
});

test("graph records lose only the entries without a value", () => {
  const graph = { a: undefined, b: null, c: [{ d: undefined, e: 0 }] };
  // toEqual ignores undefined properties, so the keys are compared by themselves as well.
  expect(Object.keys(omitUndefinedGraphFields(graph) as object)).toEqual(["b", "c"]);
  expect(omitUndefinedGraphFields(graph)).toEqual({ b: null, c: [{ e: 0 }] });
});
