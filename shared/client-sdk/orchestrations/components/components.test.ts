import { createTranslator } from "@corvane/localization/index.ts";
import { expect, test } from "vitest";
import {
  canonicalOrchestrationConfiguration,
  effectiveConfiguration,
  validateOrchestrationConfiguration,
} from "../configuration.ts";
import { declaredOutputSchema, nodePorts } from "../ports.ts";
import { portTypesCompatible } from "../portTypes.ts";
import { inferSchemaFromSample, mergeOrchestrationSchemas } from "../valueSchemas.ts";
import {
  DESKTOP_ORCHESTRATION_COMPONENTS,
  findComponent,
  findComponentSchema,
  newNodeConfiguration,
  orchestrationComponents,
} from "./registry.ts";
import { componentDescriptionKey, componentNameKey } from "./texts.ts";

const problems = (key: string, configuration: Record<string, unknown>, mode?: "COMPLETE" | "DRAFT") =>
  validateOrchestrationConfiguration(key, configuration, mode).map(({ path, code }) => `${path}:${code}`);

const portNames = (componentKey: string, config: Record<string, unknown>) => {
  const { outputs, branches } = nodePorts({ componentKey, config });
  return [...branches, ...outputs].map(({ name }) => name);
};

test("the desktop's catalogue has 21 components, and the workspace's has more", () => {
  const keys = DESKTOP_ORCHESTRATION_COMPONENTS.map(({ key }) => key);
  expect(new Set(keys).size).toBe(21);
  expect(keys).not.toContain("native.mcp-call");
  expect(findComponent("native.mcp-call")?.name).toBe("MCP 调用");
  expect(findComponent("constructor")).toBeUndefined();
});

test("every component is consistent: what its rules name exists, and a new node has no wrong value", () => {
  for (const component of orchestrationComponents) {
    const schema = findComponentSchema(component.key);
    const fields = Object.keys(schema?.fields ?? {});
    const named = [
      ...Object.keys(component.normalizationDefaults ?? {}),
      ...Object.keys(component.aliases ?? {}),
      ...(component.aliasFirst ?? []),
      ...component.outputs.flatMap(({ when }) => when?.field ?? []),
      ...Object.values(component.fields).flatMap(({ visibleWhen }) => visibleWhen?.field ?? []),
    ];
    expect([component.key, named.filter((name) => !fields.includes(name))]).toEqual([component.key, []]);
    const configuration = newNodeConfiguration(component.key);
    expect([component.key, problems(component.key, configuration, "DRAFT")]).toEqual([component.key, []]);
    expect(configuration["label"]).toBe(component.name);
  }
});

test("every component has its name and description in all languages", () => {
  const translate = createTranslator("zh-CN");
  const texts = orchestrationComponents.map((component) => [
    translate(componentNameKey(component)),
    translate(componentDescriptionKey(component)),
  ]);
  expect(texts).toEqual(orchestrationComponents.map(({ name, description }) => [name, description]));
});

test("a new node's configuration is its own", () => {
  const one = newNodeConfiguration("native.http-request");
  (one["headers"] as Record<string, string>)["X-Test"] = "1";
  expect(newNodeConfiguration("native.http-request")["headers"]).toEqual({
    "Content-Type": "application/json",
  });
});

test("older names and cleared values", () => {
  const llm = canonicalOrchestrationConfiguration("native.llm", {
    modelId: "",
    model: "gpt",
    errorMode: "branch",
    error_mode: "fail",
    maxTokens: null,
    temperature: 0,
    _configurationPending: ["maxTokens", "messages"],
  });
  expect(llm).toEqual({
    modelId: "gpt",
    model: "gpt",
    errorMode: "branch",
    error_mode: "fail",
    temperature: 0,
    _configurationPending: ["messages"],
  });
  expect(effectiveConfiguration("native.llm", llm)["maxTokens"]).toBe(2048);
  expect(canonicalOrchestrationConfiguration("native.squad", { squad_id: "s", review_members: [] })).toEqual({
    squad_id: "s",
  });
  expect(effectiveConfiguration("native.join", { join_policy: null, policy: "ANY_SUCCESS" })).toMatchObject({
    join_policy: "ANY_SUCCESS",
  });
});

