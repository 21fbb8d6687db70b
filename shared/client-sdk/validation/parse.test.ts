import { expect, test } from "vitest";
import * as z from "zod/mini";
import { parse, tryParse, withCode, type Schema } from "./parse.ts";
import * as rules from "./schemas.ts";

const { compact, count, emptyAsAbsent, line, list, withFallback } = rules;
const ID = "0B5A7D1C-9D0E-4A11-8B22-0123456789AB";

const note = z.lazy(() =>
  compact(
    z.strictObject({
      version: count,
      title: withCode(line(5), "TITLE_INVALID"),
      parent: emptyAsAbsent(rules.uuid),
      tags: withFallback(list(line(5)), []),
    }),
  ),
);

test("empty fields are dropped or get their fallback", () => {
  for (const rest of [{}, { parent: "", tags: null }, { parent: null, tags: undefined }]) {
    const parsed = parse(note, { version: 0, title: " a ", ...rest }, "NOTE_INVALID");
    expect(parsed).toStrictEqual({ version: 0, title: "a", tags: [] });
  }
});

test.each([
  [{ version: 1, title: "" }, "TITLE_INVALID"],
  [{ version: 1 }, "TITLE_INVALID"],
  [{ version: -1, title: "" }, "NOTE_INVALID"],
  [{ version: 1, title: "a", extra: 1 }, "NOTE_INVALID"],
  [[], "NOTE_INVALID"],
])("the first bad field of %j decides the code", (value, code) => {
  expect(() => parse(note, value, "NOTE_INVALID")).toThrow(new RegExp(`^${code}$`));
});

test.each<[string, Schema, unknown, unknown, unknown[]]>([
  ["line", line(3), "\ta\tb\n", "a b", ["", " ", "abcd", "a\u007f", "😀ab", 1]],
  ["multiline", rules.multiline(4), "\n a\nb ", " a\nb", ["a\u0000", "abcde"]],
  ["normalizedUuid", rules.normalizedUuid, ` ${ID}`, ID.toLowerCase(), ["a", null]],
  ["list", list(count, 2, 1).check(rules.uniqueBy()), [1, 2], [1, 2], [[], [1, 1], [1, 2, 3], [-1], "a"]],
  ["entityTagVersion", rules.entityTagVersion, '"70"', 70, ["7", 'W/"7"', '"07"', '""']],
])("%s", (_name, schema, input, output, invalid) => {
  expect(tryParse(schema, input)).toEqual(output);
  expect(invalid.map((value) => tryParse(schema, value))).toEqual(invalid.map(() => undefined));
});
