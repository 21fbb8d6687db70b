import { expect, test } from "vitest";
import {
  isGeneratedTaskTitleConversationalReply,
  isGeneratedTaskTitleMetaInstruction,
  provisionalWorkbenchSessionTitle,
} from "./titles.ts";

test("until a better one comes, the title is how the prompt begins", () => {
  const link = "[@小明](mention://agent/0198a1b2-0000-7000-8000-000000000001)";
  expect(provisionalWorkbenchSessionTitle(`\n ${link}  整理 周报\n并发送`)).toBe("@小明 整理 周报");
  expect(provisionalWorkbenchSessionTitle("😀".repeat(51))).toBe(`${"😀".repeat(50)}…`);
  expect(provisionalWorkbenchSessionTitle(" ", ["a.pdf", "b.pdf"])).toBe("a.pdf、b.pdf");
  expect(provisionalWorkbenchSessionTitle("")).not.toBe("");
});

test.each([
  ["好的，我来整理周报", "整理周报", true],
  ["Sure, here is the report", "write a report", true],
  ["请提供更多信息", "周报", true],
  ["根据内容生成的标题", "整理周报", true],
  ["Generate a short title", "write a report", true],
  ["为文章生成标题", "给文章起个标题", false],
  ["这是什么植物", "这是什么植物？", false],
  ["Hello World in C", "write hello world in C", false],
  ["了解量子计算", "量子计算是什么", false],
  ["整理周报", "整理周报", false],
])("%j for %j: no title is %j", (title, prompt, isNone) => {
  const tests = [isGeneratedTaskTitleMetaInstruction, isGeneratedTaskTitleConversationalReply];
  expect(tests.some((isNoTitle) => isNoTitle(title, prompt))).toBe(isNone);
});
