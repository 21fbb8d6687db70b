import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { contextMenuItems } from "./contextMenu.ts";

const page = {
  editable: false,
  canCut: false,
  canCopy: true,
  canPaste: true,
  canSelectAll: true,
  selectedText: "",
  linkUrl: "",
};

test.each([
  [{}, []],
  [{ selectedText: " \n" }, []],
  [{ selectedText: "text" }, ["复制"]],
  [{ editable: true, canCut: true, selectedText: "text" }, ["剪切", "复制", "粘贴", "全选"]],
  [{ linkUrl: "https://example.com/" }, ["打开链接", "复制链接地址"]],
  [
    { selectedText: "text", linkUrl: "https://example.com/" },
    ["复制", "separator", "打开链接", "复制链接地址"],
  ],
  [{ linkUrl: "https://user:secret@example.com/" }, []],
  [{ linkUrl: "mailto:a@example.com" }, []],
])("%j offers %j", (target, labels) => {
  const link = { open: vi.fn(), copy: vi.fn() };
  const items = contextMenuItems({ ...page, ...target }, createTranslator("zh-CN"), link);
  expect(items.map((item) => (item === "separator" ? item : item.label))).toEqual(labels);
});
