/*
 * Checks how transfer files are told apart, and which error each unusable text throws.
 */
import { expect, test } from "vitest";
import { readOrchestrationTransferFile as read } from "./transferFile.ts";

test("a graph without a format is a legacy file, and all else must be a bundle", () => {
  const graph = { data: { nodes: [], edges: [] } };
  expect(read(JSON.stringify(graph))).toEqual({ legacyFile: graph });
  expect(read(JSON.stringify({ ...graph, format: "v1", items: [] }))).toHaveProperty("bundle");
  expect(() => read('{"data":{"nodes":1,"edges":[]}}')).toThrow("ORCHESTRATION_TRANSFER_BUNDLE_INVALID");
  expect(() => read("{")).toThrow("ORCHESTRATION_TRANSFER_JSON_INVALID");
  // Each character takes three bytes in UTF-8, making 5,000,001: one over the limit, which counts
  // bytes and not characters.
  expect(() => read("中".repeat(1_666_667))).toThrow("ORCHESTRATION_TRANSFER_TOO_LARGE");
});
