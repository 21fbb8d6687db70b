import { expect, test } from "vitest";
import { conversationMentionGroups } from "../messages/conversationMentions.ts";
import { mentionToken } from "../messages/mentionTokens.ts";
import { hideWrappedUserMessageEchoes } from "../transcript/userEchoes.ts";
import {
  commentMarkdown,
  parseCommentBlocks,
  toCommentBlocks,
  withCommentMentions,
} from "./commentBlocks.ts";
import { commentPlainText, extractCommentMentions, MAX_COMMENT_BLOCK_LENGTH } from "./comments.ts";
import { parseDelegationArtifacts, resultTextWithoutFiles } from "./delegationArtifacts.ts";
import { productMyWorkAfterDeletionHref } from "./myWorkHref.ts";

const ID = "0198c0de-0000-7000-8000-00000000000a";

test("a mention in code or in a quote addresses nobody, and the text survives an edit", () => {
  const agent = mentionToken({ type: "AGENT", id: ID, name: "Analyst" });
  const text = `Look:\n\n\`\`\`\n${agent}\n\n  x\n\`\`\`\n\n> ${agent} said\n> so\n\nThanks`;
  const blocks = toCommentBlocks(text);
  expect(blocks.map(({ kind }) => kind)).toEqual(["PARAGRAPH", "CODE", "QUOTE", "PARAGRAPH"]);
  expect(extractCommentMentions(blocks)).toEqual([]);
  expect(commentMarkdown(blocks)).toBe(text);
  const values = [{ type: "AGENT", id: ID, name: "Analyst" }] as const;
  const typed = text.replaceAll(agent, "@Analyst");
  const written = withCommentMentions(`请@Analyst看看\n${typed}`, [{ label: "", type: "AGENT", values }]);
  expect(written).toBe(`请${agent}看看\n${typed}`);
});

test.each([
  "Order:\n> 50 pieces\n> 60 pieces\nof each",
  "\tMon\tTue\nAnn\t1\t2",
  "a\n```js\nx\n```\n```\ny\n```\n\n\n> b\n\n  c",
  `${"x".repeat(19_999)}😀${"\ny".repeat(15_000)}`,
  `Log:\n\`\`\`\n${"line\n".repeat(9000)}\`\`\`\n\n> ${"q".repeat(25_000)}\n> r`,
])("a comment is put together again as it was typed (%#)", (text) => {
  const blocks = toCommentBlocks(`\n \n${text}\n `);
  expect([commentMarkdown(blocks), commentPlainText(blocks)]).toEqual([text, text]);
  expect(blocks.every((block) => block.text.length <= MAX_COMMENT_BLOCK_LENGTH)).toBe(true);
});

test("paragraphs of other clients stay apart", () => {
  const blocks = ["a", "b"].map((text) => ({ kind: "PARAGRAPH", text }) as const);
  expect(commentMarkdown(blocks)).toBe("a\n\nb");
});

test("an empty comment needs a file", () => {
  const json = JSON.stringify(toCommentBlocks(" "));
  expect(parseCommentBlocks(json, true)).toHaveLength(1);
  expect(() => parseCommentBlocks(json, false)).toThrow("BLOCKS_INVALID");
});

test("a delivery yields its usable files, and its text loses the lines that only announce them", () => {
  const files = [
    { fileId: ID.toUpperCase(), fileName: "Q4 (v1.2).xlsx" },
    { fileId: "x", fileName: "a" },
    null,
  ];
  const delivery = (deliveryProtocol: string) =>
    parseDelegationArtifacts(JSON.stringify({ deliveryProtocol, files }));
  expect(delivery("WORK_DELEGATION_ARTIFACTS_V2")).toEqual([]);
  const artifacts = delivery("WORK_DELEGATION_ARTIFACTS_V1");
  expect(artifacts).toEqual([{ id: ID, fileName: "Q4 (v1.2).xlsx" }]);
  const text = `Done.\n\n下載 excel ： q4 (V1.2).xlsx\n- [Q4 (v1.2).xlsx](attachment://${ID})\n\ndownload Q4 (v1.2).xlsx`;
  expect(resultTextWithoutFiles(text, artifacts)).toBe("Done.\n\ndownload Q4 (v1.2).xlsx");
});

test.each([
  [undefined, "/team/inbox?"],
  [`/team/inbox?scope=created&workItem=${ID}`, "/team/inbox?scope=created&"],
  [`/team/issues/${ID}`, "/team/inbox?"],
])("after a deletion, %s leads to %s", (returnHref, expected) => {
  expect(productMyWorkAfterDeletionHref("team", ID, returnHref)).toBe(`${expected}deleted=${ID}`);
});

test("a conversation offers its available participants and the assistant", () => {
  const values = ["e", "gone", "other"].map((id) => ({ type: "AGENT", id, name: id }) as const);
  const participants = [
    { type: "DIGITAL_EMPLOYEE", id: "e" },
    { type: "AGENT", id: "gone" },
  ];
  const [group] = conversationMentionGroups(
    { id: "a" },
    { participants, unavailableParticipantIds: ["gone"] },
    [{ type: "AGENT", label: "", values }],
  );
  expect(group?.values.map(({ name }) => name)).toEqual(["Corvane", "e"]);
});

test("a message that was sent again is hidden only after its original", () => {
  const original = { kind: "user-message", text: "Go" };
  const echo = { kind: "user-message", messageId: "workbench:resend:1", text: "<context>x</context>\n\nGo" };
  const followUp = { kind: "user-message", messageId: "workbench:followup:1", text: "And then?" };
  const items = [echo, original, echo, followUp];
  expect(hideWrappedUserMessageEchoes(items)).toEqual([echo, original, followUp]);
});
