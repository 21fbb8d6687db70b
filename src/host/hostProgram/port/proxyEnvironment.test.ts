/*
 * Runs the proxy resolution against fixed system answers, covering accepted directives, inherited
 * variables and refusals.
 */
import { expect, test } from "vitest";
import { resolveDesktopSystemProxyEnvironment } from "./proxyEnvironment.ts";

const resolve = (response: string, url = "https://api.example.com", inherited = {}) =>
  resolveDesktopSystemProxyEnvironment(url, inherited, async () => response);

test("the first directive becomes the endpoint's variable, unless one is inherited", async () => {
  // The empty piece before the first semicolon is skipped, and the host comes out in lowercase.
  expect(await resolve("; PROXY Gate:8080; DIRECT")).toEqual({ HTTPS_PROXY: "http://gate:8080" });
  expect(await resolve("https [::1]:443", "http://api")).toEqual({ HTTP_PROXY: "https://[::1]:443" });
  // An inherited HTTP_PROXY does not count for an https endpoint.
  expect(await resolve("PROXY gate:80", undefined, { HTTP_PROXY: "x" })).toEqual({
    HTTPS_PROXY: "http://gate:80",
  });
  // The inherited variable decides before the system is asked, so the SOCKS answer is not refused.
  expect(await resolve("SOCKS gate:1", undefined, { https_proxy: "x" })).toEqual({});
  expect(await resolve("direct")).toEqual({});
  await expect(resolve("DIRECT", "https://ann@api")).rejects.toThrow("DESKTOP_HOST_PROXY_ENDPOINT_INVALID");
});

// Blank text is a failed resolution, whereas `;;` is an answer without a directive.
test.each([
  ["  ", "RESOLUTION_FAILED"],
  ["SOCKS5 gate:1080; DIRECT", "UNSUPPORTED"],
  [";;", "RESPONSE_INVALID"],
  ["PROXY gate", "RESPONSE_INVALID"],
  ["PROXY ann@gate:8080", "RESPONSE_INVALID"],
  ["PROXY gate/path:8080", "RESPONSE_INVALID"],
])("%j never leads to a direct connection", async (response, code) => {
  await expect(resolve(response)).rejects.toThrow(`DESKTOP_HOST_PROXY_${code}`);
});
