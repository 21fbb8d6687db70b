/*
 * Checks how `readContent` turns a message's raw JSON into plain text and a list of file
 * references, each one a JSON array of message id, key, kind and name. The first test covers rich
 * text together with mentions, the table covers messages whose content holds only keys and names
 * of files.
 */
import { expect, test } from "vitest";
import { readContent } from "./feishuContent.ts";

const text = (words: string) => ({ tag: "text", text: words });

test("a formatted message keeps its links' addresses, its empty lines and the people whom it names", () => {
  const content = [
    [text("Compare "), { tag: "a", text: "Prices 2026", href: "https://a.example/p?x=1" }, text(" with")],
    [{ tag: "a", text: "https://b.example", href: "https://b.example/" }],
    [],
    [{ tag: "img", image_key: "i1" }],
    [text("    and ask "), { tag: "at", user_id: "@_user_1", user_name: "" }],
  ];
  const mentions = [{ key: "@_user_1", name: "Lin" }];
  expect(readContent("m", "post", JSON.stringify({ title: "", content }), mentions)).toEqual({
    text: "Compare Prices 2026 (https://a.example/p?x=1) with\nhttps://b.example\n\n    and ask @Lin",
    files: ['["m","i1","image","image.png"]'],
  });
  expect(readContent("m", "text", '{"text":"@_user_1 and @_user_2"}', mentions).text).toBe(
    "@Lin and @_user_2",
  );
});

test.each([
  ["audio", { file_key: "f1", duration: 2000 }, ['["m","f1","file","voice.ogg"]']],
  ["media", { file_key: "f1", image_key: "i1", file_name: "a.mp4" }, ['["m","f1","file","a.mp4"]']],
  ["sticker", { file_key: "f1" }, []],
  ["folder", { file_key: "f1", file_name: "Plans" }, []],
])("what the service gives of a message's file: %s", (type, content, files) => {
  expect(readContent("m", type, JSON.stringify(content), undefined)).toEqual({ text: "", files });
});
