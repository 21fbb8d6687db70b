import { execFileSync } from "node:child_process";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import {
  changeBreaksNodeConnections,
  languageModelOutputPorts,
  orderedTemplateFields,
  visibleOutputPorts,
} from "./componentDescriptors.ts";
import {
  orchestrationFieldState,
  parseOrchestrationConfigurationValue,
  reconcileOrchestrationConfiguration,
  repairOrchestrationConfiguration,
  setOrchestrationConfigurationField,
  setValueAtPath,
} from "./configurationEdits.ts";
import { maskSensitiveValues } from "./displayValues.ts";
import {
  sampleInputFieldValues,
  sampleValueFromJsonSchema,
  sampleValueFromSchemaRows,
  listMockRecordFields,
  renderYamlLikeSample,
  validateInputFieldDefinitions,
  webhookCurlSample,
} from "./samples/samples.ts";
import { workBefore } from "./stepRoles.ts";
import { parseArgumentFieldText, parseValueInputText } from "./typedValues.ts";
import { unnamedInput } from "./unnamedInput.ts";
import { inferSchemaFromSample } from "./valueSchemas.ts";
import { canonicalVariableReference, localizeVariableLabel, splitVariableLabel } from "./variables/labels.ts";
import { describeVariable, promptVariableOptions } from "./variables/options.ts";
import { sqlCompletionContext } from "./variables/sqlCompletion.ts";

const t = createTranslator("en-US");
const id = "3fa85f64-5717-4562-b3fc-2c963f66afa6";

test("what the user sets is confirmed, and its older name follows", () => {
  const configuration = { model: "a", _configurationPending: ["modelId", "temperature"] };
  const changed = setOrchestrationConfigurationField("native.llm", configuration, "modelId", "b");
  expect(changed).toEqual({ model: "b", modelId: "b", _configurationPending: ["temperature"] });
  expect(setOrchestrationConfigurationField("native.llm", changed, "temperature", 1)).not.toHaveProperty(
    "_configurationPending",
  );
  const untouched = reconcileOrchestrationConfiguration(
    "native.llm",
    { _configurationPending: ["temperature"] },
    { temperature: 0.3, _configurationPending: ["temperature"] },
  );
  expect(untouched["_configurationPending"]).toEqual(["temperature"]);
});

test("problems that need no decision are repaired", () => {
  const repair = (value: unknown, code: "TYPE_INVALID" | "VALUE_NOT_ALLOWED") =>
    repairOrchestrationConfiguration(
      "native.llm",
      { temperature: value, errorMode: "x" },
      { path: code === "TYPE_INVALID" ? "temperature" : "errorMode", code },
    );
  expect(repair("0.5", "TYPE_INVALID")).toEqual({ temperature: 0.5, errorMode: "x" });
  expect(repair("warm", "TYPE_INVALID")).toEqual({ errorMode: "x" });
  expect(repair(1, "VALUE_NOT_ALLOWED")).toEqual({ temperature: 1 });
  expect(parseOrchestrationConfigurationValue("native.llm", "temperature", "1")).toBe(1);
  expect(() => parseOrchestrationConfigurationValue("native.llm", "temperature", "9")).toThrow(
    "ORCHESTRATION_CONFIGURATION_VALUE_INVALID",
  );
  expect(() => parseOrchestrationConfigurationValue("native.llm", "constructor", "9")).toThrow(
    "ORCHESTRATION_CONFIGURATION_FIELD_UNKNOWN",
  );
  expect(orchestrationFieldState("native.llm", { system_prompt: "{{}}" }, "system_prompt", [], t)?.kind).toBe(
    "expression",
  );
});

test("a value is set within a copy, and only where the path fits", () => {
  const root = { kept: {}, list: [1] };
  const changed = setValueAtPath(root, ["a", 0, "b"], 1) as typeof root;
  expect(changed).toEqual({ ...root, a: [{ b: 1 }] });
  expect(changed.kept).toBe(root.kept);
  expect(setValueAtPath({}, [0], 1)).toEqual({});
  expect(Object.keys(setValueAtPath({}, ["__proto__"], 1) as object)).toEqual(["__proto__"]);
});

