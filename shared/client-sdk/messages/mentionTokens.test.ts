/*
 * Checks how plain names become mention tokens, how tokens are found again and what a message says
 * without them. The naming cases use two agents, one of whose names begins the other.
 */
import { expect, test } from "vitest";
import {
  findMentionTokens,
  mentionToken,
  upgradePlainMentions,
  withoutMentionTokens,
} from "./mentionTokens.ts";

const values = [
  { id: "1", name: "Ann", type: "AGENT" },
  { id: "2", name: "Ann Lee", type: "AGENT" },
] as const;
const [ann, annLee] = values.map(mentionToken);

test.each([
  ["@Ann Lee, hello", `${annLee}, hello`],
  ["**@Ann Lee**", `**${annLee}**`],
  ["请@Ann。", `请${ann}。`],
  ["@Annx joe@Ann", "@Annx joe@Ann"],
  [`${annLee} [@Team @Ann x](mention://squad/3)`, `${annLee} [@Team @Ann x](mention://squad/3)`],
])("%s", (text, upgraded) => {
  expect(upgradePlainMentions(text, [{ label: "Agents", type: "AGENT", values }])).toBe(upgraded);
});

test("a name cannot redirect its token", () => {
  // Unchanged, the "]" would end the link early and let the name bring its own target.
  // mentionToken puts a blank in its place, so one token with id 1 is found.
  const token = mentionToken({ id: "1", name: "x](mention://agent/evil) [@y", type: "AGENT" });
  expect(findMentionTokens(token).map(({ mention }) => mention.id)).toEqual(["1"]);
});

test("a text full of half mentions is searched in time", () => {
  // These are 400,000 characters of beginnings that do not close; the length limits in the token
  // pattern bound the work at each.
  expect(findMentionTokens(`${ann}${"[@".repeat(200_000)}`)).toHaveLength(1);
});

test.each([
  ["@A\n\tMon\tTue\nAnn\t1\t2", "\tMon\tTue\nAnn\t1\t2"],
  [" @A  sum up ", "sum up"],
  ["@A sum up\n  and send", "sum up\n  and send"],
  [" @A ", ""],
])("the text that %j addresses to somebody is %j", (message, text) => {
  expect(withoutMentionTokens(message.replace("@A", "[@A](mention://agent/1)"))).toBe(text);
});
