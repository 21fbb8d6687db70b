import { expect, test } from "vitest";
import {
  displayGroupChatMessageContent,
  encodeGroupChatMentions,
  groupChatMessageSearchText,
  type MentionableParticipant,
} from "./groupMentions.ts";

const id = (digit: string) => `${digit.repeat(8)}-0000-4000-8000-000000000000`;
const participants: readonly MentionableParticipant[] = [
  { label: "Zhou", type: "MEMBER", targetId: id("a") },
  { label: "Zhou Ming", type: "DIGITAL_EMPLOYEE", targetId: id("b") },
  // Called like a part of somebody else's mention.
  { label: "member", type: "AGENT", targetId: id("c") },
  { label: "", type: "AGENT", targetId: id("d") },
];

test("the longest name wins, and no name reaches into a mention", () => {
  const written = "@Zhou Ming and @Zhou, ask @member. joe@example.com";
  const encoded = encodeGroupChatMentions(written, participants);
  expect(encoded).toBe(
    `@digital_employee:${id("b")} and @member:${id("a")}, ask @agent:${id("c")}. joe@example.com`,
  );
  expect(encodeGroupChatMentions(encoded, participants)).toBe(encoded);
  expect(displayGroupChatMessageContent(encoded, participants)).toBe(written);
});

test("unknown people show by the beginning of their id, whatever the letter case", () => {
  const content = `@MEMBER:${id("A")} @member:${id("e")} @member:${id("a").slice(1)}`;
  expect(displayGroupChatMessageContent(content, participants)).toBe(
    `@Zhou @eeeeeeee @member:${id("a").slice(1)}`,
  );
  const message = { senderType: "SYSTEM", senderId: id("a"), content: "Hi", sequence: 3 };
  expect(groupChatMessageSearchText(message, participants)).toBe("系统 hi 3");
  expect(groupChatMessageSearchText({ ...message, senderType: "MEMBER" }, participants)).toBe("zhou hi 3");
});
