import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { redactShareJson, redactShareText } from "./redaction.ts";
import { toConversationShareMessages } from "./shareMessages.ts";

test.each([
  ['{"password": "two words"}', '{"[…]}'],
  ["Authorization: Bearer abc1 def", "[…] def"],
  ["Authorization: Basic YTpi", "[…]"],
  ["密码：abc, next", "[…], next"],
  ["pass\u0001word=abc", "[…]"],
  [String.raw`{\"secret\":\"two words\"}`, String.raw`{\"[…]}`],
  [`sk-${"a1".repeat(6)} eyJa.b.c cvn_pat_${"a".repeat(30)}`, "[…] […] […]"],
])("redacts %j", (text, redacted) => expect(redactShareText(text)).toBe(redacted));

test("masks values under secret keys, and refuses what is too deep", () => {
  expect(JSON.parse(redactShareJson('{"Password":{"a":1},"x-api-key":1,"passwordHint":"pet"}'))).toEqual({
    Password: "[…]",
    "x-api-key": "[…]",
    passwordHint: "pet",
  });
  const setting = { value: "hunter2", name: "DB_PASSWORD" };
  expect(redactShareJson(JSON.stringify([setting]))).not.toContain("hunter2");
  const nested = (depth: number) => `${"[".repeat(depth)}1${"]".repeat(depth)}`;
  expect(redactShareJson(nested(20))).toBe(nested(20));
  expect(() => redactShareJson(nested(21))).toThrow("CONVERSATION_SHARE_INVALID");
});

test("a snapshot holds no credential and no thought", () => {
  const input = { command: "login --token=hunter2" };
  const history = [
    { kind: "user-message", sequence: 1, at: 1, text: "Use password=hunter2" },
    { kind: "thought", sequence: 2, at: 1, text: "private" },
    {
      kind: "tool",
      sequence: 3,
      at: 1,
      toolCall: {
        id: "1",
        title: input.command,
        kind: "execute",
        status: "completed",
        input,
        content: ["secret: hunter2"],
      },
    },
    { kind: "agent-message", sequence: 4, at: 1, text: "Done with Bearer hunter2" },
  ] as const;
  const messages = toConversationShareMessages(history, createTranslator("en-US"), {
    process: true,
    files: true,
    isActive: false,
  });
  expect(messages).toMatchObject([
    { role: "user" },
    { role: "assistant", process: [{ input: "login --[…]" }] },
  ]);
  expect(JSON.stringify(messages)).not.toMatch(/hunter2|private/);
});