test.each([
  ["native.llm", {}, ["modelId:REQUIRED"]],
  [
    "native.llm",
    { modelId: "m", maxTokens: "many", temperature: 3 },
    ["temperature:OUT_OF_RANGE", "maxTokens:TYPE_INVALID"],
  ],
  [
    "native.llm",
    { modelId: "m", maxTokens: "{{in.limit}}", errorMode: "{{in.mode}}" },
    ["errorMode:VALUE_NOT_ALLOWED"],
  ],
  ["native.http-request", { url: "https://corvane.example", authType: "bearer" }, ["authReference:REQUIRED"]],
  ["native.sql-database", { query: "select 1", host: "db" }, ["connection_uri:CONNECTION_REQUIRED"]],
  ["native.sql-database", { query: "select 1", host: "db", database: "crm" }, []],
  [
    "native.user-input",
    {
      fields: [
        { name: "a", type: "string" },
        { name: " a ", type: "string" },
      ],
    },
    ["fields:DUPLICATE"],
  ],
  ["native.user-input", { fields: [{ name: "a", type: "constructor" }] }, ["fields:FIELD_TYPE_UNKNOWN"]],
  ["native.condition", {}, ["conditions:CONDITION_INCOMPLETE"]],
  ["native.condition", { conditions: [{ conditions: [{ field: "in.a", operator: "eq", value: 1 }] }] }, []],
  ["native.condition", { routingMode: "branches" }, ["branches:REQUIRED"]],
  [
    "native.join",
    { join_policy: "ANY_SUCCESS", policy: "ALL_COMPLETED" },
    ["join_policy:JOIN_POLICY_CONFLICT"],
  ],
  ["native.member", { assignee_mode: "PARTICIPANTS" }, ["participants:REQUIRED"]],
  ["native.loop", { loop_mode: "CONDITION" }, ["exit_expression:REQUIRED"]],
  ["native.unknown", { anything: 1 }, []],
])("%s with %j has the problems %j", (key, configuration, expected) => {
  expect(problems(key, configuration)).toEqual(expected);
});

test("ports follow the configuration", () => {
  expect(portNames("native.llm", {})).toEqual(["text", "reasoning_content", "usage", "out"]);
  expect(portNames("native.llm", { structured_output_enabled: true, error_mode: "branch" })).toEqual([
    "text",
    "reasoning_content",
    "usage",
    "structured_output",
    "out",
    "error",
  ]);
  const branches = [{ id: "branch_1", name: "Large" }, { name: "without an id" }];
  expect(
    nodePorts({
      componentKey: "native.condition",
      config: { routingMode: "branches", branches, falseLabel: "Other" },
    }).branches,
  ).toEqual([
    { name: "branch_1", label: "Large" },
    { name: "default", label: "Other" },
  ]);
  expect(portNames("native.member", { task_kind: "APPROVAL" })).toEqual(
    expect.arrayContaining(["approved", "rejected", "decision"]),
  );
  expect(portNames("native.member", {})).not.toContain("decision");
});

test.each([
  [["Data"], ["Message"], true],
  [["Message"], ["Data"], true],
  [["JSON"], ["Message"], false],
  [["LanguageModel"], ["Embeddings"], false],
  [[], ["Tool"], true],
])("%j into %j: %s", (outputs, inputs, expected) => {
  expect(portTypesCompatible(outputs, inputs)).toBe(expected);
});

test("output schemas are inferred from samples", () => {
  const config = { executionMode: "lookup", data: { records: [{ a: 1 }, { b: "x", a: 2 }] } };
  expect(declaredOutputSchema({ componentKey: "native.mock-data", config }, "out")).toEqual({
    type: "object",
    properties: { a: { type: "number" }, b: { type: "string" } },
  });
  expect(inferSchemaFromSample([])).toEqual({ type: "array", items: { type: "any" } });
  expect(
    mergeOrchestrationSchemas([
      { type: "string", enum: ["a"] },
      { type: "string", enum: ["b", "a"] },
    ]),
  ).toEqual({ type: "string", enum: ["a", "b"] });
  expect(mergeOrchestrationSchemas([{ type: "string" }, { type: "number" }])).toEqual({ type: "any" });
});
