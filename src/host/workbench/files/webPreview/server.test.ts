/*
 * Runs the preview server on real files and sends it real HTTP requests over the loopback
 * interface. The setup issues an address for one entry page as ann, and the tests then vary the
 * path, the headers, the identity or the clock. Refusals are checked by their status codes,
 * because each reason for refusing has a code that the server picks in a fixed order.
 */
import { once } from "node:events";
import { symlink, truncate } from "node:fs/promises";
import { request, type IncomingMessage, type RequestOptions } from "node:http";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { ann, asOwner, testDesktop } from "../testing/desktop.ts";
import { ShellWorkbenchWebPreviewServer } from "./server.ts";

async function get(url: string, path: string, { headers, method }: RequestOptions = {}) {
  const { host, port } = new URL(url);
  const sent = request({
    host: "127.0.0.1",
    port,
    path,
    method,
    headers: { host, ...(headers as object) },
  }).end();
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  const body = await text(response);
  return response.statusCode === 200 ? body : response.statusCode;
}

async function setUp() {
  const desktop = await testDesktop();
  const identity = { actorId: "ann", loginSessionId: "login", workspaces: [{ id: "w1", tenantId: "t1" }] };
  const loadIdentity = vi.fn(async () => identity);
  const server = new ShellWorkbenchWebPreviewServer(loadIdentity);
  onTestFinished(() => server.close());
  const entry = await desktop.write("task/site/首页.html", "entry");
  // Addresses are issued inside ann's access, which the server stores with the grant and compares
  // with `identity` on later requests.
  const issue = (file = entry) => asOwner(ann, () => server.createUrl("selection:test", file));
  return { ...desktop, identity, loadIdentity, server, issue, url: await issue() };
}

test("a page and its scripts name the encoding that they are in", async () => {
  const { url, write } = await setUp();
  // "中文" in GBK.
  const chinese = Buffer.from([0xd6, 0xd0, 0xce, 0xc4]);
  await write("task/site/old.html", Buffer.concat([Buffer.from('<meta charset="gb2312">'), chinese]));
  await write("task/site/plain.js", Buffer.concat([Buffer.from("// "), chinese, chinese]));
  await write("task/site/new.css", "/* 中文 */");
  // Only the header matters here, so the body is drained unread to let the connection finish.
  const typeOf = async (path: string) => {
    const { host, port } = new URL(url);
    const sent = request({ host: "127.0.0.1", port, path, headers: { host } }).end();
    const [response] = (await once(sent, "response")) as [IncomingMessage];
    response.resume();
    return response.headers["content-type"];
  };
  expect(await Promise.all(["/old.html", "/plain.js", "/new.css"].map(typeOf))).toEqual([
    "text/html; charset=gbk",
    "text/javascript; charset=gb18030",
    "text/css; charset=utf-8",
  ]);
});

test("a page's own assets are served, and nothing else near it", async () => {
  const { url, at, write, issue } = await setUp();
  await write("task/site/a/app.js", "script");
  await write("task/site/docs/index.html", "docs");
  await write("task/site/empty.css", "");
  await write("task/site/key.pem");
  // Truncating to a greater length extends the file, here to 67,108,865 bytes, one more than may
  // be served, without writing that much content.
  await truncate(await write("task/site/huge.png"), 64 * 1024 * 1024 + 1);
  await symlink(await write("task/site/.git/data.json"), at("task/site/git.json"));
  await symlink(await write("task/above.html"), at("task/site/out.html"));

  // "/a" is a folder without an index page, and "out.html" is a link that leaves the root, so both
  // count as missing. "git.json" stays inside the root but its real path has a blocked segment,
  // hence 403. "/%E0" is an incomplete escape that fails to decode, hence 400.
  const expected = {
    [new URL(url).pathname]: "entry",
    "/": "entry",
    "/a/./app.js?v=1": "script",
    "/docs": "docs",
    "/empty.css": "",
    "/a": 404,
    "/about": 404,
    "/out.html": 404,
    "/../above.html": 403,
    "/%2e%2e/above.html": 403,
    "/a//app.js": 403,
    "/a/.ENV.local": 403,
    "/git.json": 403,
    "/huge.png": 413,
    "/key.pem": 415,
    "/%E0": 400,
  };
  const results = await Promise.all(Object.keys(expected).map(async (path) => [path, await get(url, path)]));
  expect(Object.fromEntries(results)).toEqual(expected);
  // The same path gave 404 above. Accepting HTML marks it as a page's own route, for which the
  // entry file is sent.
  expect(await get(url, "/about", { headers: { accept: "text/html" } })).toBe("entry");
  expect(await get(url, "/", { method: "HEAD" })).toBe("");
  expect(await get(url, "/", { method: "POST" })).toBe(405);
  // A bare IP address carries no token, so the request is turned away before a grant is looked up.
  expect(await get(url, "/", { headers: { host: "127.0.0.1" } })).toBe(404);
  await expect(issue(at("task/site/out.html"))).rejects.toThrow("WORKBENCH_WEB_PREVIEW_SCOPE_DENIED");
});

