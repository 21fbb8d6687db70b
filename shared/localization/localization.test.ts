import { readdirSync } from "node:fs";
import { expect, test } from "vitest";
import {
  createTranslator,
  hasPinyinIndex,
  isSupportedLocale,
  matchLocale,
  nameMatchesQuery,
  toNameSearchKey,
} from "./index.ts";
import { messages } from "./messages/index.ts";

test("only the exact tags of the four locales are supported", () => {
  expect(["zh-CN", "zh", "zh-cn", "fr-FR", 1, undefined].filter(isSupportedLocale)).toEqual(["zh-CN"]);
});

test.each([
  [["fr-FR", "ko", "en-GB"], "ko-KR"],
  [["zh-Hant-TW", "en-US"], "zh-CN"],
  [["EN-gb"], "en-US"],
  [["jam-JM", "fr"], "zh-CN"],
  [[], "zh-CN"],
])("the preferred languages %j give %s", (preferred, locale) => {
  expect(matchLocale(preferred)).toBe(locale);
});

test("a translator fills the placeholders of its own language", () => {
  const t = createTranslator("en-US");
  expect(t("common.errorCode", { code: "HOST_GONE" })).toBe("Error code HOST_GONE");
});

test("every area's keys are in the catalogue once, with the same placeholders in all four languages", async () => {
  const folder = new URL("./messages/", import.meta.url);
  const areas = readdirSync(folder).filter((file) => !/^(define|index)\.ts$/.test(file));
  const keys = await Promise.all(
    areas.map(async (file) => {
      const area = (await import(new URL(file, folder).href)) as Record<string, object>;
      return Object.values(area).flatMap(Object.keys);
    }),
  );
  expect(keys.flat().sort()).toEqual(Object.keys(messages).sort());

  const placeholders = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort().join();
  const uneven = Object.entries(messages).filter(([, texts]) => new Set(texts.map(placeholders)).size > 1);
  expect(uneven).toEqual([]);
});

test("Han characters become pinyin initials, all others stay", () => {
  expect(hasPinyinIndex).toBe(true);
  expect(["王小明", "Alice 王", "Ann-2", ""].map(toNameSearchKey)).toEqual(["wxm", "Alice w", "Ann-2", ""]);
});

test("names are found by a part of them or by pinyin initials, long texts not by chance", () => {
  const found = [
    ["王小明 alice", "小明"],
    ["王小明 alice", "xm"],
    ["王小明 alice", "王xm a"],
    [`${"。".repeat(200)}技术方案`, "jsfa"],
  ];
  const missed = [
    ["王小明 alice", "xw"],
    ["王小明 alice", "明x"],
    [`${"。".repeat(200)}技术方案`, "js"],
  ];
  expect(found.filter(([text = "", query = ""]) => !nameMatchesQuery(text, query))).toEqual([]);
  expect(missed.filter(([text = "", query = ""]) => nameMatchesQuery(text, query))).toEqual([]);
});
