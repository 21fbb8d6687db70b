import type { AgentTestSnapshot } from "@corvane/client-sdk/agents/pageData.ts";
import type { ExecutionMessageKind, ExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { expect, test } from "vitest";
import { MentionWait } from "./mentionWait.ts";

type Said = readonly [ExecutionMessageKind, string];

function polling(answeredRequestId?: string) {
  const wait = new MentionWait(answeredRequestId);
  return (state: ExecutionState, said: readonly Said[] = [], more?: Partial<AgentTestSnapshot>) => {
    const messages = said.map(([kind, content], index) => ({
      seq: wait.cursor + index + 1,
      kind,
      content,
      occurredAt: "",
    }));
    const snapshot = {
      state,
      messages,
      progressSummary: "",
      resultSummary: "",
      ...more,
    } as AgentTestSnapshot;
    return {
      shown: wait.read(snapshot).map(({ content }) => content),
      outcome: () => wait.outcome(snapshot),
    };
  };
}

const asks = (requestId: string): Said => [
  "HUMAN_REQUEST",
  JSON.stringify({ requestId, prompt: "Which\n one?" }),
];

test.each<[Said[], string]>([
  [
    [
      ["TEXT", "a"],
      ["TEXT", " "],
      ["TEXT", "b"],
    ],
    "a b",
  ],
  [
    [
      ["TEXT", "a"],
      ["THINKING", "…"],
      ["TEXT", "b"],
    ],
    "b",
  ],
  [
    [["FINAL_RESPONSE", "<!-- CORVANE_FINAL_RESPONSE_BEGIN -->\nIt is 4.\nCORVANE_RESULT: SUCCEEDED\nmore"]],
    "It is 4.",
  ],
  [
    [
      ["TEXT", "It is 4."],
      ["FINAL_RESPONSE", "任务已完成。"],
    ],
    "It is 4.",
  ],
])("%j, one message a poll, ends in %j", (said, output) => {
  const poll = polling();
  for (const each of said) expect(poll("RUNNING", [each]).outcome()).toBeUndefined();
  expect(poll("SUCCEEDED").outcome()).toEqual({ output });
});

test("a run without a result, or that has failed, is no success", () => {
  expect(polling()("SUCCEEDED").outcome).toThrow("DESKTOP_AGENT_DELEGATION_EMPTY_RESULT");
  const poll = polling();
  expect(poll("RUNNING", [["ERROR", "Boom"]]).shown).toEqual([]);
  const { shown, outcome } = poll("FAILED");
  expect(shown).toEqual(["Boom"]);
  expect(outcome).toThrow("DESKTOP_AGENT_DELEGATION_FAILED");
  const spent = { resultSummary: "Half", cancelReason: "AGENT_RUN_BUDGET_EXCEEDED" };
  expect(polling()("CANCELLED", [], spent).outcome).toThrow("AGENT_RUN_BUDGET_EXCEEDED");
});

test("a blocked run asks for help and hides its errors", () => {
  const blocked = { failureCode: "TASK_BLOCKED", failureMessage: "任务受阻： no\naccess" } as const;
  const { shown, outcome } = polling()("FAILED", [["ERROR", "Boom"]], blocked);
  expect([shown, outcome()]).toEqual([[], { output: "no access", awaitingUserInput: true }]);
});

test("a resumed run shows only what follows the answer, and waits for a question that comes after its state, with what leads up to it", () => {
  const poll = polling("h1");
  expect(poll("AWAITING_INPUT", [["THINKING", "Before"], asks("h1")]).outcome()).toBeUndefined();
  const resolved: Said = ["HUMAN_RESOLVED", JSON.stringify({ requestId: "h1", status: "RESOLVED" })];
  expect(poll("RUNNING", [resolved, ["TEXT", "After"]]).shown).toEqual(["After"]);
  const found: Said[] = [
    ["TOOL_CALL", "{}"],
    ["TEXT", "Bella: 95 €"],
  ];
  expect(poll("AWAITING_INPUT", found).shown).toEqual(["{}"]);
  expect(poll("AWAITING_INPUT", [asks("h2")]).outcome()).toEqual({
    output: "Which one?",
    awaitingUserInput: true,
    humanRequestId: "h2",
    saidBefore: "Bella: 95 €",
  });
});

const choice = {
  id: "question-1",
  question: "Which one?",
  options: [{ label: "Red", value: "red" }],
  allowCustom: true,
  multiple: false,
};

test.each([
  [[choice], [choice]],
  [[], undefined],
  [[{ ...choice, options: "red" }], undefined],
])("a request with the questions %j passes on %j", (questions, expected) => {
  const content = JSON.stringify({ requestId: "h1", prompt: "Which one?", questions });
  expect(polling()("AWAITING_INPUT", [["HUMAN_REQUEST", content]]).outcome()).toEqual({
    output: "Which one?",
    awaitingUserInput: true,
    humanRequestId: "h1",
    questions: expected,
  });
});
