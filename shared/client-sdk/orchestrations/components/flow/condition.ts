/*
 * Declares the branching step, derives its branch ports from the configuration and checks that its
 * rules are complete. With `routingMode` set to `branches` there is a port for each usable branch
 * and a default one; otherwise there are two, `true` and `false`. The same mode decides whether
 * the node's own rule or the rule of each branch is checked. Groups of conditions are checked
 * recursively.
 */
import { isFilledText, isOneOf, isRecord, isString, type ValueRecord } from "../../../validation/values.ts";
import { anyInput, dataOutput, hidden, type BranchPort, type OrchestrationComponent } from "../component.ts";

/** Compare a condition's `field` with its `value`. */
export const CONDITION_OPERATORS = [
  "eq",
  "ne",
  "gt",
  "gte",
  "lt",
  "lte",
  "contains",
  "not_contains",
  "starts_with",
  "ends_with",
  /** These two have no `value`. */
  "is_empty",
  "is_not_empty",
] as const;
export type ConditionOperator = (typeof CONDITION_OPERATORS)[number];

/** Where a condition in branch mode goes on when no branch applies. */
export const DEFAULT_BRANCH = "default";

/**
 * This helper and the next read a missing or wrongly typed entry as empty, so that ports can be
 * made from an unfinished configuration.
 */
const textAt = (record: ValueRecord, key: string) => (isString(record[key]) ? record[key] : "");
const listAt = (record: ValueRecord, key: string): unknown[] =>
  Array.isArray(record[key]) ? record[key] : [];

export function conditionBranchPorts(configuration: ValueRecord): BranchPort[] {
  const otherwise = textAt(configuration, "falseLabel");
  // An unset mode counts as two-way routing too.
  if (configuration["routingMode"] !== "branches")
    return [
      { name: "true", label: textAt(configuration, "trueLabel") },
      { name: "false", label: otherwise },
    ];
  // The port is named by the branch's `id`, so renaming a branch changes only the label. Entries
  // without a string `id` get no port.
  const branches = listAt(configuration, "branches").flatMap((branch) =>
    isRecord(branch) && isString(branch["id"]) ? [{ name: branch["id"], label: textAt(branch, "name") }] : [],
  );
  // The default port comes last and takes its label from `falseLabel`: branches `a` and `b` give
  // the ports `a`, `b` and `default`.
  return [...branches, { name: DEFAULT_BRANCH, label: otherwise }];
}

/** A condition, or a group of them. */
const isComplete = (condition: unknown): boolean =>
  isRecord(condition) &&
  (Array.isArray(condition["conditions"])
    ? condition["conditions"].length > 0 && condition["conditions"].every(isComplete)
    : isFilledText(condition["field"]) && isOneOf(condition["operator"], CONDITION_OPERATORS));

/**
 * An expression only has to be filled; its syntax isn't checked. In a structured rule an empty
 * group fails, while a missing `value` passes, so a `field` with the operator `is_empty` is
 * complete.
 */
const hasRule = (rule: unknown): boolean =>
  isRecord(rule) &&
  (rule["conditionMode"] === "expression" ? isFilledText(rule["expression"]) : isComplete(rule));

export const condition: OrchestrationComponent = {
  key: "native.condition",
  name: "条件分支",
  description: "根据条件表达式选择后续执行分支。",
  category: "流程控制",
  glyph: "支",
  role: "step",
  inputs: anyInput,
  outputs: [hidden({ ...dataOutput("out"), types: [] })],
  branches: conditionBranchPorts,
  fields: {
    conditionMode: { type: "string", enum: ["structured", "expression"], default: "structured" },
    groupLogic: { type: "string", enum: ["and", "or"], default: "and" },
    conditions: { type: "array", default: [{ field: "", operator: "eq", value: "" }] },
    previewInput: { type: "object", default: {} },
    expression: { type: "string", visibleWhen: { field: "conditionMode", in: ["expression"] } },
    routingMode: { type: "string", enum: ["boolean", "branches"] },
    branches: {
      type: "array",
      uniqueBy: "id",
      items: { type: "object", required: ["id", "name"] },
      visibleWhen: { field: "routingMode", in: ["branches"] },
      mandatory: true,
    },
    trueLabel: { type: "string" },
    falseLabel: { type: "string" },
  },
  normalizationDefaults: { routingMode: "boolean" },
  validate(configuration) {
    if (configuration["routingMode"] !== "branches")
      return hasRule(configuration) ? [] : [{ path: "conditions", code: "CONDITION_INCOMPLETE" }];
    // However many branches are incomplete, there is one finding for the whole list.
    return listAt(configuration, "branches").every(hasRule)
      ? []
      : [{ path: "branches", code: "CONDITION_INCOMPLETE" }];
  },
};
