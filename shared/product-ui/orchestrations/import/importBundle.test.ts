/*
 * Runs the bundle import against a stubbed transfer, with one preview that holds each kind of
 * dependency. The first test follows the path from preset targets through a user's choice to the
 * bindings sent; the second covers an empty answer.
 */
import type { BundleDependency, TransferPreview } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { expect, it, vi } from "vitest";
import { chooseTarget, importOrchestrationBundle, initialTargets } from "./importBundle.ts";

const item = (sourceId: string) => ({ sourceId, name: sourceId, description: "", nodes: [], edges: [] });
const dependency = (
  nodeId: string,
  type: string,
  originalId: string,
  available = false,
): BundleDependency => ({
  type,
  originalId,
  sourceId: "one",
  nodeId,
  field: "field",
  available,
});
/**
 * Node a names "two", which the bundle brings along, so no binding is expected for it. Nodes c and
 * d name the same agent, and e is available here, which presets its target to "gpt".
 */
const preview = {
  bundle: { format: "x", items: [item("one"), item("two")] },
  dependencies: [
    dependency("a", "orchestration", "two"),
    dependency("b", "orchestration", "elsewhere"),
    dependency("c", "agent", "coder"),
    dependency("d", "agent", "coder"),
    dependency("e", "model", "gpt", true),
  ],
} as unknown as TransferPreview;

it("binds what the file doesn't bring along, each resource once", async () => {
  const transfer = vi.fn(() => Promise.resolve({ created: [{ id: "n", name: "n", sourceId: "one" }] }));
  const targets = chooseTarget(preview, initialTargets(preview), preview.dependencies[2]!, "mine");
  await importOrchestrationBundle(transfer, preview, targets);
  // Only c was chosen, yet d gets "mine" too; b was left without a target. The order is that of
  // the dependencies.
  const bound = [
    ["b", ""],
    ["c", "mine"],
    ["d", "mine"],
    ["e", "gpt"],
  ].map(([nodeId, targetId]) => ({ sourceId: "one", nodeId, field: "field", targetId }));
  expect(transfer).toHaveBeenCalledWith(expect.objectContaining({ operation: "IMPORT", bindings: bound }));
});

it("fails when nothing has been created", () =>
  expect(
    importOrchestrationBundle(() => Promise.resolve({ created: [] }), preview, new Map()),
  ).rejects.toThrow("ORCHESTRATION_TRANSFER_INVALID"));
