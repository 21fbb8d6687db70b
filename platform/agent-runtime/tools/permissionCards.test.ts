/*
 * Checks from the recorded host requests which tool calls are asked about and what the questions
 * show. The first test compares each question with the input of its call, once for the user and
 * once for an administrator. The second runs without clicks and lists which changing requests
 * still reach the host. Both rely on callEveryTool for the calls.
 */
import path from "node:path";
import { CHECK_STEP_METHOD } from "@corvane/client-sdk/governance/stepChecks.ts";
import { isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { askedText } from "../testing/conversation.ts";
import { ALL_CAPABILITIES, callEveryTool, PAGE, UNKNOWN } from "../testing/everyTool.ts";

/** The question says these in words, and people by their names. */
const WORDED = ["MEDIUM", "ann", "automation-1", "bob", "enable", "flow-1", "meeting_recording", "open"];

/**
 * Collects strings at any depth: { a: ["x", 1], b: { c: "y" } } gives x and y. Numbers, booleans
 * and null are dropped, so no card is searched for them.
 */
const textsIn = (value: unknown): string[] =>
  isString(value) ? [value] : typeof value === "object" && value ? Object.values(value).flatMap(textsIn) : [];

/**
 * The least that must be asked about. Further tools may ask too, as the list is compared with
 * arrayContaining.
 */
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
  "run_script",
  "team_dispatch",
  "look_at_screen",
];

const DECIDING = [
  { who: "the user", context: { approval: "always" }, methods: ["session/request_permission"] },
  {
    who: "an administrator",
    context: { approval: "on-request", checksSteps: true },
    methods: [CHECK_STEP_METHOD, "session/request_permission"],
    // The administrator's review must count as the question: both methods are counted together, so
    // asking the user about the same call as well would fail the test.
    answer: (method: string) =>
      method === CHECK_STEP_METHOD ? { isAllowed: true, isReviewed: true } : undefined,
  },
];

test.each(DECIDING)("$who is asked once about a call, and sees whatever it uses", async (deciding) => {
  const { requests, calls } = await callEveryTool(deciding);
  const missing: string[] = [];
  const asked = requests.flatMap(({ method, params }) => {
    if (!deciding.methods.includes(method)) return [];
    const name = String(valueAt(params, "toolCall", "_meta", "corvane", "toolName"));
    // What a tool doesn't use is taken out as extra, since the card must show the rest but not
    // that.
    const { extra, ...input } = { ...(calls.find(({ tool }) => tool === name)?.input as ValueRecord) };
    const card = askedText(params);
    // Compared line by line, so a longer text counts as shown even if the card puts something
    // between its lines.
    const lines = textsIn(input).flatMap((text) => text.split("\n"));
    missing.push(...lines.filter((line) => !card.includes(line)).map((line) => `${name}: ${line}`));
    // Naming the file isn't enough: the card must hold its content too.
    if (JSON.stringify(input).includes("page.html") && !card.includes(PAGE))
      missing.push(`${name} doesn't show what is in a file that it names`);
    // Without an extra this looks for the word "undefined", so a card that prints a missing value
    // fails as well.
    if (card.includes(String(extra))) missing.push(`${name} shows what it doesn't use`);
    return [name];
  });
  expect(missing.filter((text) => !WORDED.some((word) => text.endsWith(`: ${word}`)))).toEqual([]);
  expect(asked).toEqual(expect.arrayContaining(ASKING));
  // Each question uses up one call of its tool. A tool called twice may be asked about twice; a
  // third question finds no call left and lands in again.
  const unasked = calls.map(({ tool }) => tool);
  const again = asked.filter((tool) => {
    const at = unasked.indexOf(tool);
    return at < 0 || (unasked.splice(at, 1), false);
  });
  expect(again).toEqual([]);
  expect(JSON.stringify(requests)).not.toContain(UNKNOWN);
});

/**
 * Looks for these words right after a slash. A host method that matches none counts as a change,
 * so a new one fails the test below until it is listed there or here.
 */
const READING =
  /\/(?:check_request|list|search|read|open_chat_file|preview|materialize|knowledge|transcribe|analyze|manage_automation)/;

test.each([
  {
    place: "an automation",
    offered: ALL_CAPABILITIES,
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
  const { requests } = await callEveryTool({
    context: { approval: "never" },
    capabilities: trial.offered,
    isBackground: trial.isBackground,
  });
  const changing = requests.filter(({ method }) => !READING.test(method));
  // The set keeps the order of first appearance, so the expected changes must stand in the order
  // in which they first reach the host.
  expect([...new Set(changing.map(({ method }) => path.basename(method)))]).toEqual(trial.changes);
  const calledKelt = changing.filter(({ method }) => method.endsWith("kelt_tool"));
  // One host method serves several tools here, so its name alone wouldn't show which of them got
  // through.
  expect(calledKelt.map(({ params }) => params["name"])).toEqual(
    trial.isBackground ? ["kelt_session_status"] : ["kelt_session_status", "kelt_authorize"],
  );
});
