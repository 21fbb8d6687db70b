/*
 * Runs whole conversations against a scripted model and a scripted host, to check which tools the
 * model is offered, which requests reach the host and how tool calls end. A conversation's script
 * is used up in order, across prompts: a tool call leads to a further model request, and a plain
 * string ends the turn. Capabilities are announced with initialize before a session is opened,
 * since the session has to know them. The last test needs no conversation and looks at schemas
 * alone.
 */
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { parseAvailableCommands } from "../../../src/host/acp/updates/commands.ts";
import { startConversation } from "../testing/conversation.ts";
import { homeApprovalTools } from "./home/homeTools.ts";

const announce = (corvane: object) => ({ clientCapabilities: { _meta: { corvane } } });

test("a session is offered a host's tool only if its own channel announced the capability", async () => {
  const { cwd, runtime, settings, prompt, offeredTools } = await startConversation([]);
  await runtime.call("initialize", announce({ workbenchUi: { version: 1 } }));
  const capable = await runtime.open(cwd, settings);
  // This goes to the conversation's own session, not to the capable one, so the announcement just
  // made must not give it the tool.
  await prompt("workbench_ui");
  expect(offeredTools()).not.toContain("workbench_ui");
  // An empty announcement afterwards must not take the tool from the session that was opened under
  // the earlier one.
  await runtime.call("initialize", announce({}));
  await runtime.prompt(capable, "workbench_ui");
  expect(offeredTools()).toContain("workbench_ui");
});

test("what few tasks need is found by a search, and the list stays as the first request had it", async () => {
  const call = { name: "workbench_ui", input: '{"action":"open","target":"outputs"}' };
  const { cwd, runtime, settings, model, toolResults } = await startConversation(
    [
      { tool: "find_tools", input: { query: "open window" } },
      { tool: "call_tool", input: call },
      "Open.",
      "Hm.",
    ],
    { answer: () => ({ status: "applied", components: [] }) },
  );
  await runtime.call("initialize", announce({ workbenchUi: { version: 1 } }));
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "Show me the results");
  expect(toolResults()[0]).toContain("workbench_ui: ");
  // The host sees a request of workbench_ui itself, which shows that call_tool was unwrapped. Its
  // own run would have rejected with TOOL_UNKNOWN.
  expect(runtime.requests.map(({ method }) => method)).toEqual(["corvane/session/workbench_ui"]);
  await runtime.prompt(session, "What is workbench_ui?");
  const [first, ...others] = model.requests;
  // The quotes make this match a tool's name, not a mention within a description.
  expect(JSON.stringify(first?.tools)).not.toContain('"workbench_ui"');
  for (const { tools, messages } of others) {
    expect(tools).toEqual(first?.tools);
    // Later requests may add messages but must begin with those of the first; otherwise the
    // provider would have to read the conversation anew.
    expect(messages.slice(0, first?.messages.length)).toEqual(first?.messages);
  }
});

test("screen commands reach the host, and a recording needs permission", async () => {
  const open = (target: string) => ({ tool: "workbench_ui", input: { action: "open", target } });
  const { cwd, runtime, settings } = await startConversation(
    [open("outputs"), open("share"), open("sidebar"), open("meeting_recording"), open("door"), "Done."],
    {
      answer(method, { command }) {
        // Just the recording leads to this question, and cancelling it must count as a refusal.
        if (method === "session/request_permission") return { outcome: { outcome: "cancelled" } };
        const { target } = command as { target: string };
        if (target === "sidebar") throw new Error("WORKBENCH_UI_UNAVAILABLE");
        return { status: target === "outputs" ? "applied" : "unavailable", components: [] };
      },
    },
  );
  await runtime.call("initialize", announce({ workbenchUi: { version: 1 } }));
  const sessionId = await runtime.open(cwd, settings);
  await runtime.prompt(sessionId, "Show me", { requester: { locale: "ja-JP" } });
  expect(runtime.requests[0]).toEqual({
    method: "corvane/session/workbench_ui",
    params: { sessionId, command: { action: "open", target: "outputs" } },
  });
  // Three commands (outputs, share, sidebar) and one permission request. The refused recording
  // sends no command, and "door" fails at the input check before anything is sent.
  expect(runtime.requests).toHaveLength(4);
  // A failed call has an output with its error code; a successful one has none here, so its status
  // stands in. An "unavailable" answer and a thrown error must stay apart: the latter keeps the
  // host's message as hostCode.
  expect(runtime.toolCalls.map(({ status, output }) => output ?? status)).toEqual([
    "completed",
    { errorCode: "TOOL_SCREEN_UNAVAILABLE" },
    { errorCode: "TOOL_FAILED", hostCode: "WORKBENCH_UI_UNAVAILABLE" },
    { errorCode: "TOOL_PERMISSION_DENIED" },
    { errorCode: "TOOL_INPUT_INVALID" },
  ]);
  // Index 3 is the refused recording. The user reads the code's text in the requester's language,
  // ja-JP, not the message meant for the model.
  expect(runtime.toolCalls[3]?.content).toEqual(["この操作は許可されませんでした。"]);
});

