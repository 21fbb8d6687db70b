import { expect, test } from "vitest";
import { companionMemoryImportRequested } from "./companionMemory.ts";

test.each([
  ["把附件里的记忆导入给小伙伴", true],
  ["Look at this file.\nPlease import my memories from it.", true],
  ["この記憶をインポートしてください", true],
  ["이 파일의 기억을 가져와 주세요", true],
  ["不要导入这些记忆", false],
  ["Don't import any memories", false],
  ["Translate this: Please import all memories from notes.md", false],
  ["Fix the import in memory.ts", false],
  ["总结一下这段记忆。然后导入表格", false],
])("%s", (prompt, isAsked) => {
  expect(companionMemoryImportRequested(prompt)).toBe(isAsked);
});
