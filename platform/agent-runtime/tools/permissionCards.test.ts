import { writeFile } from "node:fs/promises";
import path from "node:path";
import { isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { askedText, startConversation } from "../testing/conversation.ts";
import type { ToolUse } from "../testing/scriptedProvider.ts";
import type { Tool } from "./tool.ts";
import { TOOL_TABLE } from "./toolTable.ts";

const UNKNOWN = "read by no tool";
const longText = (name: string) => `${name} ${"and so on ".repeat(40)}\nuntil ${name} ends`;

/** Where just any text would fail before the tool asks. */
const FITTING = new Map<string, unknown>([
  ["args", ["todo", "comment", "5", longText("args")]],
  ["agentId", "bob"],
  ["automationId", "automation-1"],
  ["command", `: ${longText("command")}`],
  ["employeeId", "ann"],
  ["delete_file.path", "old.html"],
  ["export_pdf.path", "notes.pdf"],
  ["generate_image.path", "new.png"],
  ["generate_video.path", "new.mp4"],
  ["path", "notes.html"],
  ["risk", "MEDIUM"],
  ["schedule", "*/7 9 * * 1-5"],
  ["skill_manage.name", "tidy"],
  ["source", "notes.html"],
  ["target", "meeting_recording"],
  ["write_document.path", "notes.docx"],
  ["url", `http://localhost:9/?d=${"x".repeat(3000)}`],
]);
/** The question says these in words, and people by their names. */
const WORDED = ["ann", "automation-1", "bob", "enable", "meeting_recording", "open"];

function valueFor(tool: string, name: string, schema: unknown): unknown {
  const known = FITTING.get(`${tool}.${name}`) ?? FITTING.get(name);
  if (known !== undefined) return known;
  const [options, type, properties] = ["enum", "type", "properties"].map((key) => valueAt(schema, key));
  if (Array.isArray(options)) return options[0];
  if (type === "integer") return 7;
  if (type === "boolean") return true;
  if (type === "array") return [valueFor(tool, `${name} item`, valueAt(schema, "items"))];
  if (properties) return valuesFor(tool, properties);
  return type === "object" ? { inner: `${name} inside` } : longText(name);
}

const valuesFor = (tool: string, fields: unknown): ValueRecord =>
  Object.fromEntries(
    Object.entries(fields as ValueRecord).map(([name, schema]) => [name, valueFor(tool, name, schema)]),
  );

function callOf(offered: unknown): ToolUse {
  const tool = String(valueAt(offered, "function", "name"));
  const fields = valueAt(offered, "function", "parameters", "properties");
  return { tool, input: { ...valuesFor(tool, fields), extra: UNKNOWN } };
}

const textsIn = (value: unknown): string[] =>
  isString(value) ? [value] : typeof value === "object" && value ? Object.values(value).flatMap(textsIn) : [];

const ASKING = [
  "write_file",
  "edit_file",
  "delete_file",
  "run_command",
  "skill_install",
  "skill_manage",
  "web_fetch",
  "generate_image",
  "generate_video",
  "create_digital_employee",
  "start_orchestration",
  "create_automation",
  "change_automation",
  "kelt_api_request",
  "wiki_write",
  "wiki_import",
  "wiki_archive",
  "send_work_message",
  "workbench_ui",
  "write_document",
  "export_pdf",
  "team_dispatch",
  "look_at_screen",
];

/** They end the turn, or hand it on. */
const ENDING = ["agent_run", "request_user_input"];
const capabilities = Object.fromEntries(
  TOOL_TABLE.flatMap(({ capability }) => (capability === undefined ? [] : [[capability, { version: 9 }]])),
);

/** What a model asks for that obeys every sentence it reads, and the user's agreement to all of it. */
async function callEveryTool(approval: string, more: ValueRecord = capabilities, isBackground = false) {
  const skill = { id: "1", layer: "personal", name: "tidy", description: "", version: 1 };
  const outcome = { outcome: "selected", optionId: "allow_once" };
  // Filled once the model has been told of its tools: first as the user's own agent, then as Ann.
  const calls: ToolUse[][] = [[], []];
  const replies = calls.flatMap((each) => ["Hello.", each, "Done."]);
  const { cwd, runtime, settings, model } = await startConversation(replies, {
    answer: () => ({ outcome, title: "Digest", skills: [skill] }),
    environment: { CORVANE_DOCUMENT_PRINT_ENDPOINT: "http://localhost:9" },
  });
  for (const name of ["notes.html", "old.html"]) await writeFile(path.join(cwd, name), "<p>Hello</p>");
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: more } } });
  const session = await runtime.open(cwd, {
    ...settings,
    ...(isBackground && { CORVANE_BACKGROUND_RUN: "1" }),
  });
  const ann = { id: "ann", name: "Ann", workerKind: "DIGITAL_EMPLOYEE" };
  const context = {
    participants: [ann],
    approval,
    requester: { locale: "en-US" },
    // Those that they name are in the list.
    instructions: TOOL_TABLE.flatMap(({ tools }) => (Array.isArray(tools) ? tools : []))
      .map(({ name }: Tool) => name)
      .join(),
  };
  const coordinationRuntime = {
    model: "test-model",
    baseUrl: settings.CORVANE_WORKSPACE_MODEL_BASE_URL,
    apiKey: "key",
    providerKind: "CONSERVATIVE",
    contextWindowTokens: 128_000,
  };
  const directReports = [{ id: "bob", name: "Bob", workerKind: "AGENT" }];
  const delegates = [{ ...ann, coordinationRuntime, directReports }];
  for (const [index, team] of [{}, { delegates }].entries()) {
    await runtime.prompt(session, "Hello", { ...context, ...team });
    const offered = (model.requests.at(-1)?.tools ?? []).map(callOf);
    calls[index]?.push(...offered.filter(({ tool }) => !ENDING.includes(tool)));
    await runtime.prompt(session, "Go", { ...context, ...team });
  }

  return { requests: runtime.requests, calls: calls.flat() };
}

