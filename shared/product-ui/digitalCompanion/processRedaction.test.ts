/*
 * Pins down what the three redaction functions hide and what they leave readable, with "*" as a
 * short replacement. The table sends plain strings through the text pass alone. The test after it
 * covers nesting, list length and secret member names, and the last one tells speech from work in
 * history entries.
 */
import { expect, test } from "vitest";
import {
  redactCompanionProcessEntry,
  redactCompanionProcessText,
  redactCompanionProcessValue,
} from "./processRedaction.ts";

/**
 * The tail has twelve characters with digits among them. After "pk_", "live_" and the tail make
 * 17, more than the 12 which the publishable key pattern asks for.
 */
const key = (prefix: string) => prefix + "a1B2c3D4e5F6";

test.each([
  ["Authorization: Bearer abc.def1", "Authorization: * *"],
  ["authorization uses Basic   dXNlcjpwYXNz", "authorization uses Basic *"],
  ["https://a.b/c?x=1&token=abc&y=2#z", "https://a.b/c?x=1&token=*&y=2#z"],
  ["https://a.b/c?token=&y=2", "https://a.b/c?token=*&y=2"],
  ["MY_TOKEN = abc1, next", "MY_TOKEN = *, next"],
  [`{"token":"abc","name":"Ann"}`, `{"token":"*","name":"Ann"}`],
  ["[REDACTED] [redacted] [已脱敏]", "* * *"],
  [`use ${key("sk-")} now`, "use * now"],
  [`use ${key("AKIA")} now`, "use * now"],
  [`use ${key("pk_live_")} now, not pk_orders_by_customer`, "use * now, not pk_orders_by_customer"],
  ["sk-short and SK-a1B2c3D4e5F6", "sk-short and SK-a1B2c3D4e5F6"],
])("%s becomes %s", (text, expected) => {
  expect(redactCompanionProcessText(text, "*")).toBe(expected);
});

test("values are cut at depth and length, and secret names hide whatever they hold", () => {
  // Ten arrays around a 7. Those at depths 0 to 8 keep their brackets, which makes nine; the
  // tenth, at depth 9, becomes the mark.
  const deep = Array.from({ length: 10 }).reduce<unknown>((inner) => [inner], 7);
  expect(JSON.stringify(redactCompanionProcessValue(deep, "*"))).toBe(`${"[".repeat(9)}"*"${"]".repeat(9)}`);
  const value = { "Api-Key": { id: 1 }, clientSecret: "x", list: Array.from({ length: 150 }, () => 1) };
  const redacted = redactCompanionProcessValue(value, "*") as { readonly list: readonly number[] };
  expect(redacted).toMatchObject({ "Api-Key": "*", clientSecret: "*" });
  expect(redacted.list).toHaveLength(100);
});

test("what is said stays, and what is done is redacted", () => {
  const text = "password: abc1";
  const at = { sequence: 1, at: 1 };
  const said = [
    { ...at, kind: "user-message", text },
    { ...at, kind: "agent-message", text },
    { ...at, kind: "agent-message", messagePhase: "final_answer", text },
  ] as const;
  // `toBe` compares identity: speech must come back as the same object, not as an equal copy.
  for (const entry of said) expect(redactCompanionProcessEntry(entry, "*")).toBe(entry);
  const commentary = { ...at, kind: "agent-message", messagePhase: "commentary", text } as const;
  expect(redactCompanionProcessEntry(commentary, "*").text).toBe("password: *");
});
