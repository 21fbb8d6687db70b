import { once } from "node:events";
import { expect, test, vi } from "vitest";
import type { RequestHandler } from "../../../testing/httpServer.ts";
import { getFrom, pages } from "../testing/sites.ts";
import { captureUrl, publicAddress } from "./addresses.ts";
import { fetchPage } from "./fetchPage.ts";
import { PUBLIC_ADDRESS } from "./localHosts.ts";
import { checkRobots, robotsAllowed } from "./robots.ts";
import { safeGet } from "./safeGet.ts";

const { signal } = new AbortController();
const ignore = () => undefined;

test.each([
  "",
  " ",
  "example.com",
  "ftp://example.com/",
  "https://user:secret@example.com/",
  "https://example.com:8443/",
  `https://example.com/${"a".repeat(3000)}`,
  "http://localhost/",
  "http://files.localhost/",
  "http://2130706433/",
  "http://0x7f.1/",
  "http://169.254.169.254/",
  "http://100.64.0.0/",
  "http://192.2.0.1/",
  "http://[2606:4700::1111]/",
])("%s is no address of a page", (address) => {
  expect(() => captureUrl(address)).toThrow("sourceAddressDenied");
});

test("public addresses are pages' addresses, but nothing insecure follows from a secure page", () => {
  expect(captureUrl("https://example.com:443/a#b").href).toBe("https://example.com/a#b");
  expect(captureUrl("http://1.2.3.4/").href).toBe("http://1.2.3.4/");
  expect(() => captureUrl("http://example.com/", "https://example.com/")).toThrow("sourceAddressDenied");
  expect(["198.51.100.7", "192.0.2.10", "::ffff:8.8.8.8", "8.8.8.8"].map(publicAddress)).toEqual([
    false,
    false,
    false,
    true,
  ]);
});

test("a host is asked only when all its addresses are public, and the next one when one can't be reached", async () => {
  const handler = vi.fn(pages({ "/": "found" }));
  const addresses = {
    "lure.example": [PUBLIC_ADDRESS, "10.0.0.1"],
    "gone.example": [],
    "half.example": ["8.8.8.8", PUBLIC_ADDRESS],
    "down.example": ["8.8.8.8"],
  };
  const get = await getFrom({ handler, addresses });
  const read = (host: string) => get(`https://${host}/#part`, 5, signal);
  await expect(read("lure.example")).rejects.toThrow("sourceAddressDenied");
  await expect(read("gone.example")).rejects.toThrow("sourceAddressDenied");
  expect(handler).not.toHaveBeenCalled();
  await expect(read("down.example")).rejects.toThrow("sourceUnavailable");
  expect((await read("half.example")).body.toString()).toBe("found");
  expect(handler.mock.lastCall?.[0].headers).toEqual({
    host: "half.example",
    connection: "close",
    "user-agent": "Corvane-Knowledge/1.0",
    "accept-encoding": "identity",
    accept: "*/*",
  });
});

test("what resolves to this computer by now is not reached through an earlier answer", async () => {
  const connect = vi.fn();
  const resolve = async () => ["127.0.0.1"];
  const reading = safeGet("https://example.com/", 5, signal, { resolve, connect });
  await expect(reading).rejects.toThrow("sourceAddressDenied");
  expect(connect).not.toHaveBeenCalled();
});

test("an endless body ends at its cap, and at the caller's word or cancellation", async () => {
  const ended: Promise<unknown>[] = [];
  const get = await getFrom({
    addresses: { "site.example": [PUBLIC_ADDRESS, PUBLIC_ADDRESS] },
    handler(_request, response) {
      ended.push(once(response, "close"));
      const write = () => {
        while (response.write("more ".repeat(1000)));
      };
      response.on("drain", write);
      write();
    },
  });
  const read = (given: AbortSignal, onBytes: (length: number) => void) =>
    get("https://site.example/", 1_000_000, given, { onBytes });
  await expect(read(signal, ignore)).rejects.toThrow("sourceTooLarge");
  const refuse = () => {
    throw new Error("budget");
  };
  await expect(read(signal, refuse)).rejects.toThrow("budget");
  const controller = new AbortController();
  await expect(read(controller.signal, () => controller.abort(new Error("stop")))).rejects.toThrow("stop");
  await Promise.all(ended);
  expect(ended).toHaveLength(3);
});

const forAll = (...rules: string[]) => ["User-agent: *", ...rules].join("\n");

