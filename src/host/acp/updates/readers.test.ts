/*
 * Tests the readers for commands, runtime capabilities and permission options directly, without a
 * session around them. Inputs are plain objects shaped like protocol messages, and most cases sit
 * right at a limit or one step beyond it.
 */
import { expect, test } from "vitest";
import { parseRuntimeCapabilities } from "./capabilities.ts";
import { parseAvailableCommands, personalSkillWorkbenchCommand } from "./commands.ts";
import { parsePermissionOptions } from "./permissionOptions.ts";
import { parseToolCall } from "./toolCalls.ts";

/**
 * `_meta` comes last, so `more` can add or replace other fields but not the extensions.
 */
const command = (name: string, corvane: object, more: object = {}) => ({
  name,
  description: name,
  ...more,
  _meta: { corvane },
});

test("a command that can't be read costs only itself", () => {
  // Two of the eight survive. The second "review" is valid but a duplicate, "1 2" has a space,
  // "hint" has an input without a hint, and the two layer cases mismatch source and layer.
  const commands = parseAvailableCommands([
    command("review", { source: "builtin" }, { input: { hint: "path" } }),
    command("review", { source: "quick" }),
    { name: "no-source", description: "a" },
    command("1 2", { source: "quick" }),
    command("hint", { source: "quick" }, { input: {} }),
    command("layer", { source: "skill", skillLayer: "personal" }),
    command("no-layer", { source: "personal-skill" }),
    command("pdf", { source: "skill", skillLayer: "builtin" }),
  ]);
  expect(commands).toStrictEqual([
    { name: "review", description: "review", source: "builtin", inputHint: "path" },
    { name: "pdf", description: "pdf", source: "skill", skillLayer: "builtin" },
  ]);
  // 201 is one above the limit, so the list itself is refused and no item is looked at.
  expect(() => parseAvailableCommands(Array(201).fill({}))).toThrow("WORKBENCH_ACP_COMMANDS_INVALID");
});

test("a skill of the user's own has a command if its name can stand in a message", () => {
  // The upper-case id and version 0 must both be accepted, and the blanks around the name trimmed.
  const skill = { id: crypto.randomUUID().toUpperCase(), name: " 周报 ", description: "", version: 0 };
  expect(personalSkillWorkbenchCommand(skill)).toMatchObject({ name: "周报", invocation: "personal:周报" });
  expect(personalSkillWorkbenchCommand({ ...skill, name: "a".repeat(121) })).toBeUndefined();
});

const graph = { maxParallelNodes: 3, maxNodes: 24 };
// In the second case 4 parallel nodes exceed the limit of 3, so GRAPH goes along with its graph.
// An empty list stays empty, while one unknown mode brings back the defaults.
test.each([
  [
    { supportedRunModes: ["GRAPH", "DEFAULT", "GRAPH"], graph },
    { supportedRunModes: ["GRAPH", "DEFAULT"], graph },
  ],
  [
    { supportedRunModes: ["GRAPH", "DEFAULT"], graph: { ...graph, maxParallelNodes: 4 } },
    { supportedRunModes: ["DEFAULT"] },
  ],
  [{ supportedRunModes: [] }, { supportedRunModes: [] }],
  [{ supportedRunModes: ["DEFAULT", "OTHER"] }, { supportedRunModes: ["DEFAULT", "PLAN", "GOAL"] }],
  [undefined, { supportedRunModes: ["DEFAULT", "PLAN", "GOAL"] }],
])("a runtime that says %j can run %j", (corvane, capabilities) => {
  // Strict equality also fails on keys that are present but undefined, so left-out parts must
  // really be absent.
  expect(parseRuntimeCapabilities({ _meta: { corvane } })).toStrictEqual(capabilities);
});

test("a permission request has one to twenty distinct options", () => {
  const option = { optionId: "a", name: "Yes", kind: "allow_once" };
  expect(parsePermissionOptions([option])).toEqual([{ id: "a", name: "Yes", kind: "allow_once" }]);
  const many = Array.from({ length: 21 }, (_, index) => ({ ...option, optionId: `${index}` }));
  for (const broken of [[], [option, option], many, [{ ...option, kind: "allow" }]]) {
    expect(() => parsePermissionOptions(broken)).toThrow("WORKBENCH_ACP_PERMISSION_INVALID");
  }
  // Read this way, a call without a status is pending; through a session update it is in progress,
  // as the session tests expect.
  expect(parseToolCall({ toolCallId: "a", title: "Run" }, true).status).toBe("pending");
});
