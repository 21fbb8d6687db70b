/*
 * Checks that a typed call to everybody becomes a mention in the form that is sent, in the words
 * of the reader's language.
 */
import type { ShownParticipant } from "@corvane/client-sdk/groupChats/views.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { withEverybodyMention, withTypedMentions } from "./roster.ts";

const people = ["Ann", "Bob", "Mia"].map(
  (label) => ({ label, type: "MEMBER", targetId: label }) as ShownParticipant,
);

// The count includes Ann, who is the viewer. Of two people only Bob is left, so the words stay
// plain text.
test.each([
  ["zh-CN", "请@所有人看一下", 3, "请[@所有人](mention://all/all)看一下"],
  ["en-US", "@Everyone, lunch?", 3, "[@everyone](mention://all/all), lunch?"],
  ["en-US", "@everyone else", 2, "@everyone else"],
] as const)("in %s, %j calls everybody of %i", (locale, typed, count, sent) => {
  const written = withTypedMentions(typed, people.slice(0, count), "Ann", createTranslator(locale));
  expect(withEverybodyMention(written)).toBe(sent);
});
