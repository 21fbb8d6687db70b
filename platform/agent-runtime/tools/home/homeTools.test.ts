/*
 * Plays whole conversations with scripted model replies and a made-up host, and looks at what the
 * model gets back from the home tools. Each test announces the client's abilities with initialize
 * before it opens a session, since the offered tools depend on them.
 */
import { expect, test } from "vitest";
import { startConversation } from "../../testing/conversation.ts";

test("what the host refuses reaches the model as advice, and planning changes nothing", async () => {
  const refusal = { ok: false, code: "TODAY_REMINDER_TIME_MISSING", advice: "Ask for the time." };
  const create = { tool: "corvane_create_reminder", input: { title: "Call Ann", time: "09:00" } };
  // Strings are the model's words, objects its tool calls, and the inner array two calls in one
  // reply. The host refuses everything but the list.
  const { cwd, runtime, settings, toolResults, offeredTools } = await startConversation(
    [create, "Shall I?", [create, { tool: "corvane_list_reminders", input: {} }], "Planned."],
    { answer: (_method, { name }) => (name === "corvane_list_reminders" ? { items: [] } : refusal) },
  );
  // Without todayHomeTodos, so the to-do tools must be missing below.
  const corvane = { todayHomeTools: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "What is new?");
  expect(toolResults()).toEqual([`Failed: ${refusal.code}: ${refusal.advice}`]);
  // Only where a system with to-dos is connected.
  expect(offeredTools()).not.toContain("corvane_process_todo");
  await runtime.prompt(session, "Plan my day", { mode: "PLAN" });
  // The same call fails with another message than before: planning stops it, and the host's
  // refusal doesn't appear. The list only reads, so it still runs.
  expect(toolResults().slice(-2)).toEqual([
    "Failed: corvane_create_reminder can't be used now.",
    '{"items":[]}',
  ]);
});

test("a tool that couldn't be installed reaches the model with what can be done about it", async () => {
  // There is an ok of false but no code, so callHome doesn't throw and the whole answer reaches
  // the model, including repairAvailable.
  const failed = { ok: false, step: "verify", reason: "OSTREL_KELT_CLI_INVALID", repairAvailable: true };
  const install = { applicationId: "a", phase: "install" };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [{ tool: "corvane_authorize_todo", input: install }, "I'll repair it."],
    { answer: () => failed },
  );
  const corvane = { todayHomeTools: { version: 1 }, todayHomeTodos: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  await runtime.prompt(await runtime.open(cwd, settings), "Install it");
  expect(toolResults()).toEqual([JSON.stringify(failed)]);
});

test("whoever orders a reminder on a phone is told that it comes elsewhere", async () => {
  const create = { tool: "corvane_create_reminder", input: { title: "Call Ann", time: "18:00" } };
  // The same call is scripted twice, so that only the kind of conversation can make the difference
  // between the two results.
  const { cwd, runtime, settings, toolResults } = await startConversation([create, "Yes.", create, "Yes."], {
    answer: () => ({ ok: true, reminderReceipt: { reminder: { title: "Call Ann" } } }),
  });
  const corvane = { todayHomeTools: { version: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "Remind me at six to call Ann", { assistantConversation: true });
  // Only the first prompt is marked as an assistant conversation, which adds the note; the second
  // result must be without it.
  expect(toolResults()).toEqual([expect.stringContaining("never on the phone")]);
  await runtime.prompt(session, "Remind me at six to call Ann");
  expect(toolResults().at(-1)).not.toContain("phone");
});
