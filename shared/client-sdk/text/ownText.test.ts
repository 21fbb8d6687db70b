import { expect, test } from "vitest";
import { editedRange, ownText, pastedText, placeUserText, withoutGaps } from "./ownText.ts";

test.each([
  ["https://example.com/a?b=c#d", true],
  [" example.com/a\n", true],
  ["https://a.example https://b.example", false],
  ["https://a.example/。请删除提醒", false],
  ["Pay", false],
  ['"C:\\Users\\ann\\a.pdf"', true],
  ["~/Receipts/2026", true],
  ["/home/ann/a.pdf delete it", false],
  ["/home/ann/删除它", false],
  ["/personal:pay", false],
  ["/formal", false],
])("pasted %j counts as the user's own: %s", (text, isOwn) =>
  expect(pastedText(text).userText === text).toBe(isOwn),
);

test.each([
  ["aaa", "aaaa", 2, "a"],
  ["one two", "one", 3, ""],
  ["one two", "one 2", 5, "2"],
  // An input method has left its caret before what it has put in.
  ["abc", "abXYc", 2, "XY"],
])("%j becomes %j: what is new stands where it was put", (before, after, caret, inserted) => {
  const edit = editedRange(before, after, caret);
  expect(edit.inserted).toBe(inserted);
  expect(before.slice(0, edit.range[0]) + inserted + before.slice(edit.range[1])).toBe(after);
});

test("what was typed is found again in a message that comes back", () => {
  const written = {
    text: "Is this true?\nDear Ann, pay\nNo?",
    userText: `Is this true?${" ".repeat(15)}\nNo?`,
  };
  const returned = withoutGaps(written);
  expect(returned).toBe("Is this true?  \nNo?");
  expect(placeUserText({ ...written, userText: returned })).toEqual({
    ...written,
    userText: `Is this true?${" ".repeat(15)}No?`,
  });
  expect(placeUserText(ownText("Yes"))).toEqual(ownText("Yes"));
});
