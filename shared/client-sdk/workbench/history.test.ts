import { expect, test } from "vitest";
import { executionVerdict, visibleExecutionReply } from "../workItems/executionReply.ts";
import { attachWorkbenchClarificationContexts } from "./clarifications.ts";
import { sanitizeWorkbenchHistoryValue } from "./historyValues.ts";
import { workbenchSquadHistoryContext } from "./squads.ts";

const message = (sequence: number, messageId?: string) => ({
  sequence,
  kind: "user-message",
  messageId,
  text: "m",
});
const call = (sequence: number, name: string, author?: string) => ({
  sequence,
  kind: "tool",
  toolCall: { id: `c${sequence}`, name, title: "" },
  actor: author === undefined ? undefined : { id: author, type: "AGENT" },
});

test("an answer gets the question that was asked last before it, and only the first answer", () => {
  const question = call(2, " REQUEST_USER_INPUT");
  const entries = [message(1), question, call(3, "read"), message(4), message(5)];
  const attached = attachWorkbenchClarificationContexts(entries);
  const answered = { ...message(4), clarificationContext: question };
  expect(attached).toEqual([...entries.slice(0, 3), answered, message(5)]);
  expect(attached[0]).toBe(entries[0]);
  expect(attachWorkbenchClarificationContexts(attached)).toBe(attached);

  const asked: number[] = [];
  const findBoundary = (sequence: number) => (asked.push(sequence), question);
  const [, answer, next] = attachWorkbenchClarificationContexts(entries.slice(2), findBoundary);
  expect([answer, next]).toEqual([attached[3], entries[4]]);
  expect(asked).toEqual([4]);
});

test("a squad's view has the task, how it was passed on, and each member's newest work", () => {
  const turn = [
    message(10),
    call(11, "squad_dispatch"),
    call(12, "read", "A"),
    message(13, "workbench:steer:1"),
    call(14, "read", "b"),
    call(15, "edit", "a"),
    call(16, "read"),
  ];
  const context = workbenchSquadHistoryContext([message(1), call(2, "squad_dispatch"), ...turn]);
  expect(context.map(({ sequence }) => sequence)).toEqual([10, 11, 14, 15]);
  expect(workbenchSquadHistoryContext(context)).toEqual(context);
  expect(workbenchSquadHistoryContext([...turn, message(20), call(21, "read", "a")])).toEqual([]);
});

test("every text of a value is cleaned, and what stands under a secret's name is masked", () => {
  const value = { Key: ["A", 1, null, { clientSecret: "k9Qx2mZ7", none: undefined }], token: 5 };
  const clean = (text: string) => text.toLowerCase();
  expect(sanitizeWorkbenchHistoryValue(value, clean)).toStrictEqual({
    key: ["a", 1, null, { clientsecret: "[已脱敏]" }],
    token: 5,
  });
  const own = JSON.parse('{"__proto__":{"a":"B"}}') as unknown;
  expect(JSON.stringify(sanitizeWorkbenchHistoryValue(own, clean))).toBe('{"__proto__":{"a":"b"}}');
  const deep = JSON.parse("[".repeat(100_000) + "]".repeat(100_000)) as unknown;
  expect(JSON.stringify(sanitizeWorkbenchHistoryValue(deep, clean))).toHaveLength(204);
});

test("a reply is shown without the runtime's marks, and unchanged without them", () => {
  const reply = "Plan\n<!-- corvane_final_response_begin -->\nDone \n\n  CORVANE_RESULT: BLOCKED\nmore";
  expect(visibleExecutionReply(reply)).toBe("Plan\nDone");
  expect(visibleExecutionReply(" CORVANE_RESULT: maybe \n")).toBe(" CORVANE_RESULT: maybe \n");
  for (const mark of ["**CORVANE_RESULT: BLOCKED**", "`CORVANE_RESULT: blocked`", "CORVANE_RESULT：BLOCKED"])
    expect([visibleExecutionReply(`No.\n${mark}`), executionVerdict(`No.\n${mark}`)]).toEqual([
      "No.",
      "BLOCKED",
    ]);
});
