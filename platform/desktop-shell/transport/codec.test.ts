/*
 * Checks that values survive encoding and decoding unchanged, that long texts and large buffers
 * travel where they should, and that values without a faithful form are refused. Most tests go
 * through `roundTrip`, which plays both sides in one process; the others look at the text and
 * parts in between.
 */
import { isDeepStrictEqual } from "node:util";
import { expect, test } from "vitest";
import { asciiJson } from "./asciiText.ts";
import { decode, encode, encodeAnswer, encodeRequest, longStrings } from "./codec.ts";

/**
 * Above the 32 KiB limit for inline bytes, so it becomes a part, while short views of it stay in
 * the text.
 */
const large = new Uint8Array(100_000).fill(3);

function roundTrip(value: unknown): unknown {
  const { text, parts } = encode(value);
  // Each part is copied into memory of its own, as `finish` requires of parts that arrived.
  return decode(text).finish(parts.map((part) => new Uint8Array(part)));
}

test.each([
  ["absent", undefined],
  ["null", null],
  ["a plain record", { text: "页\n~", count: 1.5, list: [true, {}, []] }],
  ["keys without a value, in their places", { first: undefined, second: null, third: [undefined] }],
  ["numbers that JSON lacks", [Number.NaN, Infinity, -Infinity, -0]],
  ["dates", [new Date(5), new Date(Number.NaN)]],
  ["bytes, also within a larger buffer", { small: large.subarray(2, 5), all: large, raw: large.buffer }],
  ["a key named __proto__", JSON.parse(`{ "__proto__": { "inner": null }, "a": 1 }`)],
])("%s arrives as it was", (_, value) => {
  expect(roundTrip(value)).toStrictEqual(value);
});

test("only a request with very much text sends its long strings beside the message", () => {
  const [long, broken] = ["\ufeff页".repeat(50_000), "\ud800".repeat(50_000)];
  // 100,000 units of text are long, but below the 512 Ki at which strings leave the message.
  expect(encodeRequest({ long }).parts).toEqual([]);
  const upload = { files: [{ name: "a", content: "A".repeat(9_000_000) }], long, broken, large };
  expect(encode(upload).parts).toHaveLength(1);
  const { text, parts } = encodeRequest(upload);
  // The parts are `content`, `long` and `large`. `broken` stays in the text, since its lone
  // surrogates would not survive decoding.
  expect(parts).toHaveLength(3);
  const arrived = parts.map((part) => {
    const bytes = new Uint8Array(part.byteLength);
    // Text parts are read in pieces. An even piece size keeps each two-byte unit whole.
    for (let start = 0; start < bytes.length; start += 65_536)
      bytes.set(part.subarray(start, start + 65_536), start);
    return bytes;
  });
  expect(isDeepStrictEqual(decode(text).finish(arrived), upload)).toBe(true);
});

test("an answer does not send back the long texts of its request", () => {
  const [title, body] = ["x".repeat(40_000), "\ud800页".repeat(50_000)];
  const request = { id: 1, title, body };
  const answer = { saved: { body, modified: undefined }, other: "y".repeat(40_000) };
  const { text } = encodeAnswer(answer, longStrings(structuredClone(request)));
  // `body` is replaced by its index among the known strings, so little more than the 40,000
  // characters of `other` remains.
  expect(text.length).toBeLessThan(41_000);
  expect(decode(text).finish([], longStrings(request))).toStrictEqual(answer);
});

test("a long text with few other characters is sent as ASCII", () => {
  const note = { 标题: "😀 \\项目\ud800", body: `${"plain text\n".repeat(2000)}计划 "é"`, left: undefined };
  const sent = asciiJson(encode(note).text);
  expect(sent).toMatch(/^[\0-\x7f]*$/);
  expect(decode(sent).finish([])).toStrictEqual(note);
  const chinese = encode("计划".repeat(10_000)).text;
  // Its 20,000 characters take 40,000 bytes more than their count, far over a quarter of the
  // length, so escaping would not pay.
  expect(asciiJson(chinese)).toBe(chinese);
});

test("fields of any object arrive as a plain record's", () => {
  class Entity {
    readonly id = 1;
    readonly left = undefined;
    toJSON() {
      return "never asked";
    }
  }
  expect(roundTrip([new Entity()])).toStrictEqual([{ id: 1, left: undefined }]);
});

test("bytes that arrived are the whole of their own memory", () => {
  const { small } = roundTrip({ small: large.subarray(2, 5) }) as { small: Uint8Array };
  expect(small.buffer.byteLength).toBe(3);
});

const circle: unknown[] = [];
circle.push(circle);

test.each([
  ["a function", { call: () => undefined }],
  ["a symbol", Symbol("name")],
  ["a map", new Map()],
  ["a promise", Promise.resolve()],
  ["an object that holds itself", circle],
])("%s is refused", (_, value) => {
  expect(() => encode(value)).toThrow(expect.objectContaining({ name: "DataCloneError" }));
});

test("a forged correction reaches no prototype", () => {
  const forged = `~[[],[["date",0,"__proto__","polluted"]]]\n{}`;
  // The path names `__proto__`, which is not an own key of the parsed `{}`, so `step` throws
  // before anything is written.
  expect(() => decode(forged).finish([])).toThrow("A correction leads nowhere");
  expect("polluted" in {}).toBe(false);
});