test.each([
  ["", "integer", undefined, ""],
  ["1.5", "integer", 1.5, "1.5"],
  [" 42 ", "number", 42, 42],
  ["0x10", "number", 16, 16],
  ["Infinity", "number", "Infinity", "Infinity"],
  ["[1]", "object", [1], "[1]"],
  ["abc", "array", "abc", "abc"],
  ["{{a.b}}", "number", "{{a.b}}", "{{a.b}}"],
  ["yes", "boolean", "yes", "yes"],
] as const)("%j typed for %s", (text, type, value, argument) => {
  expect([parseValueInputText(text, type), parseArgumentFieldText(text, type)]).toEqual([value, argument]);
});

test("references have one spelling, and labels speak the user's language", () => {
  const upper = id.toUpperCase();
  expect([`{{ nodes.${upper}.out.a }}`, `${upper}.out.a`].map(canonicalVariableReference)).toEqual(
    Array(2).fill(`upstream.${id}.outputs.out.a`),
  );
  expect(canonicalVariableReference(`upstream.${upper}.outputs.a`)).toBe(`upstream.${upper}.outputs.a`);
  expect(localizeVariableLabel("in.files", { label: "A · files " }, t).label).toBe("A · Files ");
  expect(localizeVariableLabel("in.files", { label: "A · other" }, t).label).toBe("A · other");
  expect(splitVariableLabel("", "Step · input.order.id")).toEqual({
    source: "Step",
    field: "id",
    fullLabel: "Step › input.order.id",
  });
  expect(splitVariableLabel("S", "sys.run.id").field).toBe("sys.run.id");
});

test("a field offers what earlier steps give, once each", () => {
  const node = (nodeId: string, componentKey: string, config = {}) => ({ id: nodeId, componentKey, config });
  const [form, prompt, later] = [id, id.replace("3", "4"), id.replace("3", "5")];
  const graph = {
    nodes: [
      node(form, "native.user-input", {
        fields: ["供应商", "金额（元）", "Due date", "Due_date"].map((name) => ({ name, type: "string" })),
      }),
      node(prompt, "native.llm"),
      node(later, "native.llm"),
    ],
    edges: [
      { sourceNodeId: form, sourcePort: "out", targetNodeId: prompt, targetPort: "in" },
      { sourceNodeId: prompt, sourcePort: "text", targetNodeId: later, targetPort: "in" },
    ],
  };
  const options = promptVariableOptions(graph, graph.nodes[1] as never, t);
  const paths = ["out", "fields", "fields.供应商", "fields.金额_元_", "fields.Due_date", "files"];
  expect(options.map(({ value }) => value)).toEqual(paths.map((path) => `{{${form}.${path}}}`));
  expect(options[3]?.chipLabel).toBe("金额（元）");
  expect(describeVariable(`${form}.fields.金额_元_`, graph.nodes, t)?.label).toBe("金额（元）");

  const config = { extraction_mode: "fields", targetFields: ["Total amount", { name: "due" }] };
  const extractor = { ...node(form, "native.document-extractor"), config };
  const read = { ...graph, nodes: [extractor, ...graph.nodes.slice(1)] };
  expect(promptVariableOptions(read, graph.nodes[1] as never, t).map(({ value }) => value)).toEqual(
    expect.arrayContaining([`{{${form}.fields.Total_amount}}`, `{{${form}.fields.due}}`]),
  );

  const query = { ...graph, nodes: [node(form, "native.sql-database"), ...graph.nodes.slice(1)] };
  const columns = (outputs?: object) =>
    promptVariableOptions(query, query.nodes[1] as never, t, new Map([[form, { outputs }]]))
      .map(({ value }) => value)
      .filter((value) => value.includes("[]"));
  expect(columns()).toEqual([]);
  expect(columns({ out: { rows: [{ id: 1, 姓名: "a" }] } })).toEqual([
    `{{${form}.result[].id}}`,
    `{{${form}.result[].姓名}}`,
  ]);
});

