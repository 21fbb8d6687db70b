/*
 * Covers two behaviours of the upstream HTTP code: how a provider's refusal becomes a failure, and
 * what a waiting request does once the computer has slept. Both tables pass a status and a body
 * through `statusFailure` and judge only the resulting message, first as text for a user, then as
 * lasting or passing. The last test uses a real connection to a local server and depends on its
 * order: request received, clock moved, sleep noticed.
 */
import {
  isLastingModelFailure,
  isPassingModelFailure,
} from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { createTranslator } from "@corvane/localization";
import { noticeSleep } from "@corvane/client-sdk/async/sleep.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../../../src/host/testing/httpServer.ts";
import { send, statusFailure } from "./http.ts";

// The 413 row has an HTML body on purpose: the length check comes before the one for JSON, so it
// doesn't end as an unexpected response.
test.each([
  [400, '{"error":{"message":"This model\'s maximum context length is 8192 tokens."}}', /less text/],
  [413, "<html>Request Entity Too Large</html>", /less text/],
  [404, '{"error":{"message":"The model `x` does not exist"}}', /^Choose another model/],
  [400, '{"error":{"message":"Bad"}}', /^Try again or choose another model/],
  [400, '{"error":{"message":"You have reached your specified API usage limits."}}', /^Top up the account/],
])("a refusal with %i says what to do: %s", (status, body, text) => {
  expect(runFailureText(statusFailure(status, body).message, createTranslator("en-US"))).toMatch(text);
});

// The body decides between the two rows with 500. A body without a known sign counts as an
// overload, which passes.
test.each([
  [401, "{}", "lasting"],
  [403, '{"error":{"message":"Insufficient balance"}}', "lasting"],
  [429, '{"error":{"code":"insufficient_quota"}}', "lasting"],
  [429, '{"error":{"message":"Slow down"}}', "passing"],
  [500, '{"error":{"message":"This model\'s maximum context length is 8192 tokens."}}', "lasting"],
  [500, "<html>Internal Server Error</html>", "passing"],
  [503, "", "passing"],
])("a refusal with %i, %s, is %s", (status, body, expected) => {
  const { message } = statusFailure(status, body);
  // Comparing both answers also catches a message that counts as both or as neither.
  expect([isLastingModelFailure(message), isPassingModelFailure(message)]).toEqual(
    expected === "lasting" ? [true, false] : [false, true],
  );
});

test("after the computer has slept, no model is waited for on a dead connection", async () => {
  const asked = Promise.withResolvers<void>();
  // Requests to loopback addresses bypass the kept agents, so the request goes to an outside name
  // through a local proxy. The variable must be set before `send` creates the agent.
  vi.stubEnv("HTTP_PROXY", await serve(() => asked.resolve()));
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
  });
  const answer = send({ url: new URL("http://provider.invalid/"), body: "{}" }, new AbortController().signal);
  // Attached before the connection is cut, so the rejection finds a handler.
  const outcome = expect(answer).rejects.toThrow("socket hang up");
  await asked.promise;
  vi.setSystemTime(Date.now() + 10 * 3_600_000);
  noticeSleep();
  await outcome;
});
