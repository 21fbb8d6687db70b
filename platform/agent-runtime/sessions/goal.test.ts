/*
 * Runs goals against a scripted model and checks what the client is told when a turn ends. Each
 * conversation gets its model replies up front, and the prompts use them up in order, so the
 * number of requests shows where a turn stopped. Prompts of one conversation share its goal, which
 * lets the later tests follow cycles, evidence and token use across turns.
 */
import { expect, test } from "vitest";
import { startConversation } from "../testing/conversation.ts";
import type { Reply } from "../testing/model.ts";

const GOAL = { mode: "GOAL" };
const question = { tool: "request_user_input", input: { questions: [{ question: "Which?" }] } };
const look = { tool: "list_files", input: {} };
const finish = (status: string) => ({
  tool: "finish",
  input: {
    outcome: "reached",
    summary: "Done.",
    checks: [{ criterion: "Sum", status, evidence: "It is 3." }],
  },
});

test.each<[string, readonly Reply[], object]>([
  ["a question", [question], { awaitingUserInput: true, goalDisposition: "waiting" }],
  [
    "an exhausted quota",
    [(response) => response.writeHead(402).end("{}")],
    { goalDisposition: "usage_limited" },
  ],
  ["a model that only talks", ["a", "b", "c", "d"], { goalDisposition: "blocked" }],
  ["the step limit", Array(6).fill(look), { goalDisposition: "paused" }],
])("a goal that stops at %s is not reported as reached", async (_, replies, corvane) => {
  const sessionSettings = { CORVANE_AGENT_RUNTIME_STEP_POLICY: '{"maxSteps":{"workbenchPrimary":5}}' };
  const { prompt, model } = await startConversation(replies, { sessionSettings });
  expect((await prompt("Count", GOAL))._meta).toEqual({ corvane });
  // Six replies are scripted for the step limit but only five are requested; the other cases use
  // up all of theirs.
  expect(model.requests).toHaveLength(Math.min(replies.length, 5));
});

test("a goal reports its cycles and evidence, and a new objective starts afresh", async () => {
  const { prompt, runtime, model } = await startConversation([
    question,
    question,
    finish("failed"),
    finish("passed"),
  ]);
  await prompt("Paint", { ...GOAL, goalObjective: "Paint" });
  await prompt("Add up", { ...GOAL, goalObjective: "Add up" });
  // The same objective continues the open goal, so this turn is cycle 2. It takes both remaining
  // replies: the failed check doesn't end it.
  await prompt("These", { ...GOAL, goalObjective: "Add up" });
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("目标：Add up");
  // Arrays must match in length too, so this also proves that neither the "Paint" goal nor the
  // failed check left an event.
  expect(runtime.extensions("runtime").at(-1)).toMatchObject({
    mode: "LOOP",
    payload: {
      eventHistory: [
        { state: { cycle: 1, phase: "executing" } },
        { state: { cycle: 1, phase: "waiting" } },
        { state: { cycle: 2, phase: "executing" } },
        { evidence: { cycle: 2, criterionId: "Sum", status: "passed", summary: "It is 3." } },
        { state: { cycle: 2, phase: "complete" } },
      ].map((payload) => ({ payload })),
    },
  });
});

test("a goal stops when its turns have used the token budget, and resumes with a new one", async () => {
  const costly = (call: typeof look | typeof question): Reply => {
    const tool_calls = [{ id: "c", function: { name: call.tool, arguments: JSON.stringify(call.input) } }];
    const choices = [{ message: { tool_calls }, finish_reason: "tool_calls" }];
    const usage = { prompt_tokens: 500, completion_tokens: 100, total_tokens: 600 };
    return (response) => response.end(JSON.stringify({ choices, usage }));
  };
  // At 600 tokens a reply, the first turn stays below 1,000 and the second reaches 1,200.
  const policy = { maxSteps: { workbenchPrimary: 5 }, goalTokenBudget: 1_000 };
  const { prompt, model } = await startConversation(
    [costly(question), costly(look), costly(look), finish("passed")],
    { sessionSettings: { CORVANE_AGENT_RUNTIME_STEP_POLICY: JSON.stringify(policy) } },
  );
  await prompt("Count", GOAL);
  expect((await prompt("These", GOAL))._meta).toEqual({ corvane: { goalDisposition: "budget_limited" } });
  // The second reply asks for a tool, yet no third request follows.
  expect(model.requests).toHaveLength(2);
  expect((await prompt("Go on", GOAL))._meta).toEqual({ corvane: { goalDisposition: "complete" } });
  // Without a goalObjective the open goal's objective wins over the new text "Go on".
  expect(model.requests.at(-1)?.messages[0]?.content).toContain("目标：Count");
});
