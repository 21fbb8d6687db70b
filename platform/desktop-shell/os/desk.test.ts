/*
 * Tests the shell's desktop features against a real browser: keys and menus, the clipboard, zoom,
 * and message and file dialogs. All tests share one shell, one window and one temporary folder, so
 * each leaves the page's key record, zoom and spies as the next expects them. Input goes in as
 * DevTools events through `press`, and `answer` drives a dialog while the test awaits the result
 * of the call that opened it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { DevToolsSession } from "../browser/devtools.ts";
import { openDesktopShell, type KeyInput, type ShellWindow } from "../index.ts";
import { processesWith } from "../testing/processes.ts";
import { OwnPages } from "../window/ownPages.ts";
import type { WebPage } from "../window/webPage.ts";

const folder = mkdtempSync(path.join(tmpdir(), "desk-"));
const inFolder = (name: string) => path.join(folder, name);
/**
 * The language is fixed because the dialog tests look for English words such as "already exists".
 */
const shell = openDesktopShell({
  name: "Desk test",
  folder: path.resolve(import.meta.dirname, "../../.."),
  environment: { ...process.env, CORVANE_HEADLESS: "1", LANG: "en_US.UTF-8" },
});
// The data lies inside `folder`, so that `afterAll` can find the browser's processes by that path
// and remove everything at once.
shell.application.setUserDataPath(inFolder("data"));

let window: ShellWindow;
let session: DevToolsSession;

beforeAll(async () => {
  writeFileSync(inFolder("bridge.js"), "");
  // `keys` is a global, so that tests can read it by evaluation. The page cancels only "k", which
  // lets a test tell an accelerator that the page has claimed from one that it left alone.
  writeFileSync(
    inFolder("index.html"),
    `<!doctype html><textarea autofocus></textarea><script>
    keys = [];
    addEventListener("keydown", (event) => {
      keys.push(event.key);
      if (event.key === "k") event.preventDefault();
    }, true);</script>`,
  );
  const files = { page: inFolder("index.html"), bridge: inFolder("bridge.js") };
  window = await shell.createWindow({ ...files, title: "Desk", width: 800, height: 600 });
  await new Promise<void>((resolve) => window.page.once("loaded", resolve));
  // The cast reaches the DevTools session, which the shell's public page type does not offer.
  session = (window.page as WebPage).session;
});
afterAll(async () => {
  window.destroy();
  // The browser writes to the folder until it has ended.
  await vi.waitUntil(() => processesWith(folder).length === 0);
  rmSync(folder, { recursive: true, force: true });
});

const characters: Readonly<Record<string, string>> = { Enter: "\r" };

/** Sends a key as the user's keyboard would, with an optional "Ctrl+" prefix. */
async function press(page: DevToolsSession, name: string): Promise<void> {
  const control = name.startsWith("Ctrl+");
  const key = control ? name.slice(5) : name;
  // Only keys that type something carry text: "a" gives "a" and Enter gives "\r", while "Ctrl+w"
  // and "ArrowDown" give none.
  const text = control ? undefined : (characters[key] ?? (key.length === 1 ? key : undefined));
  const codes: Readonly<Record<string, number>> = { Enter: 13, Escape: 27, Tab: 9, ArrowDown: 40 };
  // Keys outside the table use the code of their capital letter: "w" becomes "W", which is 87.
  const windowsVirtualKeyCode = codes[key] ?? key.toUpperCase().charCodeAt(0);
  const event = { key, windowsVirtualKeyCode, modifiers: control ? 2 : 0 };
  await page.send("Input.dispatchKeyEvent", { type: "keyDown", ...event, ...(text && { text }) });
  // A dialog may be closed by then.
  page.post("Input.dispatchKeyEvent", { type: "keyUp", ...event });
}

test("a consumed key is for the application alone; a menu's accelerator waits for the page", async () => {
  const received: string[] = [];
  const item = (accelerator: string) => ({ accelerator, click: () => received.push(accelerator) });
  shell.menus.setApplicationMenu([{ submenu: ["Ctrl+W", "CmdOrCtrl+K", "CmdOrCtrl+T"].map(item) }]);
  window.page.on("key", ({ key }: KeyInput) => received.push(`key ${key}`));
  // The check for "keyDown" keeps the release of the same key from being reported as a second
  // press.
  window.page.consumeKeys(({ type, key, control }) => type === "keyDown" && control && key === "w");
  // The page has received the rules by the time it responds.
  await window.page.evaluate("0");
  for (const key of ["Ctrl+w", "Ctrl+k", "Ctrl+t", "a"]) await press(session, key);
  // Ctrl+W is consumed, so its menu item stays silent; Ctrl+K is cancelled by the page; Ctrl+T
  // passes through the page unclaimed and fires. A plain "a" matches no rule.
  await expect.poll(() => received).toEqual(["key w", "CmdOrCtrl+T"]);
  // "w" is missing because the page never saw it. `splice(0)` also empties the record, which the
  // next test expects to find empty.
  expect(await window.page.evaluate("keys.splice(0)")).toEqual(["k", "t", "a"]);
});

