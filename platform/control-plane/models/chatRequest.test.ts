/*
 * Checks that a ChatRequest reads its model, swaps it when forwarded and refuses malformed
 * content.
 */
import { expect, test } from "vitest";
import { ChatRequest } from "./chatRequest.ts";

// The first row starts with the model in compact form, so its remaining bytes pass through
// untouched, escape included. The other two are parsed and written anew, which leaves one "model"
// key.
test.each([
  ['{"model":"模型","text":"你好 \\u00e9"}', "模型", '{"model":"real","text":"你好 \\u00e9"}'],
  ['{ "text": "你好", "model": "\\u00e9" }', "é", '{"text":"你好","model":"real"}'],
  ['{"model":"forbidden","model":"real"}', "real", '{"model":"real"}'],
])("%s goes out with only the model that was checked", (content, model, forwarded) => {
  const request = new ChatRequest(Buffer.from(content));
  expect(request.model).toBe(model);
  expect(request.withModel("real").toString()).toBe(forwarded);
});

test.each(['{"model":"m"', "[]", ""])("%j is no request", (content) => {
  expect(() => new ChatRequest(Buffer.from(content))).toThrow("REQUEST_INVALID");
});
