/*
 * Runs readFailure over pairs of status and error and compares the resulting code, then checks the
 * milliseconds that retryDelay finds. The table shows that the words of an error outrank its
 * status: a 429 alone appears as an empty balance, a rate limit and a conversation that is too
 * long.
 */
import { expect, test } from "vitest";
import { readFailure, retryDelay } from "./failure.ts";

// An undefined status is that of an error event inside a stream, which codeOfStatus treats like a
// 500.
test.each<[string, number | undefined, object | string]>([
  ["MODEL_BALANCE_EMPTY", 402, { message: "Insufficient Balance" }],
  ["MODEL_BALANCE_EMPTY", 429, { code: "insufficient_quota", message: "You exceeded your current quota" }],
  ["MODEL_BALANCE_EMPTY", 400, { message: "Your credit balance is too low to access the API." }],
  ["MODEL_BALANCE_EMPTY", 429, { code: "1113", message: "余额不足或无可用资源包,请充值。" }],
  ["MODEL_RATE_LIMITED", 429, { message: "You exceeded your current quota, please check your plan." }],
  ["MODEL_KEY_REFUSED", 403, { message: "Incorrect API key provided: [REDACTED]" }],
  ["MODEL_KEY_REFUSED", 400, { message: "API key not valid. Please pass a valid API key." }],
  ["MODEL_ACCESS_DENIED", 403, { code: "MODEL_USAGE_DENIED", message: "MODEL_USAGE_DENIED" }],
  ["MODEL_NOT_FOUND", 404, { type: "not_found_error", message: "model: claude-1" }],
  ["MODEL_NOT_FOUND", 400, { message: "Model Not Exist" }],
  ["MODEL_ADDRESS_INVALID", 404, "<h1>Not Found</h1>"],
  ["MODEL_CONVERSATION_TOO_LONG", 400, { message: "prompt is too long: 210000 tokens > 200000 maximum" }],
  ["MODEL_CONVERSATION_TOO_LONG", 429, { message: "Request too large for gpt on tokens per min (TPM)" }],
  ["MODEL_PICTURES_UNSUPPORTED", 400, { message: "unknown variant `image_url`, expected `text`" }],
  ["MODEL_CONTENT_REFUSED", 400, { code: "data_inspection_failed", message: "Output data may be wrong" }],
  ["MODEL_OVERLOADED", 529, { type: "overloaded_error", message: "Overloaded" }],
  ["MODEL_OVERLOADED", undefined, { type: "api_error", message: "Internal server error" }],
  ["MODEL_UNREACHABLE", 502, { code: "MODEL_PROVIDER_UNREACHABLE" }],
  ["MODEL_SIGNED_OUT", 401, { code: "WORKBENCH_MODEL_GATEWAY_AUTH_REQUIRED" }],
  ["MODEL_REQUEST_REFUSED", 400, { message: "Invalid value for parameter" }],
])("%s is recognised (%s %j)", (code, status, error) => {
  // A string goes in as text without a body, so a 404 means a wrong address; with an error object
  // it means an unknown model.
  const isText = typeof error === "string";
  expect(readFailure(status, isText ? undefined : { error }, { text: isText ? error : "" }).code).toBe(code);
});

test("the time to wait is read from the header or the message", () => {
  expect(retryDelay("7", "")).toBe(7_000);
  // A date is no number, so it is parsed as one; toUTCString drops the milliseconds, hence the
  // margin below 60,000.
  expect(retryDelay(new Date(Date.now() + 60_000).toUTCString(), "")).toBeGreaterThan(50_000);
  // 1 × 60,000 + 30.5 × 1,000 = 90,500.
  expect(retryDelay(undefined, "Please try again in 1m30.5s. Visit the page")).toBe(90_500);
  expect(retryDelay(undefined, "Please retry after 20 seconds")).toBe(20_000);
  // Without an amount the sum stays 0, which is returned as undefined.
  expect(retryDelay(undefined, "Slow down")).toBeUndefined();
});
