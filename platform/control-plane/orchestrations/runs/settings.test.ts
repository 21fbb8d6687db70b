/*
 * Guards against settings that a panel offers but no run obeys, by searching the source text of
 * both sides for the field names.
 */
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import {
  findComponentSchema,
  orchestrationComponents,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { expect, test } from "vitest";

const root = join(import.meta.dirname, "../../../..");
const sourcesIn = (...patterns: readonly string[]) =>
  globSync(patterns, { cwd: root })
    .filter((path) => !path.includes(".test."))
    .map((path) => readFileSync(join(root, path), "utf8"))
    .join("\n");

test("runs read each setting that a step's panel shows", () => {
  const panels = sourcesIn("shared/product-ui/orchestrations/inspector/panels/*.tsx");
  const runs = sourcesIn(
    "platform/control-plane/orchestrations/runs/**/*.ts",
    "shared/client-sdk/orchestrations/{flow,http}/*.ts",
  );
  const fields = orchestrationComponents.flatMap(({ key }) =>
    Object.keys(findComponentSchema(key)?.fields ?? {}),
  );
  // A field counts as shown if its name stands in double quotes in some panel.
  const shown = new Set(fields.filter((field) => panels.includes(`"${field}"`)));
  // Word boundaries keep a longer name from passing for a shorter one: `timeoutMs` doesn't count
  // as a use of `timeout`.
  const unread = [...shown].filter((field) => !new RegExp(String.raw`\b${field}\b`).test(runs));
  // The editor itself needs them: the names of a condition's branches, and how sample data is shown.
  expect(unread.toSorted()).toEqual(["editorMode", "falseLabel", "mockMode", "trueLabel"]);
});