test("a context menu edits the text below it and leaves the page alone", async () => {
  const value = `document.querySelector("textarea").value`;
  await window.page.evaluate(`${value} = "some words"; document.querySelector("textarea").select()`);
  const dispose = window.page.on("context-menu", ({ canCut, selectedText, x, y }) => {
    expect({ canCut, selectedText }).toEqual({ canCut: true, selectedText: "some words" });
    shell.menus.popup(window, ["separator", { label: "Cut", role: "cut" }], { x, y });
  });
  const place = { x: 20, y: 20, button: "right", clickCount: 1 };
  await session.send("Input.dispatchMouseEvent", { type: "mousePressed", ...place });
  await session.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...place });
  // The menu is drawn as a popover in the page itself; keys sent before it exists would go to the
  // text field.
  await expect.poll(() => window.page.evaluate("document.querySelector('[popover]') !== null")).toBe(true);
  // One step down reaches "Cut", since the separator above it can't be chosen.
  await press(session, "ArrowDown");
  await press(session, "Enter");
  await expect.poll(() => window.page.evaluate(value)).toBe("");
  // The menu's arrow and Enter keys must not show up in the page's own listener.
  expect(await window.page.evaluate("keys.splice(0)")).toEqual([]);
  expect(await shell.clipboard.readText()).toBe("some words");
  dispose();
});

test("the clipboard preserves text exactly", async () => {
  // Quotes, a backtick, "${x}", a line separator and a closing script tag would each be at risk if
  // the text were put into a script unescaped.
  const text = `"中文" \`\${x}\` \u2028 </script>\n\ttab`;
  await shell.clipboard.writeText(text);
  expect(await shell.clipboard.readText()).toBe(text);
});

test("the clipboard takes text, formatting and a picture at once, and pictures are decoded", async () => {
  // A bitmap of one pixel: 54 bytes of headers, then one row of 3 colour bytes padded to 4, which
  // makes 58. The pixel stays zero.
  const bitmap = Buffer.alloc(58);
  bitmap.write("BM");
  bitmap.writeUInt32LE(58, 2);
  bitmap.writeUInt32LE(54, 10);
  bitmap.writeUInt32LE(40, 14);
  bitmap.writeInt32LE(1, 18);
  bitmap.writeInt32LE(1, 22);
  bitmap.writeUInt16LE(1, 26);
  bitmap.writeUInt16LE(24, 28);
  const png = await shell.images.toPng(bitmap);
  // The PNG signature has these letters at bytes 1 to 3. A failed decoding gives an empty string
  // here, and so a readable failure.
  expect(Buffer.from(png ?? []).toString("latin1", 1, 4)).toBe("PNG");
  expect(await shell.images.toPng(Buffer.from("no picture"))).toBeUndefined();

  const html = `<div data-mark="message-1"><p><b>Plan</b> für Q1</p></div>`;
  await shell.clipboard.write({ text: "Plan für Q1", html, png });
  expect(await shell.clipboard.readText()).toBe("Plan für Q1");
  // Tolerates markup that the browser may add around the fragment, but requires the fragment
  // itself, data attribute included, unchanged.
  expect(await shell.clipboard.readHtml()).toContain(html);
});

test("zoom leaves the page its own measures", async () => {
  const widths = () => window.page.evaluate("innerWidth + ' ' + document.documentElement.clientWidth");
  const before = parseInt(String(await widths()));
  window.page.setZoomLevel(2);
  // A width of 800, for example, becomes 552. `innerWidth` and `clientWidth` must both report it,
  // so the page sees a smaller viewport and not a scaled one.
  const zoomed = Math.round(before / 1.45);
  await expect.poll(widths).toBe(`${zoomed} ${zoomed}`);
  window.page.setZoomLevel(0);
  await expect.poll(widths).toBe(`${before} ${before}`);
});

/**
 * The spy still calls the real method; it only records the page that each dialog opens, for
 * `answer` to pick up.
 */
