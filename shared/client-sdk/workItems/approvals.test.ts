/*
 * Covers what a model's reply must hold to count as a suggestion, and how a drafted opinion is
 * stripped to plain text.
 */
import { expect, test } from "vitest";
import { parseApprovalSuggestion, plainApprovalOpinion } from "./approvals.ts";

test("a suggestion needs a reason, and items of bounded length", () => {
  // An item of 300 characters is the longest that passes; 301 fails below. The unknown key `extra`
  // is dropped without failing the parse.
  const suggestion = { decision: "APPROVE", keyFacts: ["a".repeat(300)], reasons: ["ok"], missingInfo: [] };
  expect(parseApprovalSuggestion(JSON.stringify({ ...suggestion, extra: 1 }))).toEqual(suggestion);
  for (const invalid of [{ reasons: [] }, { keyFacts: ["a".repeat(301)] }, { decision: "MAYBE" }]) {
    expect(parseApprovalSuggestion(JSON.stringify({ ...suggestion, ...invalid }))).toBeUndefined();
  }
  expect([undefined, " ", "{"].map(parseApprovalSuggestion)).toEqual([undefined, undefined, undefined]);
});

test("an opinion becomes one plain line, its figures untouched", () => {
  const opinions = [
    ["```markdown\n- **审批意见**：同意 👍\n```", "同意"],
    ["# Opinion: “Agreed, see [the plan](https://x.test/a).”", "Agreed, see the plan."],
    ["1、预算 3.5 万元\n2. `OK`  ~~no~~", "预算 3.5 万元 OK no"],
    ["3.5% of 2 * 3 * 4", "3.5% of 2 * 3 * 4"],
  ] as const;
  // The last pair keeps its asterisks because a blank follows each, which rules out emphasis.
  for (const [text, plain] of opinions) expect(plainApprovalOpinion(text)).toBe(plain);
});
