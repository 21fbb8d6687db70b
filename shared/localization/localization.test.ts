/*
 * Checks locale matching, message interpolation, the message catalogues and name search. The
 * functions run against small tables of input and expected output, while the catalogue tests walk
 * over the real messages and the `messages` folder on disk. Many checks filter for offenders and
 * expect an empty list, so a failure prints the entries at fault.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import {
  createTranslator,
  hasPinyinIndex,
  isSupportedLocale,
  matchLocale,
  nameMatchesQuery,
  toNameSearchKey,
} from "./index.ts";
import { holdsWords } from "./nameSearch.ts";
import { interpolate, KOREAN_PARTICLE } from "./messageFormat.ts";
import type { Message } from "./messages/define.ts";
import * as catalogues from "./messages/index.ts";

test("only the exact tags of the four locales are supported", () => {
  expect(["zh-CN", "zh", "zh-cn", "fr-FR", 1, undefined].filter(isSupportedLocale)).toEqual(["zh-CN"]);
});

// Only the part before the first hyphen is compared, whole and in lower case: "zh-Hant-TW" serves
// as "zh", but "jam" is not "ja". Without a match the default, zh-CN, is left.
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
  // The value ends in U+202E, which would turn around the text after it, so it must not reach the
  // result.
  expect(t("common.errorCode", { code: "HOST_GONE\u202e" })).toBe("Error code HOST_GONE");
});

test.each([
  [0, "No files in {a}"],
  [1, "1 file in {a}"],
  [1200, "1,200 files in {a}"],
])("the plural of %i is %j, and values are not interpreted", (count, text) => {
  // English puts 0 in the category "other", so the exact branch `=0` has to win over it. The
  // folder's value "{a}" must come out as it is, although a value named `a` exists.
  const message =
    "{count, plural, =0 {No files in {folder}} one {# file in {folder}} other {# files in {folder}}}";
  expect(interpolate(message, "en-US", { count, folder: "{a}", a: "wrong" })).toBe(text);
});

// 서 has no final consonant and takes 를 and 와; 록 and 울 have one and take 을 and 과. The 2 is read 이,
// without a final, hence 로. After the Latin "f" both forms stay.
test.each([
  ["보고서", "“보고서”를 2로, 보고서와"],
  ["회의록", "“회의록”을 2로, 회의록과"],
  ["서울", "“서울”을 2로, 서울과"],
  ["report.pdf", "“report.pdf”을(를) 2로, report.pdf과(와)"],
])("Korean particles fit what stands before them: %s", (name, text) => {
  expect(interpolate("“{name}”을(를) {count}(으)로, {name}과(와)", "ko-KR", { name, count: 2 })).toBe(text);
});

test("every Korean particle after a value is one that fits itself to it", () => {
  // Column 3 is Korean. Removing the particles that `fitParticles` can handle leaves only the
  // fixed ones to search for.
  const texts = Object.values<Readonly<Record<string, Message>>>(catalogues).flatMap((catalogue) =>
    Object.values(catalogue).map((message) => message[3].replace(KOREAN_PARTICLE, "")),
  );
  // The first half finds a bare particle after a value, as in "{name}을 "; if more Hangul follows,
  // it counts as the start of a word. The second finds pairs that cannot be fitted, such as
  // "#을(를)", which lacks a name in braces.
  const isFixed = /\}["'”’]*(?:[을를이가은는과와]|으?로)(?![가-힣])|[}#"'”’][가-힣]?\([를가는와과으이]\)/;
  expect(texts.filter((text) => isFixed.test(text))).toEqual([]);
});

test("every catalogue is registered, in order", () => {
  const folder = new URL("./messages/", import.meta.url);
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map((file) => file.replaceAll("\\", "/"))
    .filter((file) => file.endsWith(".ts") && !/^(define|index)\.ts$/.test(file));
  const registered = readFileSync(new URL("index.ts", folder), "utf8").match(/(?<=from "\.\/)[^"]+/g);
  // The order counts too: imports in the index must follow the sorted paths, and a file missing
  // from it fails here.
  expect(registered).toEqual(files.toSorted());
});

test("each key is defined once, with the same placeholders in all four languages", () => {
  const entries = Object.values<Readonly<Record<string, Message>>>(catalogues).flatMap((catalogue) =>
    Object.entries(catalogue),
  );
  const keys = entries.map(([key]) => key).toSorted();
  // Sorting brings equal keys together. In `messageTable` the later of two would silently replace
  // the earlier.
  expect(keys.filter((key, index) => key === keys[index - 1])).toEqual([]);

  // The first lookbehind skips a plural branch of a single word: in "one {file}", "file" is text,
  // not a placeholder. Names are deduplicated and sorted, so languages may repeat or reorder them.
  const placeholders = (text: string) =>
    [...new Set(text.match(/(?<!plural,.*(?:=\d+|one|other) \{)(?<=\{)\w+(?=\}|, plural)/g))].sort().join();
  expect(entries.filter(([, texts]) => new Set(texts.map(placeholders)).size > 1)).toEqual([]);
});

test("Han characters become pinyin initials, all others stay", () => {
  expect(hasPinyinIndex()).toBe(true);
  expect(["王小明", "Alice 王", "Ann-2", ""].map(toNameSearchKey)).toEqual(["wxm", "Alice w", "Ann-2", ""]);
});

// Initials must follow the order of the name: "xm" finds 小明, "xw" nothing. In a text of over 200
// characters the four initials "jsfa" still count, but the two of "js" do not.
test("names are found by a part of them or by pinyin initials, long texts not by chance", () => {
  const found = [
    ["王小明 alice", "小明"],
    ["王小明 alice", "xm"],
    ["王小明 alice", "王xm a"],
    ["违约金由宏远制造承担", "宏远制造 违约金"],
    [`${"。".repeat(200)}技术方案`, "jsfa"],
    ["josé garcía", "jose"],
    ["große straße", "strasse gros"],
  ];
  const missed = [
    ["王小明 alice", "xw"],
    ["王小明 alice", "明x"],
    ["王小明 alice", "王小明 bob"],
    [`${"。".repeat(200)}技术方案`, "js"],
  ];
  expect(found.filter(([text = "", query = ""]) => !nameMatchesQuery(text, query))).toEqual([]);
  expect(missed.filter(([text = "", query = ""]) => nameMatchesQuery(text, query))).toEqual([]);
});

test("lists are searched by words in any order and case, with or without accents", () => {
  const found = ["übersicht", "2026 MÜLLER", "muller  übers", "上海 合同", "Ё"];
  const text = "Übersicht Verträge Müller 2026 · 合同（上海） · Ёлка";
  expect(found.filter((query) => !holdsWords(text, query))).toEqual([]);
  expect(holdsWords(text, "Müller 2027")).toBe(false);
  // NFD splits Hangul syllables, "が" and "ü" into parts, yet the composed query has to match.
  expect(holdsWords("계획 がん Zürich.pdf".normalize("NFD"), "zürich がん 계획")).toBe(true);
  const plans = ["Our plan B", "b2: a plan", "The plan of a job", "方案B plan"];
  // "b" must begin a word, as in "b2", or follow Han characters, as in "方案B"; the one inside "job"
  // does not count.
  expect(plans.filter((plan) => holdsWords(plan, "b plan"))).toEqual([plans[0], plans[1], plans[3]]);
});
