import { expect, test } from "vitest";
import { refusesMemory } from "./refusal.ts";

test.each([
  "Summarise mail.txt, but don't remember anything of it",
  "Sum it up, but remember nothing of it",
  "Read it without keeping any notes",
  "Read this and forget it afterwards",
  "总结这封邮件，但不要记住任何内容",
  "看完就忘掉",
  "別把它記下來",
  "このメールを要約して、でも何も覚えないで",
  "記録は残さずに読んで",
  "이 메일을 요약해 줘. 아무것도 기억하지 마",
  "Don't keep any of this",
  "No, don't save it anywhere",
  "No notes on this please",
  "I don't want my name and salary saved",
  "Don't, under any circumstances, save this",
  "这些都不要保留",
  "保存はしないでください",
  "메모하지 마세요",
])("%j is a refusal", (text) => expect(refusesMemory(text)).toBe(true));

test.each([
  "Summarise mail.txt and save it as notes.md",
  "Don't forget the chart",
  "Remember that I don't keep paper invoices",
  "这个文件不存在，请重新生成",
  "记住：我不吃肉",
  "別忘了图表",
  "この表を保存して",
  "표를 저장해 줘",
  "No, keep it short",
  "No keep it short",
  "Don't use a table, just keep the text",
  "That's not right, save it as a list",
  "I don't need a chart and you can keep the headings",
  "不，保留原来的标题",
  "不用表格，保存成文档",
  "短く保存して、表は要らない",
  "짧게 저장해 주세요, 표는 필요 없어요",
])("%j is none", (text) => expect(refusesMemory(text)).toBe(false));
