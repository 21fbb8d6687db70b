/*
 * Checks the tools from end to end: a scripted model calls nearly every tool the runtime offers
 * it, with arguments made up from each tool's own schema. The work is done in two rounds in one
 * session, first for the user's agent and then with a delegate in the message. In each round a
 * first prompt brings the tool list to the model, calls are built from that list, and a second
 * prompt has the model make them all at once. The rounds depend on shared arrays that the model's
 * replies already hold, so they must be filled in place and between the two prompts.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Tool } from "../tools/tool.ts";
import { TOOL_TABLE } from "../tools/toolTable.ts";
import { startConversation } from "./conversation.ts";
import type { Options } from "./runtime.ts";
import type { Reply, ToolUse } from "./scriptedProvider.ts";

/** In a field that no tool has. */
export const UNKNOWN = "read by no tool";
/**
 * The name stands at both ends, with 400 characters and a line break between, so a text that was
 * cut short or reduced to its first line can be told from a whole one.
 */
const longText = (name: string) => `${name} ${"and so on ".repeat(40)}\nuntil ${name} ends`;

/** What is in `page.html`, which calls name and none changes. */
export const PAGE = "<p>Hello</p>";

/** Where just any text would fail before the tool asks. */
const FITTING = new Map<string, unknown>([
  ["args", ["todo", "comment", "5", longText("args")]],
  ["agentId", "bob"],
  ["automationId", "automation-1"],
  ["command", `: ${longText("command")}`],
  ["employeeId", "ann"],
  ["copy_file.path", "copy.html"],
  ["delete_file.path", "old.html"],
  ["edit_file.path", "old.html"],
  ["delete_file.paths", ["old.html"]],
  ["export_pdf.path", "notes.pdf"],
  ["generate_image.path", "new.png"],
  ["generate_video.path", "new.mp4"],
  ["orchestrationId", "flow-1"],
  ["path", "notes.html"],
  ["risk", "MEDIUM"],
  [
    "run_script.code",
    `out["sum.txt"] = text("page.html"); //\n// ${longText("code")}`.replaceAll("\nuntil", "\n// until"),
  ],
  ["run_script.files", ["page.html"]],
  ["schedule", "*/7 9 * * 1-5"],
  ["send_work_message.files", ["page.html"]],
  ["skill_manage.name", "tidy"],
  ["source", "page.html"],
  ["target", "meeting_recording"],
  ["wiki_import.path", "page.html"],
  ["write_document.path", "notes.docx"],
  ["write_file.path", "new.html"],
  ["url", `http://localhost:9/?d=${"x".repeat(3000)}`],
]);

/**
 * Picks a value in order of precedence: the fitting one for this tool's field, the one for the
 * field name in any tool, then whatever the schema allows. So `path` is "old.html" for edit_file
 * but "notes.html" for a tool without an entry of its own.
 */
function valueFor(tool: string, name: string, schema: unknown): unknown {
  const known = FITTING.get(`${tool}.${name}`) ?? FITTING.get(name);
  if (known !== undefined) return known;
  const [options, type, properties] = ["enum", "type", "properties"].map((key) => valueAt(schema, key));
  // Comes before the types, because a field with a fixed choice usually has a type as well, and
  // free text would not be among its options.
  if (Array.isArray(options)) return options[0];
  if (type === "integer") return 7;
  if (type === "boolean") return true;
  // The item gets a name of its own, such as "files item", so it doesn't pick up the fitting value
  // meant for the whole list.
  if (type === "array") return [valueFor(tool, `${name} item`, valueAt(schema, "items"))];
  // Nested fields are looked up under the tool's name too, without their parent's: a `path` inside
  // an object gets the same value as one at the top.
  if (properties) return valuesFor(tool, properties);
  // An object that declares no fields still gets one, so that it isn't empty. Any type not handled
  // above ends as text.
  return type === "object" ? { inner: `${name} inside` } : longText(name);
}

/** These make another tool of theirs. */
const LEFT_OUT = ["kelt_authorize.profile"];

/**
 * Fills optional fields as well as required ones, since it goes by the declared properties alone.
 */
const valuesFor = (tool: string, fields: unknown): ValueRecord =>
  Object.fromEntries(
    Object.entries(fields as ValueRecord)
      .filter(([name]) => !LEFT_OUT.includes(`${tool}.${name}`))
      .map(([name, schema]) => [name, valueFor(tool, name, schema)]),
  );

/**
 * Turns one entry of a request's tool list into a call of that tool. The unknown field is added at
 * the top level only, after the declared ones.
 */
function callOf(offered: unknown): ToolUse {
  const tool = String(valueAt(offered, "function", "name"));
  const fields = valueAt(offered, "function", "parameters", "properties");
  return { tool, input: { ...valuesFor(tool, fields), extra: UNKNOWN } };
}

/** They end the turn, or hand it on. */
const ENDING = ["agent_run", "request_user_input"];
/** Of a host that can do everything. */
export const ALL_CAPABILITIES = Object.fromEntries(
  TOOL_TABLE.flatMap(({ capability }) => (capability === undefined ? [] : [[capability, { version: 9 }]])),
);

