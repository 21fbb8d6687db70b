import { expect, test } from "vitest";
import { joinUserTexts, unaskedAddresses } from "./namedAddresses.ts";

const many = [1, 2, 3, 4].map((number) => `https://a.example/${number}`);

test.each([
  ["Read https://a.example/1, then https://a.example/1.", ["//a.example/1"]],
  [many.slice(1).join(" "), ["//a.example/2", "//a.example/3", "//a.example/4"]],
  [many.join(" "), []],
  [many.join(","), []],
  ["Compare a.txt, b.txt, c.txt and d.txt with https://a.example/1", ["//a.example/1"]],
])("%j opens %j", (text, opened) => expect(unaskedAddresses(text)).toEqual(expect.arrayContaining(opened)));

test("of several messages, the latest addresses open", () => {
  const joined = joinUserTexts([...many.map((address) => `See ${address}`), undefined, "Now sum up"]);
  expect(joined).toBe(`See  \nSee ${many[1]}\nSee ${many[2]}\nSee ${many[3]}\nNow sum up`);
  expect(unaskedAddresses(many.join(" "))).toEqual([]);
});
