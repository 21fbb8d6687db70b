/*
 * Evaluates each snippet before and after its rewriting in ASCII, because an escape in the wrong
 * place changes a value without breaking the syntax.
 */
import { runInThisContext } from "node:vm";
import { expect, it } from "vitest";
import { asciiSource } from "./asciiSource.ts";

it.each([
  ["a string, a template and a name", '[((名) => `${名}—é`)("\\\\é😀"), "\\—"]'],
  [
    "a regular expression",
    String.raw`["、", "\\", "😀"].map((text) => [/^\、$/.test(text), /^[—😀]$/u.test(text)])`,
  ],
  ["a raw template", "String.raw`\\\\{0,7}密码\\—${1}\\\\—\\d`"],
])("writes %s in ASCII with the same value", (_, source) => {
  const written = asciiSource(source);
  expect(written).toMatch(/^[\0-\x7f]+$/);
  // The texts themselves differ, so only their values can be compared.
  expect(runInThisContext(written)).toEqual(runInThisContext(source));
});