test("behind an approval, what was approved is offered first, and not what somebody has said of it", () => {
  const [ask, send] = [id, id.replace("3", "4")];
  const offered = (kind: string) => {
    const nodes = [
      { id: ask, componentKey: "native.member", config: { task_kind: kind } },
      { id: send, componentKey: "native.ai-worker", config: {} },
    ];
    const edges = [{ sourceNodeId: ask, sourcePort: "out", targetNodeId: send, targetPort: "in" }];
    return promptVariableOptions({ nodes, edges }, nodes[1] as never, t)[0]?.value;
  };
  expect(["APPROVAL", "TASK"].map(offered)).toEqual([`{{${ask}.approved}}`, `{{${ask}.out}}`]);
});

test("whoever sets a step up reads what it gets without a value: behind a review, not the letter, and that a colleague reads the form", () => {
  const idOf = (name: string) => id.replace("3fa85f64", name.padEnd(8, "0"));
  const step = (name: string, component: string, config = {}) => ({
    id: idOf(name),
    componentKey: `native.${component}`,
    config: { label: name, ...config },
  });
  const nodes = [
    step("form", "user-input"),
    step("write", "llm"),
    step("review", "llm"),
    step("ok", "member", { task_kind: "APPROVAL" }),
    step("say", "output"),
    step("post", "member"),
    step("pay", "member"),
  ];
  const ways = ["form write", "write review", "review ok", "ok say", "ok post", "form pay"];
  const edges = ways.map((way) => {
    const [source = "", target = ""] = way.split(" ");
    return { sourceNodeId: idOf(source), sourcePort: "out", targetNodeId: idOf(target), targetPort: "in" };
  });
  const graph = { nodes, edges };
  const given = nodes.map((node) =>
    unnamedInput(node, node.componentKey === "native.output" ? "template" : "instructions", node.config),
  );
  expect(given.slice(3)).toEqual(["all", "one", "people", "people"]);
  expect(workBefore(graph, idOf("say")).map(({ config }) => config.label)).toEqual(["review"]);
  const [first] = promptVariableOptions(graph, nodes[4] as never, t);
  expect(first?.label).toMatch(/ · review$/);
});

test("in a loop, the fields of the current item are offered, as declared or as a run has given them", () => {
  const [source, loop, step] = [id, id.replace("3", "4"), id.replace("3", "5")];
  const offered = (config: Record<string, unknown>, outputs?: object) => {
    const nodes = [
      { id: source, componentKey: "native.http-request", config },
      { id: loop, componentKey: "native.loop", config: { collection: `{{${source}.out}}` } },
      { id: step, componentKey: "native.llm", config: {}, groupId: loop },
    ];
    const edges = [{ sourceNodeId: source, sourcePort: "out", targetNodeId: loop, targetPort: "in" }];
    const samples = new Map([[source, { outputs }]]);
    return promptVariableOptions({ nodes, edges }, nodes[2] as never, t, samples).map(({ value }) => value);
  };
  const answer = { total: 1, people: [{ name: "Mia", "E-mail address": "m@x.org" }] };
  const fields = ["{{loop.item.name}}", "{{loop.item.E-mail_address}}"];
  expect(offered({ outputSchema: inferSchemaFromSample(answer) })).toEqual(expect.arrayContaining(fields));
  expect(offered({}, { out: answer })).toEqual(
    expect.arrayContaining([...fields, `{{${source}.out.total}}`]),
  );
  expect(offered({})).not.toContain(fields[0]);
});

test.each([
  ["SELECT o.| FROM orders o", "column", "", "orders"],
  ["SELECT x.ab| FROM orders o", "column", "ab", "x"],
  ["SELECT a FROM sales.orders AS o WHERE na|", "column", "na", "orders"],
  ["SELECT * FROM a JOIN b|", "table", "b", ""],
  ["-- FROM x\nSELECT 'FROM y', n| FROM a", "column", "n", "a"],
])("%s is completed", (marked, kind, prefix, tableHint) => {
  expect(sqlCompletionContext(marked.replace("|", ""), marked.indexOf("|"))).toMatchObject({
    kind,
    prefix,
    tableHint,
  });
});

