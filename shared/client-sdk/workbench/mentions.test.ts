import { expect, test } from "vitest";
import { hasExplicitWorkbenchDelegate, parseWorkbenchExecutableMentions } from "./mentions.ts";

test("a prompt names its delegate by a link", () => {
  expect(hasExplicitWorkbenchDelegate("ask [Jo](Mention://Squad/1) now")).toBe(true);
  for (const prompt of [
    "(mention://squad/1)",
    "[Jo](mention://squad/)",
    "[Jo](mention://squad/1",
    "[Jo](mention://member/1)",
  ]) {
    expect(hasExplicitWorkbenchDelegate(prompt)).toBe(false);
  }
});

test("a link that is never closed does not swallow a later mention", () => {
  const prompt = `[Jo](mention://agent/${"x".repeat(200)} and [Al](mention://agent/A1)`;
  expect(parseWorkbenchExecutableMentions(prompt)).toEqual([{ type: "AGENT", id: "a1" }]);
});
