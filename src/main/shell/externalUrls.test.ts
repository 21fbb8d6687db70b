/*
 * Sends each address through a policy whose opener merely records what it receives, so a row
 * checks both the outcome and whether something was opened.
 */
import { expect, test } from "vitest";
import { ExternalUrlPolicy } from "./externalUrls.ts";

test.each([
  ["https://example.com/a?b#c", [], undefined],
  ["file:///tmp/report.pdf", ["example.com"], undefined],
  ["https://Example.com/", ["example.com"], undefined],
  ["https://other.com/", ["example.com"], "EXTERNAL_URL_HOST_DENIED"],
  ["https://user@example.com/", [], "EXTERNAL_URL_DENIED"],
  ["mailto:a@example.com", [], "EXTERNAL_URL_DENIED"],
  ["javascript:alert(1)", [], "EXTERNAL_URL_DENIED"],
  ["not an address", [], "EXTERNAL_URL_DENIED"],
])("%s with the hosts %j gives %s", async (url, hosts, code) => {
  const opened: string[] = [];
  const policy = new ExternalUrlPolicy({ open: async (address) => void opened.push(address) }, hosts);
  // Success resolves to undefined and a refusal to its message, so one `toBe` covers both.
  const outcome = await policy.openExternal(url).catch((failure: Error) => failure.message);
  expect(outcome).toBe(code);
  expect(opened).toEqual(code ? [] : [new URL(url).href]);
});
