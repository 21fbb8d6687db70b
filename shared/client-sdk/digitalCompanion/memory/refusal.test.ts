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
])("%j is none", (text) => expect(refusesMemory(text)).toBe(false));
