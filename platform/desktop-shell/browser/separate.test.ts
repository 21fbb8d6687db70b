import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { openDesktopShell, type SeparateBrowser, type SeparateBrowserOptions } from "../index.ts";
import { processesWith } from "../testing/processes.ts";

function openShell() {
  const folder = mkdtempSync(path.join(tmpdir(), "separate-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  const environment = { ...process.env, CORVANE_HEADLESS: "1" };
  const shell = openDesktopShell({
    name: "Test",
    folder: path.resolve(import.meta.dirname, "../../.."),
    environment,
  });
  shell.application.setUserDataPath(folder);
  return { folder, openBrowser: (options: SeparateBrowserOptions) => shell.openBrowser(options) };
}

async function openPage({ devTools }: SeparateBrowser) {
  const { targetId } = await devTools.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await devTools.send("Target.attachToTarget", { targetId, flatten: true });
  return devTools.below(sessionId);
}

test("its user answers every request, and what isn't answered goes nowhere", async () => {
  const outside = createServer((_, response) => response.end());
  await once(outside.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void outside.close());
  let connections = 0;
  outside.on("connection", () => connections++);
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;

  const { openBrowser } = openShell();
  const asked: string[] = [];
  const html = `<script>
    new WebSocket("${address.replace("http", "ws")}/socket");
    fetch("${address}/data").then((response) => response.text()).then((text) => (document.title = text));
  </script><img src="${address}/image">`;
  await using stack = new AsyncDisposableStack();
  const browser = await openBrowser({
    visible: false,
    async respond({ url, resourceType }) {
      asked.push(`${resourceType} ${new URL(url).pathname}`);
      const body = { "/": html, "/data": "answered" }[new URL(url).pathname];
      if (body === undefined) throw new Error("Refused");
      return { status: 200, headers: [["Content-Type", "text/html"]], body: Buffer.from(body) };
    },
  });
  stack.defer(() => browser.close());
  const page = await openPage(browser);
  await page.send("Page.navigate", { url: `${address}/` });
  const title = async () =>
    (await page.send("Runtime.evaluate", { expression: "document.title" })).result.value as unknown;
  await expect.poll(title).toBe("answered");
  await page.send("Runtime.evaluate", { expression: `void open("${address}/window")`, userGesture: true });
  await expect.poll(() => asked).toEqual(expect.arrayContaining(["Image /image", "Document /window"]));
  expect(connections).toBe(0);
});

test("a lasting profile keeps its cookies, and a temporary one leaves nothing, even after a crash", async () => {
  const { folder, openBrowser } = openShell();
  const profile = path.join(folder, "lasting");
  const cookie = {
    name: "a",
    value: "b",
    domain: "example.com",
    path: "/",
    expires: Date.now() / 1000 + 9999,
  };
  const first = await openBrowser({ visible: true, profile });
  await first.devTools.send("Storage.setCookies", { cookies: [cookie] });
  await first.close();
  const second = await openBrowser({ visible: false, profile });
  expect((await second.devTools.send("Storage.getCookies")).cookies).toMatchObject([{ value: "b" }]);
  await second.close();

  const program = `
    const { openDesktopShell } = await import(${JSON.stringify(new URL("../index.ts", import.meta.url))});
    const shell = openDesktopShell({ name: "Test", folder: ${JSON.stringify(path.resolve(import.meta.dirname, "../../.."))} });
    shell.application.setUserDataPath(process.argv[1]);
    await shell.openBrowser({ visible: false });
    console.log("open");`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", program, folder], {
    env: { ...process.env, CORVANE_HEADLESS: "1" },
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(createInterface(child.stdout), "line");
  const [left = ""] = readdirSync(path.join(folder, "browsers"));
  expect(processesWith(left)).not.toEqual([]);
  child.kill("SIGKILL");
  await expect.poll(() => processesWith(left)).toEqual([]);

  await (await openBrowser({ visible: false })).close();
  expect(readdirSync(path.join(folder, "browsers"))).toEqual([]);
  expect(readdirSync(tmpdir())).not.toContain(left);
});
