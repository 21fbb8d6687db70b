/*
 * Runs the shell against a real browser, with pages written to a temporary folder and frames
 * served by a local HTTP server. All tests share one shell, one server and the `requested` list,
 * and run in the order written here. After each test the remaining windows are destroyed, so the
 * next one starts with none. The tests drive a page through `evaluate` or raw input, then wait for
 * events or poll, because the effects arrive asynchronously from other processes.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openDesktopShell, type ShellWindow } from "../index.ts";
import type { WebPage } from "./webPage.ts";
import { processesWith } from "../testing/processes.ts";

/**
 * The unique name also serves `processesWith`, which picks out the processes of this run by it.
 */
const folder = mkdtempSync(path.join(tmpdir(), "windows-"));
const page = path.join(folder, "index.html");
const bridge = path.join(folder, "bridge.js");
const pageScript = path.join(folder, "page.js");
const shell = openDesktopShell({
  name: "Windows test",
  folder: path.resolve(import.meta.dirname, "../../.."),
  environment: { ...process.env, CORVANE_HEADLESS: "1" },
});
shell.application.setUserDataPath(path.join(folder, "data"));
// Returns each payload unchanged, so `invoke("echo", "hello")` yields "hello" only if the whole
// way to the host and back works.
shell.requests.handle(async (_, payload) => payload);

/** Records the requested paths. */
const requested: string[] = [];
const server = createServer(({ url = "" }, response) => {
  requested.push(url);
  const link =
    url === "/contact"
      ? `<a href="mailto:ann@example.com" style="position: fixed; inset: 0">`
      : `<a href="https://example.com/above" target="_top">`;
  response.setHeader("content-type", "text/html").end(link);
});

beforeAll(async () => {
  // Port 0 lets the system choose a free one, so the address can be read, and the page written,
  // only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  writeFileSync(bridge, `shellPage.expose("host", shellPage);`);
  writeFileSync(pageScript, `shellPageContext.expose("host", { invoke: "promise" });`);
  writeFileSync(
    page,
    `<!doctype html><title>Page</title>
    <a id="leave" href="https://example.com/leave"></a>
    <a id="window" href="https://example.com/window" target="_blank"></a>
    <iframe src="${outside}/allowed"></iframe><iframe src="${outside}/refused"></iframe>`,
  );
});
afterEach(async () => {
  // `destroy` asks no `close` listener, but only posts a command; a window leaves the list once
  // the browser reports it gone, hence the poll.
  for (const window of shell.windows()) window.destroy();
  await expect.poll(() => shell.windows()).toEqual([]);
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Resolves when the window is attached, which leaves time to set a policy or listen for `loaded`.
 */
const open = () => shell.createWindow({ page, bridge, pageScript, title: "Test", width: 700, height: 500 });

/** Resolves with the arguments of the next event of this name. */
function next(
  events: { once(name: never, listener: (...values: never[]) => void): unknown },
  name: string,
): Promise<unknown[]> {
  // The listener is registered before this returns, so call it ahead of whatever triggers the
  // event; an earlier event is missed.
  return new Promise((resolve) => {
    events.once(name as never, (...values: unknown[]) => resolve(values));
  });
}

async function openLoaded(): Promise<ShellWindow> {
  const window = await open();
  await next(window.page, "loaded");
  return window;
}

test("a page stays where it is, and its policy decides about everything else", async () => {
  const window = await open();
  const events: string[] = [];
  // Set before `loaded`, since the page's two frames are requested while it loads.
  window.page.setNavigationPolicy({
    newWindow: (url) => events.push(`window ${url}`),
    leave: (url) => events.push(`leave ${url}`),
    frame: (url) => !url.endsWith("/refused"),
  });
  await next(window.page, "loaded");
  // Five attempts but four events: `open("/own")` reaches neither callback.
  await window.page.evaluate(`
    document.querySelector("#leave").click();
    document.querySelector("#window").click();
    open("https://example.com/open");
    open("/own");
    location.href = "https://example.com/script";
  `);
  await expect
    .poll(() => events)
    .toEqual([
      "leave https://example.com/leave",
      "window https://example.com/window",
      "window https://example.com/open",
      "leave https://example.com/script",
    ]);
  expect(await window.page.evaluate(`host.invoke("echo", "hello")`)).toBe("hello");
  // The list is never reset, so this exact match relies on running before the test that requests
  // `/contact`.
  expect(requested).toEqual(["/allowed"]);
});

test("an address for mail that is clicked in a guest view goes to the application", async () => {
  const window = await openLoaded();
  const opened: string[] = [];
  window.page.setNavigationPolicy({
    newWindow: (url) => opened.push(url),
    leave: () => undefined,
    frame: () => true,
    guest: () => true,
  });
  const guest = `http://127.0.0.1:${(server.address() as AddressInfo).port}/contact`;
  await window.page
    .evaluate(`document.body.innerHTML = \`<iframe src="${guest}" data-partition="test" credentialless
    sandbox="allow-scripts allow-same-origin" style="position: fixed; inset: 0"></iframe>\``);
  const { session } = window.page as WebPage;
  // Real input is needed here: a script in the page cannot reach into a frame of another origin.
  // The link fills the frame, so any point in it will do.
  const click = (type: string) =>
    session.send("Input.dispatchMouseEvent", { type, x: 60, y: 60, button: "left", clickCount: 1 });
  // The guest may still be loading.
  await expect
    .poll(async () => {
      await click("mousePressed");
      await click("mouseReleased");
      // Repeated clicks may add the address more than once; only the first entry counts.
      return opened[0];
    })
    .toBe("mailto:ann@example.com");
});

test("a page whose process died is loaded again", async () => {
  const { page: dead } = await openLoaded();
  const gone = next(dead, "process-gone");
  for (const { pid, command } of processesWith(folder)) {
    // Kills the page processes only; the browser itself has to survive to report the loss and
    // reload. Signal 9 is the exit code expected below.
    if (command.includes("--type=renderer")) process.kill(pid, "SIGKILL");
  }
  expect(await gone).toEqual([{ reason: "killed", exitCode: 9 }]);
  await expect(dead.evaluate("1")).rejects.toThrow("The page is gone");
  const loaded = next(dead, "loaded");
  dead.reload();
  await loaded;
  expect(await dead.evaluate(`host.invoke("echo", "hello")`)).toBe("hello");
});

test("a window closes unless a listener cancels it, and the browser exits with the last one", async () => {
  const [first, second] = await Promise.all([openLoaded(), open()]);
  const objecting = next(first, "close");
  const dispose = first.on("close", (event) => event.preventDefault());
  first.close();
  await objecting;
  second.close();
  await next(second, "closed");
  // A window is taken off the list before it emits `closed`, so the second is already missing
  // here, while the first has outlived its own `close`.
  expect(shell.windows()).toEqual([first]);
  dispose();
  first.close();
  await next(shell.application, "window-all-closed");
  // The event is emitted while the browser is still shutting down, so its processes may linger for
  // a moment.
  await expect.poll(() => processesWith(folder)).toEqual([]);
});
