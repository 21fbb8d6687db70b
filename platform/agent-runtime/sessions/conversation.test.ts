import { expect, test } from "vitest";
import { Conversation } from "./conversation.ts";

function conversationOf(events: readonly (readonly [type: string, data: object])[]) {
  const conversation = new Conversation();
  for (const [type, data] of events) conversation.apply({ type, data: { ...data } });
  return conversation;
}

const answer = ["model.answered", { text: "", tools: [{ id: "1", name: "look", input: "{}" }] }] as const;

test("a tool's result that comes after the next message doesn't change what the model has read", () => {
  const { messages } = conversationOf([
    ["turn.started", { task: "Look" }],
    answer,
    ["turn.finished", {}],
    ["turn.started", { task: "Well?" }],
    ["tool.finished", { id: "1", output: "Late" }],
  ]);
  expect(messages.slice(2)).toEqual([
    { role: "tool", id: "1", text: expect.stringContaining("interrupted") },
    { role: "user", text: "Well?" },
  ]);
});

test("changed instructions come before the message that they are for, and begin anew with a summary", () => {
  const events = [
    ["turn.started", { task: "Hello" }],
    ["instructions.given", { topics: { date: "Monday", mode: "Plan only." } }],
    ["turn.started", { task: "Go" }],
    ["instructions.given", { topics: { date: "Tuesday" } }],
  ] as const;
  const { instructions, messages } = conversationOf(events);
  expect(instructions?.system).toBe("Monday\n\nPlan only.");
  expect(messages.map(({ text }) => text)).toEqual([
    "Hello",
    "Your instructions have changed.\n\nTuesday\n\nNo longer valid: Plan only.",
    "Go",
  ]);
  const later = conversationOf([...events, ["conversation.compacted", { summary: "All", keptMessages: 2 }]]);
  expect(later.instructions).toBeUndefined();
  expect(later.messages.map(({ text }) => text)).toEqual(["All", "Go"]);
});

test.each([
  [20, 10, 20],
  // Half of them go at once, and not one with each new picture.
  [21, 10, 10],
  [3, 10 << 20, 1],
])(
  "of %i pictures with %i characters each, as many stay as a request can hold",
  (count, length, expected) => {
    const images = ["x".repeat(length)];
    const { messages } = conversationOf(
      Array.from({ length: count }, () => ["pictures.shown", { text: "Look", images }] as const),
    );
    expect(messages.filter((message) => message.role === "user" && message.images)).toHaveLength(expected);
  },
);
