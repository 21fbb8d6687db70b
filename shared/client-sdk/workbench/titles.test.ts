/*
 * Pins down where a provisional title is cut and which generated titles are refused. The table
 * runs both refusal checks on each row, because one match is enough to refuse a title.
 */
import { expect, test } from "vitest";
import {
  isGeneratedTaskTitleConversationalReply,
  isGeneratedTaskTitleMetaInstruction,
  provisionalWorkbenchSessionTitle,
} from "./titles.ts";

test("until a better one comes, the title is how the prompt begins", () => {
  const link = "[@小明](mention://agent/0198a1b2-0000-7000-8000-000000000001)";
  expect(provisionalWorkbenchSessionTitle(`\n ${link}  整理 周报\n并发送`)).toBe("@小明 整理 周报");
  // An emoji is two UTF-16 units but one code point, so 51 of them are one over the limit of 50
  // and none is split.
  expect(provisionalWorkbenchSessionTitle("😀".repeat(51))).toBe(`${"😀".repeat(50)}…`);
  expect(provisionalWorkbenchSessionTitle(" ", ["a.pdf", "b.pdf"])).toBe("a.pdf、b.pdf");
  expect(provisionalWorkbenchSessionTitle("")).not.toBe("");
});

// “我会议纪要的整理” passes because “我会” counts as a reply only before “帮” or “为”.
test.each([
  ["好的，我来整理周报", "整理周报", true],
  ["Sure, here is the report", "write a report", true],
  ["请提供更多信息", "周报", true],
  ["根据用户消息生成的标题", "整理周报", true],
  ["A concise title for the chat", "write a report", true],
  ["会话标题的字体", "会话标题太小", false],
  ["以下是重点", "解释“以下是重点”", false],
  // The prompt is a later one, and shares no word with the title.
  ["为文章生成标题", "继续", false],
  ["这是什么植物", "继续", false],
  ["我会议纪要的整理", "继续", false],
  ["Hello World in C", "go on", false],
])("%j for %j: no title is %j", (title, prompt, isNone) => {
  const tests = [isGeneratedTaskTitleMetaInstruction, isGeneratedTaskTitleConversationalReply];
  expect(tests.some((isNoTitle) => isNoTitle(title, prompt))).toBe(isNone);
});
