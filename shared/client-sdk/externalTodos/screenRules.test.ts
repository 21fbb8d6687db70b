/*
 * Checks the rules behind the to-do screens: which actions are offered, when a target is asked
 * for, and how automatic approval judges requirements, decisions, workflows, run states and
 * models. The cases pass plain objects straight to the imported functions and compare what comes
 * back, so no test depends on another.
 */
import { expect, test } from "vitest";
import { externalTodoActionNames, externalTodoActionOptions, readSubmitTargets } from "./actionOptions.ts";
import type { AutoApprovalEntry, AutoApprovalRequirement } from "./autoApproval.ts";
import {
  assignEntriesToWorkflows,
  autoApprovalStage,
  chooseModelSelection,
  isGoRulesRequirementValid,
  passingRule,
  simpleDecisionCombinator,
} from "./autoApprovalRules.ts";

/**
 * Without `actions` or `allowedActions`, this leaves only the mode to decide, so "APPROVAL" must
 * yield SUBMIT and REJECT. Each case spreads its own fields over it.
 */
const detail = {
  workflowAuthorizationRequired: false,
  handlingState: "PENDING",
  actionPermissionSource: "PLATFORM",
  processingMode: "APPROVAL",
} as const;
const submit = { id: "1", action: "SUBMIT", kind: "SUBMIT" } as const;
const read = { id: " ", action: "MARK_READ", kind: "MARK_READ" } as const;

// Names and options can differ: CONSUL_REPLY and TRANSFER are both names, but only the first
// becomes an option, of kind REPLY. The last two cases fill `actions` and still expect nothing, so
// the to-do's state takes precedence over that list.
test.each([
  ["by its mode", {}, ["SUBMIT", "REJECT"], ["SUBMIT", "REJECT"]],
  ["by names", { allowedActions: ["CONSUL_REPLY", "TRANSFER"] }, ["CONSUL_REPLY", "TRANSFER"], ["REPLY"]],
  ["while an outcome is unknown", { handlingState: "UNKNOWN", actions: [submit] }, [], []],
  [
    "for a login without workflows",
    { workflowAuthorizationRequired: true, markReadMode: "LOCAL_ONLY", actions: [read, submit] },
    [],
    [],
  ],
] as const)("what a to-do offers %s", (_case, fields, names, kinds) => {
  const shown = { ...detail, ...fields };
  expect(externalTodoActionNames(shown)).toEqual(names);
  expect(externalTodoActionOptions(shown).map(({ kind }) => kind)).toEqual(kinds);
});

test("only an unfinished submission asks for a target", () => {
  const submitTargets = [{ id: "a", name: "A", more: 1 }, { id: "b" }];
  // Target "b" has no name and is dropped, and the extra `more` doesn't get through.
  expect(readSubmitTargets({ completed: false, submitTargets })).toEqual([{ id: "a", name: "A" }]);
  expect(readSubmitTargets({ completed: false, outcome: "CONFIRM", submitTargets })).toBeUndefined();
  expect(readSubmitTargets({ completed: true, submitTargets })).toBeUndefined();
});

test("a computed requirement refers only to fields that it names, and to rows only for each row", () => {
  // The tree refers to `field:a` throughout, so the cases vary only the named fields and the
  // scope.
  const requirement = (fields: readonly string[], scope = "DOCUMENT") =>
    ({
      id: "r",
      mode: "GORULES",
      scope,
      text: "",
      fields: fields.map((key) => ({ key, label: key })),
      requirementTree: { combinator: "and", rules: [{ field: "field:a", operator: "=", value: "1" }] },
    }) as AutoApprovalRequirement;
  expect(isGoRulesRequirementValid(requirement(["field:a"]))).toBe(true);
  expect(isGoRulesRequirementValid(requirement(["field:b"]))).toBe(false);
  // Naming a field twice is refused, even though the tree's reference is covered.
  expect(isGoRulesRequirementValid(requirement(["field:a", "field:a"]))).toBe(false);
  expect(isGoRulesRequirementValid(requirement(["field:a", "detail:x"]))).toBe(false);
  expect(isGoRulesRequirementValid(requirement(["field:a", "detail:x"], "DETAIL"))).toBe(true);
});

test("a decision is simple when it combines every requirement once", () => {
  const both = [{ id: "a" }, { id: "b" }];
  expect(simpleDecisionCombinator(both, [{ when: passingRule(both, "or") }])).toBe("or");
  // Has as many parts as there are requirements, but repeats "a" and omits "b", so comparing
  // counts alone would wrongly pass it.
  const twice = passingRule([{ id: "a" }, { id: "a" }], "and");
  expect(simpleDecisionCombinator(both, [{ when: twice }])).toBeUndefined();
});

test("chosen workflows get the offered rules, and others keep theirs", () => {
  const entry = (id: string, ...workflows: string[]) =>
    ({ id, workflows: workflows.map((each) => ({ id: each, name: each })) }) as unknown as AutoApprovalEntry;
  const chosen = [{ id: "x", name: "x" }];
  const assign = () =>
    assignEntriesToWorkflows(
      [entry("1", "x", "y"), entry("2", "x")],
      [entry("1", "x")],
      chosen,
      true,
      () => "new",
    );
  // Entry "1" loses "x" and keeps "y". Entry "2" had only "x", so it disappears instead of staying
  // without a workflow. The offered rule returns under the generated id.
  expect(assign()).toEqual([entry("1", "y"), { ...entry("new", "x"), workflowEnabled: true }]);
  expect(() => assignEntriesToWorkflows([], [], [], true)).toThrow("AUTO_APPROVAL_WORKFLOW_REQUIRED");
});

test("a failed run is the member's, whatever its state; a model that is gone gives way to the default", () => {
  expect(autoApprovalStage("CLAIMED", true)).toEqual({ stage: "person", action: "failed" });
  expect(autoApprovalStage("CLAIMED")).toEqual({ stage: "working", action: "queued" });
  expect(autoApprovalStage(undefined)).toEqual({ stage: "idle" });
  const models = [
    { provider: "p", model: "a", isDefault: false, reasoningEfforts: ["low"] },
    { provider: "p", model: "b", isDefault: true, defaultReasoningEffort: "high" },
  ];
  // The default model brings its own effort: "low" was chosen for the model that is gone and isn't
  // carried over.
  expect(chooseModelSelection(models, { provider: "p", model: "gone", reasoningEffort: "low" })).toEqual({
    provider: "p",
    model: "b",
    reasoningEffort: "high",
  });
});
