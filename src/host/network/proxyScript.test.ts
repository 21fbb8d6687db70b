/*
 * Checks the path from a proxy script's answer to the proxy address requests use, and on to the
 * variables handed to other programs. Scripts come from a local test server and pass through
 * `findProxy`, so loading, running and parsing are covered together, while the two pure helpers
 * get tables of cases.
 */
import { expect, test } from "vitest";
import { serve } from "../testing/httpServer.ts";
import { findProxy, firstProxy } from "./proxyScript.ts";
import { forPrograms, systemProxyVariables } from "./proxyVariables.ts";

// SOCKS4 has no entry in the scheme table, so the next way is taken. An empty host doesn't parse
// as a URL and is skipped too.
test.each([
  ["PROXY gate:8080; DIRECT", "http://gate:8080/"],
  [" https gate ;DIRECT", "https://gate/"],
  ["SOCKS4 old:1; SOCKS5 gate:1080", "socks5://gate:1080"],
  ["DIRECT; PROXY gate:8080", undefined],
  ["PROXY ;", undefined],
  ["", undefined],
])("%j leads through %s", (answer, proxy) => {
  expect(firstProxy(answer)).toBe(proxy);
});

test("the script decides for each host, and sees neither the path nor this program", async () => {
  const script = await serve((_request, response) =>
    response.end(`function FindProxyForURL(url, host) {
      if (typeof process !== "undefined" || /secret/.test(url)) return "PROXY leak:1";
      if (isPlainHostName(host) || dnsDomainIs(host, ".corp.example")) return "DIRECT";
      return shExpMatch(host, "*.cn") ? "PROXY east:1" : "PROXY gate:8080; DIRECT";
    }`),
  );
  const ways = ["https://api.example/secret", "http://wiki/", "https://a.corp.example/", "http://b.cn/"];
  expect(await Promise.all(ways.map((url) => findProxy(new URL(url), { direct: [], script })))).toEqual([
    "http://gate:8080/",
    undefined,
    undefined,
    "http://east:1/",
  ]);
});

test("a script that can't be had or is broken leaves requests their direct way", async () => {
  const url = new URL("https://api.example/");
  // One throws when asked, one doesn't parse, one defines no function; each failure becomes an
  // empty answer, which means direct.
  const answers = ["function FindProxyForURL() { throw 1 }", "function (", ""];
  for (const text of answers) {
    const script = await serve((_request, response) => response.end(text));
    expect(await findProxy(url, { direct: [], script })).toBeUndefined();
  }
  expect(await findProxy(url, { direct: [], script: "http://127.0.0.1:1/proxy.pac" })).toBeUndefined();
});

test("programs that read variables only learn the system's proxy, unless they have one", async () => {
  const auto_proxy = await serve((_request, response) =>
    response.end(
      `function FindProxyForURL(url, host) {
        return url.startsWith("https") && !dnsDomainIs(host, ".corp.example") ? "PROXY gate:80" : "DIRECT";
      }`,
    ),
  );
  expect(await systemProxyVariables({ auto_proxy, USERDNSDOMAIN: "CORP.EXAMPLE" }, "linux")).toEqual({
    https_proxy: "http://gate:80",
    HTTPS_PROXY: "http://gate:80",
    NO_PROXY: expect.any(String),
    no_proxy: expect.stringMatching(/^localhost,127\.0\.0\.1,.*192\.168.*,\.corp\.example$/),
  });
  expect(await systemProxyVariables({ http_proxy: "gate:80" }, "linux")).toEqual({});
});

test.each([
  ["10.*", "10.0.0.0/8"],
  ["192.168.1.*", "192.168.1.0/24"],
  ["*.corp.example", ".corp.example"],
  ["wiki", "wiki"],
])("what Windows reaches without a proxy as %s, programs know as %s", (entry, known) => {
  // Each number before the star counts eight bits: `192.168.1.*` has three, hence `/24`.
  expect(forPrograms(entry)).toBe(known);
});
