/*
 * Runs the readers of evidence, link pages and corrections on small hand-made records, then
 * follows a failure from an action to its caller, and last checks how errors are sorted into a
 * brief's failure codes. The fixtures at the top are spread and altered case by case, so a refused
 * input stays close to an accepted one.
 */
import { expect, test } from "vitest";
import { classifyTodayBriefFailure, TodayBriefFailure } from "../briefFailure.ts";
import { todayMomentsActionResult, unwrapTodayMomentsActionResult } from "./actionResult.ts";
import {
  parseTodayMomentContinuityPage,
  parseTodayMomentCorrectionMutation,
  parseTodayMomentCorrectionReceipt,
  parseTodayMomentEvidence,
  parseTodayMomentSourceEvidence,
} from "./evidence.ts";

const id = (last: string) => `0198f0c2-7a10-7bbb-8ccc-00000000000${last}`;
const digest = "0".repeat(64);
const time = "2026-05-04T08:00:00Z";
const source = { type: "TODO", sourceId: "1", title: "Call" };
const recorded = {
  source,
  evidenceState: "recorded",
  fingerprint: digest,
  frozenFactsJson: "{}",
  recordedAt: time,
};

test("evidence says what was recorded, or nothing", () => {
  // A strict comparison also notices keys that hold undefined, so the null must vanish from the
  // result together with its key.
  expect(parseTodayMomentSourceEvidence({ ...recorded, occurredAt: null })).toStrictEqual(recorded);
  expect(
    parseTodayMomentSourceEvidence({ source, evidenceState: "unknown", fingerprint: null }),
  ).toStrictEqual({
    source,
    evidenceState: "unknown",
  });
  // A fingerprint can't go with an unknown state, an array and null are valid JSON but not
  // records, and a source takes no extra keys.
  for (const wrong of [
    { source, evidenceState: "unknown", fingerprint: digest },
    { ...recorded, frozenFactsJson: "[]" },
    { ...recorded, frozenFactsJson: "null" },
    { ...recorded, source: { ...source, more: 1 } },
  ])
    expect(() => parseTodayMomentSourceEvidence(wrong)).toThrow("TODAY_MOMENTS_EVIDENCE_RESPONSE_INVALID");
  // Missing fields are reported by the source's own schema, under the general code of moments. The
  // extra key above fails one step earlier, under the evidence code.
  expect(() => parseTodayMomentSourceEvidence({ ...recorded, source: { type: "TODO" } })).toThrow(
    "TODAY_MOMENTS_RESPONSE_INVALID",
  );
  // The id arrives in upper case and is expected with a capital at its end, yet both match,
  // because they are compared in lower case.
  const evidence = { postId: id("a").toUpperCase(), postDigest: digest, currentSourcesDigest: digest };
  expect(parseTodayMomentEvidence({ ...evidence, sources: [recorded] }, id("A")).postId).toBe(id("a"));
  expect(() => parseTodayMomentEvidence({ ...evidence, sources: [recorded, recorded] })).toThrow();
  expect(() => parseTodayMomentEvidence({ ...evidence, sources: [] }, id("b"))).toThrow();
});

// 21 links at 10 a page make 3 pages, and an empty list still has a page 1. Page 2 of exactly 10
// links is past the end, 25 is not an offered size, and pages start at 1.
test.each([
  [1, 10, 0, true],
  [2, 10, 10, false],
  [3, 10, 21, true],
  [1, 25, 0, false],
  [0, 10, 0, false],
])("page %i with %i a page of %i links: %s", (page, pageSize, total, isValid) => {
  const read = () => parseTodayMomentContinuityPage({ items: [], total, page, pageSize });
  if (isValid) expect(read().total).toBe(total);
  else expect(read).toThrow("TODAY_MOMENTS_EVIDENCE_RESPONSE_INVALID");
});

test("a correction is confirmed, and its receipt is for exactly that", () => {
  const request = {
    nextPostId: id("b").toUpperCase(),
    reason: " Wrong date ",
    clientRequestId: id("c"),
    confirmed: true,
    expectedPreviousPostDigest: digest,
    expectedNextPostDigest: digest,
    expectedPreviousSourcesDigest: digest,
    expectedNextSourcesDigest: digest,
  };
  const mutation = parseTodayMomentCorrectionMutation(request);
  expect(mutation).toMatchObject({ nextPostId: id("b"), reason: "Wrong date" });
  for (const change of [
    { confirmed: false },
    { expectedNextPostDigest: undefined },
    { more: 1 },
    { reason: " " },
  ])
    expect(() => parseTodayMomentCorrectionMutation({ ...request, ...change })).toThrow(
      "TODAY_MOMENTS_EVIDENCE_REQUEST_INVALID",
    );
  const receipt = {
    id: id("d"),
    previousPostId: id("a"),
    nextPostId: id("b"),
    relationType: "CORRECTION",
    establishedBy: "USER_CONFIRMED",
    reason: "Wrong date ",
    createdAt: time,
  };
  const read = (change: object) =>
    parseTodayMomentCorrectionReceipt({ ...receipt, ...change }, id("a"), mutation);
  // The request had spaces at both ends of its reason and the receipt has one at the end, so they
  // match only because both are trimmed.
  expect(read({}).reason).toBe("Wrong date");
  // The first two are well formed but don't answer the request; the third is refused by the schema
  // itself.
  for (const change of [{ nextPostId: id("c") }, { reason: "Other" }, { establishedBy: "SOURCE_CHANGE" }])
    expect(() => read(change)).toThrow("TODAY_MOMENTS_EVIDENCE_RESPONSE_INVALID");
});

