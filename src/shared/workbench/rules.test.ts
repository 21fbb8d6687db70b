/*
 * Covers the choice between a previous model and the default. A default missing from its
 * provider's list yields the first model overall, and a previous model counts only under its own
 * provider.
 */
import { expect, test } from "vitest";
import { availableMessageWorkbenchModel } from "./rules.ts";

test.each([
  ["c", undefined, "B c"],
  ["removed", undefined, "A a"],
  ["c", { provider: "A", model: "a" }, "A a"],
  ["c", { provider: "A", model: "b" }, "B c"],
])("with the default %s and the previous model %j, the choice is %s", (defaultModel, previous, expected) => {
  const providers = [
    { provider: "A", models: ["a"], isDefault: false, defaultModel: "a" },
    { provider: "B", models: ["b", "c"], isDefault: true, defaultModel },
  ];
  const choice = availableMessageWorkbenchModel(providers, previous);
  expect(`${choice?.provider} ${choice?.model}`).toBe(expected);
});
