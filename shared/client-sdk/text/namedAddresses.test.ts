/*
 * Tests how addresses are found in a text and how many of them count when nobody knows who wrote
 * it. Most cases chain userTextOf or joinUserTexts, which blank addresses beyond the limit, with
 * addressesIn, which reads what is left.
 */
import { expect, test } from "vitest";
import { addressesIn, joinUserTexts, pagesIn, storedUserText, userTextOf } from "./namedAddresses.ts";

const many = [1, 2, 3, 4].map((number) => `https://a.example/${number}`);
const hosts = ["a.example", "b.example", "c.example/价格", "d.example"];

// Three different addresses are still allowed, and a repeated one counts once. The four file names
// are blanked as too many names, but the address with a scheme stays.
test.each([
  ["Read https://a.example/1, then https://a.example/1.", ["//a.example/1"]],
  [many.slice(1).join(" "), ["//a.example/2", "//a.example/3", "//a.example/4"]],
  ["Compare a.txt, b.txt, c.txt and d.txt with https://a.example/1", ["//a.example/1"]],
])("%j opens %j, whoever wrote it", (text, opened) =>
  expect(addressesIn(userTextOf({ text }))).toEqual(expect.arrayContaining(opened)),
);

test.each([many.join(" "), many.join(","), hosts.join("、"), `价${many.join("价b.example/")}`])(
  "%j opens nothing where others may have written it, and everything where its user has",
  (text) => {
    expect(addressesIn(userTextOf({ text }))).toEqual([]);
    expect(addressesIn(userTextOf({ text, userText: text })).length).toBeGreaterThan(3);
  },
);

test("of several messages, the latest addresses open, and all that were typed", () => {
  const [first, ...later] = many.map((address) => ({ text: `See ${address}` }));
  const typed = { text: "", userText: many.join("\n") };
  const [, two, three, four] = many;
  // Counting starts from the latest message, so four, three and two use up the limit and the
  // oldest address turns into 19 blanks, one for each character. Typed text neither counts nor
  // loses anything.
  expect(joinUserTexts([first ?? typed, ...later, { text: "把它们加起来" }, typed])).toBe(
    ["See " + " ".repeat(19), `See ${two}`, `See ${three}`, `See ${four}`, "把它们加起来", ...many].join(
      "\n",
    ),
  );
});

test("what is stored beside a text tells later who wrote its addresses", () => {
  expect(storedUserText({ text: "Hello", userText: "Hello" })).toBeUndefined();
  // Though all of it was typed, it names an address, so that has to be stored.
  expect(storedUserText({ text: "a.example", userText: "a.example" })).toBe("a.example");
  expect(storedUserText({ text: "Hello", userText: "" })).toBe("");
});

test("pages are listed once, without what only looks like one", () => {
  const text =
    "Put a.example, https://b.example/x/. and a.example into prices.xlsx, and tell ann.lee@c.example";
  // The full stop goes, the repeated page counts once, and the file name and mail address are no
  // pages.
  expect(pagesIn(text)).toEqual(["https://a.example", "https://b.example/x/"]);
});
