/*
 * Checks which messages from a phone become one turn and what the joined turn says. The table
 * gives `collect` arrival times counted from zero, so the expected `until` equals the window that
 * the first message has chosen. `joinMessages` is called directly, with no arrival times involved.
 */
import { expect, test } from "vitest";
import { collect, joinMessages } from "./collecting.ts";

const said = (receivedAt: number, text: string, files = 0) => ({
  receivedAt,
  text,
  files: Array.from({ length: files }, () => "f"),
});

// The window's end is exclusive: a word at 11,000 still joins the picture, one at 12,000 doesn't.
// In the last row files count against `most`: 2 + 2 fit into five, the third pair would make six,
// so only one message joins.
test.each([
  ["an order", [said(0, "Plan a trip")], 0, 2500],
  [
    "what it refers to, and more about it",
    [said(0, "Add up"), said(900, "", 2), said(1800, "也按月")],
    2,
    2500,
  ],
  ["its correction", [said(0, "Write to Zhao"), said(900, "No, to Meier!")], 1, 2500],
  ["another order", [said(0, "Plan a trip"), said(900, "What is the time?")], 0, 2500],
  ["files without a word", [said(0, "", 1), said(3000, "", 1)], 1, 12_000],
  ["the word on them, and a straggler", [said(0, "", 1), said(3000, "Add up"), said(4000, "", 1)], 2, 12_000],
  ["a word that comes late", [said(0, "", 1), said(11_000, "Add up")], 1, 12_000],
  ["a word that comes too late", [said(0, "", 1), said(12_000, "Add up")], 0, 12_000],
  ["files and something else", [said(0, "", 1), said(3000, "新任务：订酒店")], 0, 12_000],
  ["more than has room", [said(0, "", 2), said(100, "", 2), said(200, "", 2)], 1, 12_000],
])("a phone's messages belong together: %s", (_name, [first, ...later], joined, until) => {
  expect(first && collect(first, later, { most: 5 })).toEqual({ joined, until });
});

test("a letter that answers a question stays one beside its pictures; of several texts each keeps its quotation", () => {
  const [picture, letter] = ["", "b"].map((text) => ({ text, userText: text }));
  const about = { text: "Also this", userText: "Also this", quoted: "Noon" };
  if (!picture || !letter) throw new Error("none");
  // The picture has neither text nor quotation and is filtered out, which leaves the letter as a
  // single message with nothing added.
  expect(joinMessages([picture, letter])).toEqual({ ...letter, quoted: undefined });
  expect(joinMessages([letter, about])).toEqual({
    text: "b\n> Noon\n\nAlso this",
    userText: "b\nAlso this",
    quoted: undefined,
  });
});