test("samples follow schemas, rows and form fields", () => {
  const nested = (depth: number): object =>
    depth === 0 ? { type: "string" } : { type: "object", properties: { a: nested(depth - 1) } };
  expect(JSON.stringify(sampleValueFromJsonSchema(nested(10)))).toBe(
    `${'{"a":'.repeat(9)}null${"}".repeat(9)}`,
  );
  expect(sampleValueFromJsonSchema({ const: null, default: 1 })).toBeNull();
  expect(
    sampleValueFromSchemaRows([
      { id: "1", name: "$", type: "array" },
      { id: "2", parentId: "1", name: "a", type: "number" },
    ]),
  ).toEqual([{ a: 0 }]);
  expect(
    sampleInputFieldValues([
      { name: "who", type: "members", memberOutput: "object-v1" },
      { name: " ", type: "string" },
    ]),
  ).toEqual({ who: [expect.objectContaining({ status: "ACTIVE" })] });
  expect(
    validateInputFieldDefinitions([
      { name: "a", type: "string" },
      { name: " a ", type: "string" },
    ]),
  ).toMatchObject({ reason: "duplicateName", index: 1 });
  expect(validateInputFieldDefinitions([{ name: "a", type: "string", options: [] }])).toMatchObject({
    reason: "invalidSelectOptions",
  });
  expect(
    listMockRecordFields({
      records: [
        { a: { b: "" }, "c.d": "x" },
        { a: { b: "y" }, n: 1 },
      ],
    }),
  ).toEqual([{ value: "a.b", label: "a › b", sample: "y" }]);
  expect(renderYamlLikeSample({ a: "b", c: ["d", "e"] })).toBe('"a": "b"\n"c":\n  - d\n  - e');
});

test("no shell runs what a webhook's sample holds, and the same JSON arrives", () => {
  const payload = { "$(touch /tmp/x)": '`id` "$HOME" !! \\ \n', list: ["'"] };
  const data = webhookCurlSample({ payload }).split("--data ")[1] ?? "";
  const sent = execFileSync("sh", ["-c", `printf '%s' ${data}`], { encoding: "utf8" });
  expect(JSON.parse(sent)).toEqual(payload);
});

test("secrets don't show", () => {
  const shown = maskSensitiveValues({
    headers: [{ name: "Authorization", value: "x" }],
    apiKey: "x",
    API_KEY: "x",
    apiKeyName: "y",
  });
  expect(shown).toEqual({
    headers: [{ name: "Authorization", value: "••••" }],
    apiKey: "••••",
    API_KEY: "••••",
    apiKeyName: "y",
  });
});

test("ports show as their configuration has them", () => {
  const outputs = ["out", "status", "error", "extra"].map(
    (name) => ({ kind: "Output", name, display_name: name, types: [], hidden: name === "extra" }) as const,
  );
  const names = (className: string, configuration = {}, options = {}) =>
    visibleOutputPorts(
      { class_name: className, outputs, shows_all_outputs: true },
      configuration,
      options,
    ).map(({ name }) => name);
  expect(names("CorvaneCallback", {}, { requiredNames: ["status"] })).toEqual(["out"]);
  expect(names("Other", { error_mode: "branch" }, { requiredNames: ["extra"] })).toEqual([
    "out",
    "status",
    "error",
    "extra",
  ]);
  expect(languageModelOutputPorts({ fields: { structured_output_enabled: true } })).toHaveLength(4);
  const template = { a: {}, b: {}, c: {}, d: { show: false } };
  expect(
    orderedTemplateFields({ definition: { template }, field_order: ["c", "a"] }).map(({ name }) => name),
  ).toEqual(["c", "a", "b"]);

  const graph = (config: object) => ({
    nodes: [{ id: "1", componentKey: "native.llm", config: { ...config } }],
    edges: [{ id: "e", sourceNodeId: "1", sourcePort: "error", targetNodeId: "2", targetPort: "in" }],
  });
  const breaks = (before: object, after: object) =>
    changeBreaksNodeConnections(graph(before), graph(after), "1", () => true);
  expect([
    breaks({ errorMode: "branch" }, { errorMode: "fail" }),
    breaks({ errorMode: "branch" }, { errorMode: "branch", label: "x" }),
  ]).toEqual([true, false]);
});
