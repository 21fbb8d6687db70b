import { expect, test } from "vitest";
import { askedParts } from "./askedParts.ts";
import { queryTerms } from "./terms.ts";

const wordsOf = (count: number) => Array.from({ length: count }, (_, index) => `word${index}`).join(" ");

const QUESTION = "Does your warranty of 12.05.2026 cover a\nleaking seal?";

test.each([
  ["above a quoted mail", `${QUESTION}\n\n${wordsOf(400)}`],
  [
    "within a letter that names a page",
    `How are you? See https://a.example/b?page=2 ${wordsOf(90)}. ${QUESTION} Thanks. ${wordsOf(90)}`,
  ],
  ["at the end of a book", `${wordsOf(60_000)}. ${QUESTION}`],
])("a question %s is looked up by itself, and so is how the text begins", (_, text) => {
  const parts = askedParts(text);
  expect(parts[0]).toEqual(expect.arrayContaining(queryTerms(QUESTION)));
  expect(parts[0]?.length).toBeLessThan(10);
  expect(parts[1]).toEqual(queryTerms(text.slice(0, 1000)).slice(0, 24));
  // However long it is, other searches don't wait for it.
  expect(parts.flat().length).toBeLessThan(700);
});

test("a question is looked up behind lines that no mark ends", () => {
  const question = "does your warranty cover a leaking seal?";
  const mail = `hi ann\n${wordsOf(40).replaceAll(/(?<=[05]) /g, "\n")}\n${question}\nthanks`;
  expect(askedParts(mail)[0]).toEqual(expect.arrayContaining(queryTerms(question)));
});

test("a Japanese letter's question is found without a mark", () => {
  const question = "水漏れは保証の対象になりますか。";
  const letter = `お世話になっております。先日ポンプを購入しました。${question}どうぞよろしくお願いいたします。`;
  expect(askedParts(letter)[0]).toEqual(queryTerms(question));
});

test("all of a letter without a question mark is looked up, and a short question as it is", () => {
  const letter = wordsOf(300);
  expect(new Set(askedParts(letter).flat())).toEqual(new Set(queryTerms(letter)));
  expect(askedParts(QUESTION)).toEqual([queryTerms(QUESTION)]);
  expect(askedParts("?")).toEqual([]);
});
