/*
 * Checks the validators that settings of model providers and knowledge sources pass through: price
 * text, sampling limits, usage permissions and access lists. Each test works on plain values and
 * needs no set-up beyond the constants here.
 */
import { expect, test } from "vitest";
import { readKnowledgeSourceAccess } from "../knowledge/sourceAccess.ts";
import { serializeModelPricingSettings } from "./pricing.ts";
import { isModelSamplingCapabilities, modelSamplingParameterIssue } from "./sampling.ts";
import { parseModelUsagePermission } from "./usagePermission.ts";

/**
 * It has to contain letters, because one case below relies on its upper-case form being a
 * different string.
 */
const id = "0198a4f0-0000-7000-8000-00000000000a";

// The entries go in as B, a and come out as a, B, so their order does not affect the text. Prices
// that the mode does not use vanish: "TOKENS_ONLY" loses its 1, and the 3 of "FREE" becomes 0.
test("equal prices give the same text", () => {
  expect(
    serializeModelPricingSettings({
      B: { mode: "FREE", inputPerMillion: 3 },
      a: { mode: "TOKENS_ONLY", inputPerMillion: 1 },
    }),
  ).toBe(
    '{"a":{"mode":"TOKENS_ONLY","currency":"USD"},"B":{"mode":"FREE","inputPerMillion":0,"outputPerMillion":0,"cacheReadPerMillion":0,"cacheWritePerMillion":0,"currency":"USD"}}',
  );
});

/**
 * The lower bound belongs to the range and the upper one does not, which is why 0 is accepted
 * below and 2 is "invalid".
 */
const range = {
  status: "SUPPORTED",
  minimum: 0,
  maximum: 2,
  minimumExclusive: false,
  maximumExclusive: true,
} as const;
const capabilities = { exclusiveTemperatureAndTopP: true, temperature: range, topP: range, topK: range };

// A topK of 1.5 lies inside the range and is still refused, so the range alone does not decide.
// Temperature and topP together are an issue for topP, but not for topK in the same request.
test.each([
  ["temperature", { temperature: 0 }, undefined],
  ["temperature", { temperature: 2 }, "invalid"],
  ["topK", { topK: 1.5 }, "invalid"],
  ["topP", { temperature: 1, topP: 1 }, "exclusive"],
  ["topK", { temperature: 1, topP: 1, topK: 1 }, undefined],
] as const)("%s with %j is %s", (name, values, issue) => {
  expect(modelSamplingParameterIssue(name, values, capabilities)).toBe(issue);
  expect(modelSamplingParameterIssue(name, values)).toBe("unavailable");
});

test("sampling capabilities need every parameter", () => {
  expect([capabilities, { ...capabilities, topK: undefined }].map(isModelSamplingCapabilities)).toEqual([
    true,
    false,
  ]);
});

// Each row breaks one rule: a member scope without ids, ids without a member scope, one id in two
// letter cases, and a version that is text.
test.each([
  { scope: "MEMBERS", memberIds: [], version: 0 },
  { scope: "WORKSPACE", memberIds: [id], version: 0 },
  { scope: "MEMBERS", memberIds: [id, id.toUpperCase()], version: 0 },
  { scope: "WORKSPACE", memberIds: [], version: "3" },
])("the permission %j is refused", (permission) => {
  expect(() => parseModelUsagePermission(permission)).toThrow("MODEL_USAGE_PERMISSION_INVALID");
});

test("only a custom access list names people", () => {
  const read = (query: string) => readKnowledgeSourceAccess(new URLSearchParams(query));
  // The repeated id is expected once in the result.
  expect(read(`visibility=CUSTOM&actorId=${id}&actorId=${id}`)).toEqual({
    visibility: "CUSTOM",
    actorIds: [id],
  });
  expect(read("")).toEqual({ visibility: "WORKSPACE", actorIds: [] });
  for (const query of ["visibility=CUSTOM", `visibility=OWNER&actorId=${id}`])
    expect(() => read(query)).toThrow("KNOWLEDGE_SOURCE_ACL_INVALID");
});
