import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { statusFailure } from "./http.ts";

test.each([
  [400, '{"error":{"message":"This model\'s maximum context length is 8192 tokens."}}', /less text/],
  [413, "<html>Request Entity Too Large</html>", /less text/],
  [404, '{"error":{"message":"The model `x` does not exist"}}', /^Choose another model/],
  [400, '{"error":{"message":"Bad"}}', /^Try again or choose another model/],
])("a refusal with %i says what to do: %s", (status, body, text) => {
  expect(runFailureText(statusFailure(status, body).message, createTranslator("en-US"))).toMatch(text);
});