interface Trial {
  /** The product's own fields of the messages. */
  readonly context: ValueRecord;
  /**
   * Replaces the default as a whole; the two aren't merged.
   */
  readonly capabilities?: ValueRecord;
  readonly isBackground?: boolean;
  /** By default the user agrees to everything. */
  readonly answer?: Options["answer"];
  /** The model's reply to what the tools have returned. */
  readonly last?: Reply;
}

/** Has the user's agent call each tool that it is offered, and then an employee who works for it. */
export async function callEveryTool({
  context,
  capabilities = ALL_CAPABILITIES,
  isBackground = false,
  answer,
  last = "Done.",
}: Trial) {
  const outcome = { outcome: "selected", optionId: "allow_once" };
  const skill = { id: "1", layer: "personal", name: "tidy", description: "", version: 1 };
  // One answer for all kinds of requests: the fields of different results lie side by side, and
  // the permission's outcome is added to them below.
  const found = {
    title: "Digest",
    ok: true,
    output: "",
    skills: [skill],
    preview: "1",
    snapshotId: "1",
    name: "tidy",
    contents: { "page.html": PAGE },
  };
  // Filled once the model has been told of its tools.
  const calls: ToolUse[][] = [[], []];
  // Six replies: greeting, calls and last reply for each round. flatMap flattens one level only,
  // so the two inner arrays stay in the list as themselves, and what is pushed into them later is
  // what the model sends. Assigning new arrays instead would leave the model with empty ones.
  const replies = calls.flatMap((each) => ["Hello.", each, last]);
  const { cwd, runtime, settings, model, toolResults } = await startConversation(replies, {
    // Falls back to the common answer when `answer` gives null or undefined. A promise counts as
    // an answer, whatever it resolves to.
    answer: (method, params) => answer?.(method, params) ?? { ...found, outcome },
    environment: { CORVANE_DOCUMENT_PRINT_ENDPOINT: "http://localhost:9" },
  });
  for (const name of ["notes.html", "old.html", "page.html"]) await writeFile(path.join(cwd, name), PAGE);
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane: capabilities } } });
  // A second session, opened after the capabilities have been announced; the one that
  // startConversation opened came before them and isn't used here.
  const session = await runtime.open(cwd, {
    ...settings,
    ...(isBackground && { CORVANE_BACKGROUND_RUN: "1" }),
  });
  const ann = { id: "ann", name: "Ann", workerKind: "DIGITAL_EMPLOYEE" };
  // Leads the employee to the same scripted model, so its requests draw on the same queue of
  // replies and are recorded with the others.
  const coordinationRuntime = {
    model: "test-model",
    baseUrl: settings.CORVANE_WORKSPACE_MODEL_BASE_URL,
    apiKey: "key",
    providerKind: "CONSERVATIVE",
    contextWindowTokens: 128_000,
  };
  const directReports = [{ id: "bob", name: "Bob", workerKind: "AGENT" }];
  const results: unknown[][] = [];
  const ends: unknown[] = [];
  // Each entry fills the array of `calls` at its index, so there must be as many entries here as
  // arrays there.
  for (const [index, more] of [
    {},
    { delegates: [{ ...ann, coordinationRuntime, directReports }] },
  ].entries()) {
    // The order matters: the trial's context may replace the defaults, and the round's delegates
    // replace any in the context.
    const message = {
      participants: [ann],
      requester: { locale: "en-US" },
      // Those that they name are in the list.
      instructions: TOOL_TABLE.flatMap(({ tools }) => (Array.isArray(tools) ? tools : []))
        .map(({ name }: Tool) => name)
        .join(),
      ...context,
      ...more,
    };
    // Uses up the "Hello." reply. Its purpose is the request itself, which carries the tools that
    // are offered in this round.
    await runtime.prompt(session, "Hello", message);
    const offered = (model.requests.at(-1)?.tools ?? []).map(callOf);
    calls[index]?.push(...offered.filter(({ tool }) => !ENDING.includes(tool)));
    // A failed turn is noted by its message instead of being thrown, so the next round still runs
    // and the caller can compare both ends.
    ends.push(
      await runtime.prompt(session, "Go", message).then(
        ({ stopReason }) => stopReason,
        (failure: Error) => failure.message,
      ),
    );
    results.push(toolResults());
  }
  // Results are matched to calls from the end of the list, because the latest request may also
  // carry results of earlier turns. With three calls, the first takes the result at -3 and the
  // last the one at -1. A call without a result shows as "undefined".
  return {
    requests: runtime.requests,
    ends,
    modelCalls: model.requests.length,
    /** Each with what the model was told of it. */
    calls: calls.flatMap((each, index) =>
      each.map(({ tool, input }, at) => ({
        tool,
        input,
        result: String(results[index]?.at(at - each.length)),
      })),
    ),
  };
}
