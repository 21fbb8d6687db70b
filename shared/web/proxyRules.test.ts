/*
 * Checks for one address per row whether `proxyFor` picks a proxy or lets the request go directly.
 */
import { expect, test } from "vitest";
import { proxyFor } from "./proxyRules.ts";

// A row holds the address, the `direct` entries and the expected proxy, where `undefined` means a
// direct connection. Broken entries such as `300/8`, or a prefix of 99 bits, must match nothing
// rather than throw.
test.each([
  ["http://api.example.com/a", [], "plain"],
  ["https://api.example.com/a", [], "secure"],
  ["http://localhost:80/", [], undefined],
  ["https://127.0.0.2/", [], undefined],
  ["http://[::1]:80/", [], undefined],
  ["http://api.example.com/", ["*.example.com"], undefined],
  ["http://api.example.com/", [".Example.com"], undefined],
  ["http://example.com.cn/", ["*.example.com", "example.com"], "plain"],
  ["http://apiXexample.com/", ["api.example.com"], "plain"],
  ["https://api.example.com/", ["api.example.com:443"], undefined],
  ["https://api.example.com:8443/", ["api.example.com:443"], "secure"],
  ["http://192.168.7.1/", ["192.168.*"], undefined],
  ["http://10.1.2.3/", ["10.0.0.0/8"], undefined],
  ["http://11.1.2.3/", ["10.0.0.0/8", "fe80::/10", "300/8", "10.0.0.0/99"], "plain"],
  ["http://169.254.3.4/", ["169.254/16"], undefined],
  ["http://[fe80::7]/", ["fe80::/10"], undefined],
  ["http://intranet/", ["<local>"], undefined],
  ["http://intranet.example.com/", ["<local>"], "plain"],
  ["http://api.example.com/", ["*"], undefined],
])("%s with %j going directly: %s", (url, direct, expected) => {
  // `plain` and `secure` are mere marks that show which of the two settings was picked.
  expect(proxyFor(new URL(url), { http: "plain", https: "secure", direct })).toBe(expected);
});
