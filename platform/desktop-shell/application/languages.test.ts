/*
 * Checks how POSIX locale variables turn into language tags: LC_ALL outranks LC_MESSAGES and LANG,
 * LANGUAGE comes ahead of the locale's own tag, duplicates collapse, and an unusable locale yields
 * none.
 */
import { expect, test } from "vitest";
import { posixLanguages } from "./languages.ts";

test.for([
  [{ LANG: "zh_CN.UTF-8" }, ["zh-CN"]],
  [{ LANG: "en_US.UTF-8", LC_MESSAGES: "ja_JP", LC_ALL: "ko_KR.UTF-8" }, ["ko-KR"]],
  [{ LANG: "de_AT@euro", LANGUAGE: "zh_CN:en:de_AT" }, ["zh-CN", "en", "de-AT"]],
  // This locale disables localization, regardless of the language list.
  [{ LANG: "C.UTF-8", LANGUAGE: "zh_CN" }, []],
  [{ LANG: "", LC_ALL: "" }, []],
  [{ LANG: "not a locale!" }, []],
] as const)("%o speaks %o", ([environment, languages]) => {
  expect(posixLanguages(environment)).toEqual(languages);
});
