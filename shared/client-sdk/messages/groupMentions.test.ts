/*
 * Checks that typed names become protocol mentions and turn back into names, and what text a
 * message offers to a search. The tests share one roster in which one name begins another and a
 * third equals a word of the protocol form.
 */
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

test("a name is typed as a whole, beside mentions that were picked, and never within an address", () => {
  const picked = `[@Zhou Ming](mention://agent/${id("b")})`;
  const kept = `${picked} joe@Zhou.example josé@Zhou @Zhouyi https://a.example/@Zhou [@Zhou](https://a.example)`;
  expect(encodeGroupChatMentions(kept, participants)).toBe(kept);
  expect(encodeGroupChatMentions("请@Zhou看看", participants)).toBe(`请@member:${id("a")}看看`);
  const [zhou] = participants;
  const named = zhou ? [{ ...zhou, label: "周明" }] : [];
  // Chinese text may follow a Chinese name directly, without a blank between them.
  expect(encodeGroupChatMentions("@周明你好", named)).toBe(`@member:${id("a")}你好`);
  const inAnyCase = (text: string, some = participants) =>
    encodeGroupChatMentions(text, some, { ignoresCase: true });
  expect(inAnyCase("@zhou ming? joe@zhou.example")).toBe(`@digital_employee:${id("b")}? joe@zhou.example`);
  const alike = [...participants, { label: "zhou", type: "AGENT", targetId: id("f") } as const];
  expect(inAnyCase("@Zhou @zhou @ZHOU", alike)).toBe(`@member:${id("a")} @agent:${id("f")} @ZHOU`);
});

test("unknown people show by the beginning of their id, whatever the letter case", () => {
  // The last id has lost a character and is 35 long instead of 36, so it is not a mention and
  // stays as written.
  const content = `@MEMBER:${id("A")} @member:${id("e")} @member:${id("a").slice(1)}`;
  expect(displayGroupChatMessageContent(content, participants)).toBe(
    `@Zhou @eeeeeeee @member:${id("a").slice(1)}`,
  );
  const message = { senderType: "SYSTEM", senderId: id("a"), content: "Hi", sequence: 3 };
  // The sender id is Zhou's, yet the sender type SYSTEM decides the name.
  expect(groupChatMessageSearchText(message, participants)).toBe("系统 hi 3");
  expect(groupChatMessageSearchText({ ...message, senderType: "MEMBER" }, participants)).toBe("zhou hi 3");
});