test("a recording of a meeting starts and ends only when the user agrees, who reads which of the two it is", async () => {
  const control = (action: string) => ({
    tool: "workbench_ui",
    input: { action, target: "meeting_recording" },
  });
  // Taken in turn, one for each question: the start is allowed, the end is rejected.
  const answers = ["allow_once", "reject_once"];
  const { cwd, runtime, settings } = await startConversation([control("open"), control("close"), "Done."], {
    answer: (method) =>
      method === "session/request_permission"
        ? { outcome: { outcome: "selected", optionId: answers.shift() } }
        : { status: "applied", components: [] },
  });
  await runtime.call("initialize", announce({ workbenchUi: { version: 1 } }));
  const sessionId = await runtime.open(cwd, settings);
  await runtime.prompt(sessionId, "Sum up the mail", { requester: { locale: "en-US" } });
  // Permission requests carry a title, commands don't, so this shows both kinds in order. After
  // the second title no close command follows, because that question was rejected.
  expect(
    runtime.requests.map(({ params }) => valueAt(params, "toolCall", "title") ?? params.command),
  ).toEqual([
    "Start recording the meeting",
    { action: "open", target: "meeting_recording" },
    "End the meeting's recording, which can't be continued afterwards",
  ]);
});

test("an agent shows one page for each message that the user has written", async () => {
  const open = (target: string) => ({ tool: "workbench_ui", input: { action: "open", target } });
  const { cwd, runtime, settings } = await startConversation(
    [open("wiki"), open("skills"), "Done.", open("skills"), "Done."],
    { answer: () => ({ status: "applied", components: [] }) },
  );
  await runtime.call("initialize", announce({ workbenchUi: { version: 1 } }));
  const sessionId = await runtime.open(cwd, settings);
  await runtime.prompt(sessionId, "My wiki");
  // An empty userText marks a prompt that no user wrote, so it doesn't earn the agent another
  // page.
  await runtime.prompt(sessionId, "Nobody has written this", { userText: "" });
  // The host would have applied all three calls, so the two refusals come from the runtime: the
  // second call because the first message's page was used up, the third because no new message was
  // written.
  expect(runtime.toolCalls.map(({ status, output }) => output ?? status)).toEqual([
    "completed",
    { errorCode: "TOOL_SCREEN_UNAVAILABLE" },
    { errorCode: "TOOL_SCREEN_UNAVAILABLE" },
  ]);
});

test("a disabled built-in skill is hidden from the model, but the user can still invoke it", async () => {
  const read = (name: string) => ({ tool: "skill_read", input: { name } });
  const { cwd, runtime, model, prompt, toolResults } = await startConversation(
    [{ tool: "skill_list", input: {} }, read("data-analysis"), read("meeting-minutes"), "Done."],
    {
      sessionSettings: {
        CORVANE_CALLABLE_BUILTIN_SKILLS: '["data-analysis","meeting-minutes"]',
        CORVANE_DISABLED_BUILTIN_SKILLS: '["meeting-minutes"]',
      },
    },
  );
  await prompt("Analyse it");
  // Without the m flag, ^ and $ enclose the whole text and the dot stops at a line break. So the
  // list must be a single line, and a second skill in it would fail the test.
  expect(toolResults()).toEqual([
    expect.stringMatching(/^data-analysis: .*$/),
    expect.stringContaining("Inspect the data"),
    expect.stringContaining("There is no skill"),
  ]);

  // This is the list for the user, where the disabled skill must still appear.
  const { commands } = await runtime.call("corvane/commands/list", { cwd });
  expect(parseAvailableCommands(commands)).toContainEqual(
    expect.objectContaining({ name: "meeting-minutes", source: "skill", skillLayer: "builtin" }),
  );
  await prompt("/meeting-minutes notes.txt /organize-files");
  const task = model.requests.at(-1)?.messages.at(-1)?.content;
  // Matches are collected from the whole task, so a second chosen skill would show up.
  // /organize-files stands later in the message and isn't among the callable skills, so it must
  // not count as chosen.
  expect(task?.match(/chose the skill [\w-]+/g)).toEqual(["chose the skill meeting-minutes"]);
});

test("no tool's schema has a keyword for which some providers refuse all of them", () => {
  const schemas = homeApprovalTools.map(({ parameters }) => JSON.stringify(parameters));
  // Makes sure that the open object is still in the schemas. Without it the next check could pass
  // merely because nothing was left that might produce the keyword.
  expect(schemas.join()).toContain('"value":{"type":"object"');
  expect(schemas.join()).not.toContain("propertyNames");
});