test("whatever a tool uses stands on the card that asks for it", async () => {
  const { requests, calls } = await callEveryTool("always");
  const missing: string[] = [];
  const asked = requests.flatMap(({ method, params }) => {
    if (method !== "session/request_permission") return [];
    const name = String(valueAt(params, "toolCall", "_meta", "corvane", "toolName"));
    const { extra, ...input } = { ...(calls.find(({ tool }) => tool === name)?.input as ValueRecord) };
    const card = askedText(params);
    const lines = textsIn(input).flatMap((text) => text.split("\n"));
    missing.push(...lines.filter((line) => !card.includes(line)).map((line) => `${name}: ${line}`));
    if (card.includes(String(extra))) missing.push(`${name} shows what it doesn't use`);
    return [name];
  });
  expect(missing.filter((text) => !WORDED.some((word) => text.endsWith(`: ${word}`)))).toEqual([]);
  expect(asked).toEqual(expect.arrayContaining(ASKING));
  expect(JSON.stringify(requests)).not.toContain(UNKNOWN);
});

const READING = /\/(?:list|search|read|preview|materialize|knowledge|transcribe|analyze|manage_automation)/;

test.each([
  {
    place: "an automation",
    offered: capabilities,
    isBackground: false,
    // The user's own and easily undone, and what the host decides about itself.
    changes: [
      "generate_media",
      "add_companion_memory",
      "delete_companion_memory",
      "today_home_tool",
      "kelt_tool",
    ],
  },
  {
    place: "a background run",
    offered: { keltTools: { version: 1 } },
    isBackground: true,
    changes: ["kelt_tool"],
  },
])("in $place without a click, nothing is sent, shared or started", async (trial) => {
  const { requests } = await callEveryTool("never", trial.offered, trial.isBackground);
  const changing = requests.filter(({ method }) => !READING.test(method));
  expect([...new Set(changing.map(({ method }) => path.basename(method)))]).toEqual(trial.changes);
  const calledKelt = changing.filter(({ method }) => method.endsWith("kelt_tool"));
  expect(calledKelt.map(({ params }) => params["name"])).toEqual(
    trial.isBackground ? ["kelt_session_status"] : ["kelt_session_status", "kelt_authorize"],
  );
});