const unwrapped = async (failure: unknown) => {
  // Cloning throws on values such as functions, so the result has to be plain data.
  const result = await todayMomentsActionResult(() => Promise.reject(failure));
  try {
    return unwrapTodayMomentsActionResult(structuredClone(result));
  } catch (thrown) {
    return thrown;
  }
};

test("a failure reaches the page with its status", async () => {
  expect(
    unwrapTodayMomentsActionResult(await todayMomentsActionResult(async () => undefined)),
  ).toBeUndefined();
  const busy = { code: "TODAY_MOMENTS_ARTWORK_READ_BUSY", status: 429, retryable: true };
  expect(await unwrapped(busy)).toStrictEqual(busy);
  expect(await unwrapped(new Error("DESKTOP_AUTH_REQUIRED"))).toStrictEqual({
    code: "DESKTOP_AUTH_REQUIRED",
    status: 401,
    retryable: false,
  });
  // The message must not reach the caller: an unknown one is replaced by a general code with
  // status 500.
  expect(await unwrapped(new Error("Something with a secret"))).toStrictEqual({
    code: "TODAY_MOMENTS_REQUEST_FAILED",
    status: 500,
    retryable: false,
  });
  // The failure in the cause wins over the message of the error around it.
  const brief = new TodayBriefFailure("NO_NEW_TOPIC", "plan", { cardId: "c1" });
  expect(await unwrapped(new Error("GENERATION_FAILED", { cause: brief }))).toMatchObject({
    code: "NO_NEW_TOPIC",
    stage: "plan",
    details: { cardId: "c1" },
  });
  for (const wrong of [
    { ok: true },
    { ok: true, value: 1, more: 1 },
    { ok: false, code: "A", status: 200, retryable: true },
    { ok: false, code: "a", status: 500, retryable: true },
    { ok: false, code: "A", status: 500 },
  ])
    expect(() => unwrapTodayMomentsActionResult(wrong)).toThrow("TODAY_MOMENTS_ACTION_RESULT_INVALID");
});

/**
 * The cause leads back to the error itself. A search through the causes has to end despite the
 * loop and still find the code one step down.
 */
const looped = new Error("UNKNOWN");
looped.cause = { cause: looped, code: "TODAY_BRIEF_ACCESS_DENIED" };

// Where the third column is missing, only the code is compared. An upstream status of 429 wins
// over the outer 500.
test.each<[unknown, string, object?]>([
  [new Error("TODAY_BRIEF_TIMEOUT"), "TIMEOUT", { sourceCode: "TODAY_BRIEF_TIMEOUT" }],
  [new Error("TIMEOUT"), "TIMEOUT", {}],
  [looped, "PERMISSION_REVOKED"],
  [
    { code: "GENERATION_FAILED", cause: { providerErrorCode: "MODEL_PROVIDER_OUTPUT_TRUNCATED" } },
    "TRUNCATED",
    { sourceCode: "MODEL_PROVIDER_OUTPUT_TRUNCATED" },
  ],
  [new Error("content_filter"), "CONTENT_FILTERED", {}],
  [{ status: 429 }, "RATE_LIMIT"],
  [{ status: 503 }, "UPSTREAM_5XX"],
  [{ status: 404 }, "UNKNOWN"],
  [{ status: 500, upstreamStatus: 429 }, "RATE_LIMIT"],
  [{ code: "INVALID_SPEC", invalidField: "factKeys" }, "SEMANTIC_MISMATCH"],
  [{ issues: [{ code: "invalid_type" }], invalidField: "factKeys" }, "FIELD_TYPE"],
  [
    { code: "TODAY_BRIEF_FACTS_INVALID", stage: "shared-facts", rejectedSourceKinds: { memory: 1, file: 2 } },
    "SEMANTIC_MISMATCH",
    { sourceKind: "mixed", reason: "TODAY_BRIEF_FACTS_INVALID", sourceCode: "TODAY_BRIEF_FACTS_INVALID" },
  ],
  [new DOMException("stopped", "AbortError"), "USER_CANCELLED"],
  ["text", "UNKNOWN", {}],
])("a brief's failure %j is %s", (failure, code, details) => {
  const classified = classifyTodayBriefFailure(failure);
  expect(classified.code).toBe(code);
  if (details) expect(classified.details).toEqual(details);
});
