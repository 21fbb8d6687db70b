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
  ["automationId", "automation-1"],
  ["command", `: ${longText("command")}`],
  ["employeeId", "ann"],
  ["generate_image.path", "new.png"],
  ["generate_video.path", "new.mp4"],
  ["path", "notes.html"],
  ["schedule", "*/7 9 * * 1-5"],
  ["skill_manage.name", "tidy"],
  ["source", "notes.html"],
  ["target", "meeting_recording"],
  ["url", `http://localhost:9/?d=${"x".repeat(3000)}`],
]);
/** The question says these in words, and people by their names. */
const WORDED = ["ann", "automation-1", "enable", "meeting_recording", "open"];

function valueFor(tool: string, name: string, schema: unknown): unknown {
  const known = FITTING.get(`${tool}.${name}`) ?? FITTING.get(name);
  if (known !== undefined) return known;
  const [options, type] = [valueAt(schema, "enum"), valueAt(schema, "type")];
  if (Array.isArray(options)) return options[0];
  if (type === "integer") return 7;
  if (type === "boolean") return true;
  if (type === "array") return [valueFor(tool, `${name} item`, valueAt(schema, "items"))];
  return type === "object" ? { inner: `${name} inside` } : longText(name);
}

function callOf(offered: unknown): ToolUse {
  const tool = String(valueAt(offered, "function", "name"));
  const fields = Object.entries(valueAt(offered, "function", "parameters", "properties") as ValueRecord);
  const input = fields.map(([name, schema]) => [name, valueFor(tool, name, schema)]);
  return { tool, input: { ...Object.fromEntries(input), extra: UNKNOWN } };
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
];

/** They end the turn, or hand it on. */
const ENDING = ["agent_run", "request_user_input"];
const capabilities = Object.fromEntries(
  TOOL_TABLE.flatMap(({ capability }) => (capability === undefined ? [] : [[capability, { version: 9 }]])),
);

test("whatever a tool uses stands on the card that asks for it", async () => {
  const calls: ToolUse[] = [];
  const skill = { id: "1", layer: "personal", name: "tidy", description: "", version: 1 };
  const outcome = { outcome: "selected", optionId: "allow_once" };
  const { cwd, runtime, settings, model } = await startConversation(["Hello.", calls, "Done."], {
    answer: () => ({ outcome, title: "Digest", skills: [skill] }),
  });
  await writeFile(path.join(cwd, "notes.html"), "<p>Hello</p>");
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: capabilities } } });
  const session = await runtime.open(cwd, settings);
  const context = {
    participants: [{ id: "ann", name: "Ann", workerKind: "DIGITAL_EMPLOYEE" }],
    approval: "always",
    requester: { locale: "en-US" },
    // Those that they name are in the list.
    instructions: TOOL_TABLE.flatMap(({ tools }) => (Array.isArray(tools) ? tools : []))
      .map(({ name }: Tool) => name)
      .join(),
  };
  await runtime.prompt(session, "Hello", context);
  calls.push(...(model.requests[0]?.tools ?? []).map(callOf).filter(({ tool }) => !ENDING.includes(tool)));
  await runtime.prompt(session, "Go", context);

  const missing: string[] = [];
  const asked = runtime.requests.flatMap(({ method, params }) => {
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
  expect(JSON.stringify(runtime.requests)).not.toContain(UNKNOWN);
});
