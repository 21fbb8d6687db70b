/*
 * Checks how messageExecutionReplies divides the agent messages of one history among the agents
 * that were addressed. Each table row writes a conversation as pairs of author and text, which
 * said turns into history entries; the replies are then compared as a map from agent id to
 * content. A line without an author is the leader's.
 */
import type { AgentMessageEntry } from "@corvane/client-sdk/workbench/history.ts";
import { expect, test } from "vitest";
import { messageExecutionReplies } from "./turns.ts";

type Line = readonly [author: string | undefined, text: string];

/**
 * The text "file" is a marker: the last spread replaces it with an empty text and one attachment.
 * For an undefined author the actor field is left out altogether.
 */
const said = ([author, text]: Line, index: number): AgentMessageEntry => ({
  kind: "agent-message",
  sequence: index + 1,
  at: 1,
  text,
  ...(author !== undefined && { actor: { id: author, name: author, type: "AGENT" } }),
  ...(text === "file" && {
    text: "",
    attachments: [{ id: "f", name: "plan.md", mediaType: "text/plain", size: 1 }],
  }),
});

/**
 * These ids are lower case while the first row has the author "A", so authors must match whatever
 * their case.
 */
const both = { targetIds: ["a", "b"], replyActors: { a: "a", b: "b" } };
/**
 * "*" covers authors without an entry of their own, such as m.
 */
const squad = { targetIds: ["s"], replyActors: { s: "s", "*": "s" } };
const phone = { targetIds: [], replyActors: { "*": "assistant" } };

test.each<[string, Line[], Parameters<typeof messageExecutionReplies>[1], Record<string, string>]>([
  [
    "each one's own",
    [
      ["A", "1"],
      ["b", "2"],
      [undefined, "All done"],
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
  [
    "the assistant's, on a phone",
    [
      ["m", "1"],
      [undefined, "All done"],
    ],
    phone,
    { assistant: "All done" },
  ],
])("an answer is %s", (_, lines, targets, expected) => {
  // If an agent had two replies, fromEntries would keep only the later one.
  const replies = messageExecutionReplies(lines.map(said), targets);
  expect(Object.fromEntries(replies.map(({ agentId, content }) => [agentId, content]))).toEqual(expected);
});

test("what the leader attaches goes with the last answer", () => {
  const history = [
    ["a", "1"],
    ["b", "2"],
    [undefined, "file"],
  ] as const;
  const replies = messageExecutionReplies(history.map(said), both);
  expect(
    replies.map(({ messages }) => messages.flatMap(({ attachments = [] }) => attachments).length),
  ).toEqual([0, 1]);
});
