/*
 * Checks over real HTTP which files of a page's folder are served and which requests are refused.
 * A temporary folder holds `pages` and a text file beside it; the transport is given the entry
 * page once, and each case then compares the status and body of one request. Refusals here are a
 * 404 with an empty body.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPageTransport } from "./pageTransport.ts";

const folder = mkdtempSync(path.join(tmpdir(), "corvane-files-"));
const transport = createPageTransport();

beforeAll(async () => {
  mkdirSync(path.join(folder, "pages"));
  // It exists beside `pages`, so a 404 for it shows a refusal and not a missing file.
  writeFileSync(path.join(folder, "secret.txt"), "secret");
  writeFileSync(path.join(folder, "pages/index.html"), "<head></head>page");
  writeFileSync(path.join(folder, "pages/main-AbCd1234.js"), "script");
  await transport.listen();
  transport.address({
    page: path.join(folder, "pages/index.html"),
    bridge: path.join(folder, "bridge.js"),
    title: "",
    width: 1,
    height: 1,
  });
});
afterAll(async () => {
  await transport.close();
  rmSync(folder, { recursive: true });
});

/**
 * The port is read from the transport's host rules, while the `host` header names the page's host.
 * A case's own headers come last and can replace it.
 */
async function get(address: string, headers: Record<string, string> = {}): Promise<[number, string]> {
  const port = Number(/127\.0\.0\.1:(\d+)/.exec(transport.hostRules)?.[1]);
  const options = { port, path: address, headers: { host: "corvane.localhost", ...headers } };
  const [response] = (await once(request(options).end(), "response")) as [IncomingMessage];
  return [response.statusCode ?? 0, await text(response)];
}

// In `%2e%2e%2fsecret.txt` the encoded slash keeps URL parsing from resolving the dots.
// `PageFiles` decodes it to `../secret.txt`, and the joined path then no longer starts with the
// folder.
test.each([
  ["a file of the page's folder", "/pages/main-AbCd1234.js", {}, [200, "script"]],
  [
    "the entry page without the shell's script in a frame",
    "/pages/index.html",
    {},
    [200, "<head></head>page"],
  ],
  ["nothing outside the folder", "/pages/%2e%2e%2fsecret.txt", {}, [404, ""]],
  ["nothing of another folder", "/secret.txt", {}, [404, ""]],
  ["nothing to another host name", "/pages/index.html", { host: "localhost" }, [404, ""]],
  ["no other document to a window", "/pages/main-AbCd1234.js", { "sec-fetch-dest": "document" }, [404, ""]],
  [
    "no worker that could respond for the page",
    "/pages/main-AbCd1234.js",
    { "service-worker": "script" },
    [404, ""],
  ],
])("serves %s", async (_, address, headers, response) => {
  expect(await get(address, headers)).toEqual(response);
});