const dialogs = vi.spyOn(OwnPages.prototype, "openWindow");

/** Drives the next dialog that opens: waits for some text, presses a key, and so on. */
async function answer(...steps: readonly (readonly [text: string, key?: string])[]): Promise<void> {
  await vi.waitUntil(() => dialogs.mock.results.length > 0);
  const page = await dialogs.mock.results[0]!.value;
  // Forgets this dialog, so that the next `answer` waits for a new one and doesn't take a page
  // that has closed.
  dialogs.mockClear();
  for (const [text, key] of steps) {
    // A page that can't be evaluated yet counts as showing nothing, so polling goes on.
    await expect.poll(() => page.evaluate("document.body.innerText").catch(() => "")).toContain(text);
    if (!key) continue;
    // A new page drops keys until it has been painted, and one that a key closes may never acknowledge it.
    await page.evaluate("new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))");
    await Promise.race([press(page.session, key), page.closed]);
  }
}

test("a message is answered by keys, and closed by its signal", async () => {
  const closing = new AbortController();
  const ask = (signal?: AbortSignal) =>
    shell.dialogs.message({
      parent: window,
      kind: "warning",
      title: "Title",
      message: "Sure?",
      buttons: ["Yes", "No", "Perhaps"],
      defaultButton: 1,
      cancelButton: 2,
      ...(signal && { signal }),
    });
  // Enter takes the default button, 1. Escape and the abort signal below both give the cancel
  // button, 2; as the two differ, the results can't be confused.
  expect(await Promise.all([ask(), answer(["Sure?", "Enter"])])).toEqual([1, undefined]);
  expect(await Promise.all([ask(), answer(["Sure?", "Escape"])])).toEqual([2, undefined]);
  // Aborts only once the text is visible, so the signal closes an open box and doesn't merely
  // prevent one.
  const closed = answer(["Sure?"]).then(() => closing.abort());
  expect(await Promise.all([ask(closing.signal), closed])).toEqual([2, undefined]);
});

test("over a busy page one window opens, and no other when the page is free again", async () => {
  const opened = vi.spyOn(OwnPages.prototype, "take");
  // Blocks the page's thread for 2.5 seconds. It is not awaited here, because the dialog has to
  // open and be answered meanwhile.
  const busy = window.page.evaluate("{ const end = Date.now() + 2500; while (Date.now() < end); }");
  const ask = shell.dialogs.message({
    parent: window,
    kind: "info",
    title: "Title",
    message: "Sure?",
    buttons: ["Yes", "No"],
    defaultButton: 1,
    cancelButton: 1,
  });
  expect(await Promise.all([ask, answer(["Sure?", "Enter"])])).toEqual([1, undefined]);
  await busy;
  // Leaves time for a belated second window to show itself after the page is free; the check below
  // then expects exactly one successful `take`.
  await window.page.evaluate("new Promise((done) => setTimeout(done, 200))");
  expect(opened.mock.results.map(({ value }) => value)).toEqual([true]);
  opened.mockRestore();
});

test("saving over a file asks first", async () => {
  writeFileSync(inFolder("notes.md"), "kept");
  const save = () => shell.dialogs.save({ parent: window, defaultPath: inFolder("notes.md") });
  // Waiting for "bridge.js" means that the folder has been listed; Enter then accepts the proposed
  // name.
  const question = ["bridge.js", "Enter"] as const;
  // Tab moves from the default answer to the one that agrees to replace the file.
  const agreed = answer(question, ["already exists", "Tab"], ["already exists", "Enter"]);
  expect(await Promise.all([save(), agreed])).toEqual([inFolder("notes.md"), undefined]);
  // Enter without Tab takes the default, which refuses and leads back to the file dialog; Escape
  // there cancels the whole save.
  const refused = answer(question, ["already exists", "Enter"], ["File Name", "Escape"]);
  expect(await Promise.all([save(), refused])).toEqual([undefined, undefined]);
  // Even the agreed save leaves the file as it was: the dialog only returns a path, and writing is
  // up to the caller.
  expect(readFileSync(inFolder("notes.md"), "utf8")).toBe("kept");
});

test("files are found by typing", async () => {
  const opened = shell.dialogs.open({ defaultPath: folder, select: "files" });
  // Typing "i" moves the choice to "index.html", the only file here whose name begins with it, and
  // Enter opens that one.
  await answer(["bridge.js", "i"], ["bridge.js", "Enter"]);
  expect(await opened).toEqual([inFolder("index.html")]);
});