test("a page's link is opened unasked only if its file names the address", async () => {
  const { url, write, issue, server } = await setUp();
  const names = `<a href="https://a.example/?b=1&amp;c=2">`;
  const page = await issue(await write("task/site/page.html", `${names}<a href="https://b.example">图</a>`));
  // The first address matches once "&amp;" in the file is read as "&", and the second once its
  // final slash is dropped. The third adds a parameter that the file lacks. The fourth decodes to
  // the host followed by "/图", while in the file a quote and a bracket stand between the two.
  const cases = {
    "https://a.example/?b=1&c=2": true,
    "https://b.example/": true,
    "https://a.example/?b=1&c=2&d=hunter2": false,
    "https://b.example/%E5%9B%BE": false,
  };
  const results = await Promise.all(
    Object.keys(cases).map(async (address) => [address, await server.mayLeadTo(page, address)]),
  );
  expect(Object.fromEntries(results)).toEqual(cases);
  expect(await server.mayLeadTo(url, "https://b.example/")).toBe(false);
  // A page from another host is not one of this server's, so the rule doesn't apply to it.
  expect(await server.mayLeadTo("https://office.example/", "https://b.example/")).toBe(true);
});

test("a preview ends with the login that requested it, even in the middle of a request", async () => {
  const { url, identity, loadIdentity } = await setUp();
  // One request loads the identity twice, before and after the file is located. The first answer
  // still fits the grant and the second has another login, so the 403 comes from the second check.
  loadIdentity.mockResolvedValueOnce(identity).mockResolvedValueOnce({ ...identity, loginSessionId: "next" });
  expect(await get(url, "/")).toBe(403);
  loadIdentity.mockRejectedValue(new Error("DESKTOP_AUTH_REQUIRED"));
  expect(await get(url, "/")).toBe(403);
});

test("an address is valid for half an hour, and until 32 newer ones exist", async () => {
  const { url, server, issue } = await setUp();
  // Changes the scheme, adds a user name and changes the port, one at a time, with the token left
  // valid in each.
  const altered = [url.replace("http:", "https:"), url.replace("//", "//user@"), url.replace(/:\d+/, ":1")];
  expect([url, ...altered].filter((address) => server.isAllowedUrl(address))).toEqual([url]);

  const second = await issue();
  // The setup made one address and `second` is the next, so these bring the total to 33. Only the
  // very first has to give way to the limit of 32.
  await Promise.all(Array.from({ length: 31 }, () => issue()));
  expect([await get(url, "/"), await get(second, "/")]).toEqual([410, "entry"]);

  // Without fake timers this moves only the date, so sockets keep working. The grant ends exactly
  // at its limit, since its expiry must be later than now.
  vi.setSystemTime(Date.now() + 30 * 60_000);
  onTestFinished(() => void vi.useRealTimers());
  expect([server.isAllowedUrl(second), await get(second, "/")]).toEqual([false, 410]);
});
