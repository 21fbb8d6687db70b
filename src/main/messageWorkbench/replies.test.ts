/*
 * Checks how a conversation is divided into answers for a room or a phone, and which files go with
 * each. Short author and text pairs become history entries, which run through the real functions
 * without any mocks. The last test passes the drafts of one function on to the next.
 */
import type { AgentMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { expect, test } from "vitest";
import { messageExecutionReplies, phoneReplies, repliesWithFiles } from "./replies.ts";

/**
 * Without an author, the line was said by the one who leads.
 */
type Line = readonly [author: string | undefined, text: string];

/**
 * Sequences start at 1, so that a turn from 0 includes the first line. The text "file" stands for
 * a message with an attachment and no words.
 */
const said = ([author, text]: Line, index: number): AgentMessageEntry => ({
  kind: "agent-message",
  sequence: index + 1,
  at: 1,
  text,
  ...(author !== undefined && { actor: { id: author, name: author, type: "AGENT" } }),
  ...(text === "file" && {
    text: "",
    attachments: [{ id: "f", name: "plan.md", path: "plan.md", mediaType: "text/plain", size: 1 }],
  }),
});

/**
 * Without "*", only these two have an answer of their own.
 */
const both = { targetIds: ["a", "b"], replyActors: { a: "a", b: "b" } };
/**
 * Here "*" puts what any other member says under "s", where a later text replaces an earlier one:
 * "2" replaces "1".
 */
const squad = { targetIds: ["s"], replyActors: { s: "s", "*": "s" } };

test.each<[string, Line[], Parameters<typeof messageExecutionReplies>[1], Record<string, string>]>([
  [
    "each one's own, which the leader's closes",
    [
      ["A", "1"],
      ["b", "2"],
      [undefined, "Take 2"],
      [undefined, "file"],
    ],
    both,
    { a: "1", b: "2, Take 2" },
  ],
  [
    "each one's own, where the leader has nothing to add",
    [
      ["a", "1"],
      ["b", "2"],
      [undefined, "NO_ANSWER_NEEDED."],
    ],
    both,
    { a: "1", b: "2" },
  ],
  [
    "the leader's, for who is silent",
    [
      ["a", "1"],
      [undefined, "B is away"],
    ],
    both,
    { a: "1", b: "B is away" },
  ],
  ["the leader's, alone", [[undefined, "I did it"]], both, { a: "I did it" }],
  [
    "a squad's, by its members",
    [
      ["m", "1"],
      ["s", "2"],
      [undefined, "All done"],
    ],
    squad,
    { s: "2" },
  ],
])("an answer is %s", (_, lines, targets, expected) => {
  const replies = messageExecutionReplies(lines.map(said), targets);
  // Puts the closing after a comma, so that "2, Take 2" shows both parts in one expected value.
  const textOf = ({ content, closing }: (typeof replies)[number]) =>
    [content, closing].filter(Boolean).join(", ");
  expect(Object.fromEntries(replies.map((reply) => [reply.agentId, textOf(reply)]))).toEqual(expected);
});

test("a phone reads what those have said whom its assistant has asked, but not their teams", () => {
  const toolCall = { name: "agent_run", title: "Mia", kind: "think", status: "completed" } as const;
  // Marks an agent as asked. "Mia" here and "mia" below differ in case on purpose.
  const ran = (agentId: string) => ({
    kind: "tool" as const,
    sequence: 0,
    at: 1,
    toolCall: { ...toolCall, id: agentId, input: { agentId } },
  });
  const read = (...lines: Line[]) =>
    phoneReplies([ran("Mia"), ran("leo"), ...lines.map(said)]).map(({ content }) => content);
  expect(read(["m", "1"], ["mia", "4,200"], ["leo", "17"], [undefined, "Both have answered"])).toEqual([
    "mia:\n4,200\n\nleo:\n17\n\nBoth have answered",
  ]);
  // Both of her answers stay, although a room would get only the last.
  expect(read(["mia", "May: 1"], ["mia", "June: 2"], [undefined, "Done"])).toEqual([
    "mia:\nMay: 1\n\nmia:\nJune: 2\n\nDone",
  ]);
  // "m" was never asked, which leaves a single text, so it arrives without a name before it.
  expect(read(["m", "1"], ["mia", "4,200"])).toEqual(["4,200"]);
  expect(read([undefined, "Noon"])).toEqual(["Noon"]);
});

test("files go with their maker's answer, and the leader's with the last one", () => {
  const lines = [
    ["a", "1"],
    ["b", "2"],
    [undefined, "file"],
  ] as const;
  const history = lines.map(said);
  // Newest first, while the result expects "2.md" before "3.md". Only "1.md" belongs to entry 1,
  // which "a" wrote; entry 3 has no author.
  const files = [3, 2, 1].map((updatedAt) => ({
    id: "f",
    path: `${updatedAt}.md`,
    historySequence: updatedAt === 1 ? 1 : 3,
    updatedAt,
  }));
  const session = { history, outputs: { files } } as unknown as StoredWorkbenchSession;
  const given = repliesWithFiles(
    { ...both, fromSequence: 0 },
    messageExecutionReplies(history, both),
    session,
  );
  expect(given.map((reply) => reply.files.map(({ path }) => path))).toEqual([
    ["1.md"],
    ["plan.md", "2.md", "3.md"],
  ]);
});