test.each([
  ["nothing", "", "/", true],
  ["an empty rule", forAll("Disallow:"), "/", true],
  ["the site", forAll("Disallow: /"), "/a", false],
  [
    "the site, but not to us",
    `${forAll("Disallow: /")}\nUser-agent: Corvane-Knowledge\nAllow: /`,
    "/a",
    true,
  ],
  ["both alike", forAll("Disallow: /a", "Allow: /a"), "/a", true],
  ["a part", forAll("Allow: /", "Disallow: /private # not yet"), "/private/a", false],
  ["an end", forAll("Disallow: /*.pdf$"), "/x.pdf", false],
  ["another end", forAll("Disallow: /*.pdf$"), "/x.pdf?y=1", true],
  ["another spelling", forAll("Disallow: /~joe"), "/%7Ejoe", false],
  ["an encoded slash", forAll("Disallow: /a%2fb"), "/a%2Fb", false],
  ["a text in any language", forAll("Disallow: /资料"), "/%E8%B5%84%E6%96%99", false],
  ["agents around other lines", "User-agent: a\nCrawl-delay: 9\nUser-agent: *\nDisallow: /", "/", false],
])("robots rules that name %s", async (_case, text, path, isAllowed) => {
  expect(await robotsAllowed(text, new URL(path, "https://example.com/"))).toBe(isAllowed);
});

test.each([
  [404, undefined],
  [410, undefined],
  [403, "sourceRobotsUnavailable"],
  [500, "sourceRobotsUnavailable"],
])("robots rules answered with %i", async (status, code) => {
  const get = await getFrom({ handler: (_request, response) => response.writeHead(status).end() });
  const check = checkRobots(new URL("https://example.com/a"), signal, get);
  await (code ? expect(check).rejects.toThrow(code) : check);
});

const redirectTo =
  (location: string): RequestHandler =>
  (_request, response) =>
    response.writeHead(302, { Location: location }).end();

const typed =
  (type: string, body: string | Buffer, encoding?: string): RequestHandler =>
  (_request, response) =>
    response
      .writeHead(200, { "Content-Type": type, ...(encoding && { "Content-Encoding": encoding }) })
      .end(body);

const GBK_META = '<meta http-equiv="Content-Type" content="text/html; charset=gb2312">';

const site = pages({
  "/gbk": typed("text/html; charset=gbk", Buffer.from("c4e3bac3", "hex")),
  "/own": typed("text/html", Buffer.from(`<script charset="utf-8"></script>${GBK_META}\xc4\xe3`, "latin1")),
  "/header": typed("text/html; charset=utf-8", `${GBK_META}你`),
  "/neither": typed("text/html", '<meta charset="klingon">你'),
  "/text": typed("TEXT/PLAIN", "a < b & c"),
  "/xhtml": typed("application/xhtml+xml", "a"),
  "/bomb": typed("text/html", "a", "gzip"),
  "/unknown": typed("text/html; charset=klingon", "a"),
  "/huge": typed("text/html", Buffer.alloc(8 * 1024 * 1024 + 1)),
  "/moved": redirectTo("/text"),
  "/section": redirectTo("/text#own"),
  "/loop": redirectTo("/loop#again"),
  "/insecure": redirectTo("http://example.com/text"),
  "/inside": redirectTo("https://10.0.0.1/"),
  "/login": (_request, response) => response.writeHead(401).end(),
});

test.each([
  ["/gbk", "你好"],
  ["/own", `<script charset="utf-8"></script>${GBK_META}你`],
  ["/header", `${GBK_META}你`],
  ["/neither", '<meta charset="klingon">你'],
  ["/text", "<article><pre>a &lt; b &amp; c</pre></article>"],
  ["/xhtml", "sourceTypeUnsupported"],
  ["/bomb", "sourceTypeUnsupported"],
  ["/unknown", "sourceTypeUnsupported"],
  ["/huge", "sourceTooLarge"],
  ["/loop", "sourceRedirectLimit"],
  ["/insecure", "sourceAddressDenied"],
  ["/inside", "sourceAddressDenied"],
  ["/login", "sourceAccessDenied"],
  ["/missing", "sourceUnavailable"],
])("the page at %s gives %s", async (path, outcome) => {
  const get = await getFrom({ handler: site });
  const page = fetchPage(`https://example.com${path}`, signal, ignore, get);
  expect(
    await page.then(
      ({ html }) => html,
      ({ message }: Error) => message,
    ),
  ).toBe(outcome);
});

test("a redirect keeps the section that was asked for, unless it names another", async () => {
  const get = await getFrom({ handler: site });
  const stages: string[] = [];
  const urlOf = async (path: string) =>
    (await fetchPage(`https://example.com${path}`, signal, (stage) => stages.push(stage), get)).url;
  expect(await urlOf("/moved#here")).toBe("https://example.com/text#here");
  expect(stages).toEqual(["ROBOTS", "FETCHING", "ROBOTS", "FETCHING"]);
  expect(await urlOf("/section#here")).toBe("https://example.com/text#own");
});
