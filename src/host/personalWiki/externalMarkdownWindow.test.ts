/*
 * Drives the window manager with fake windows that record what is sent to them. The start helper
 * returns the manager with a list of the windows it asked for, so the tests can count them, read
 * their queries and play the page's part through reportUnsavedText.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import type { SurfaceOptions } from "../window/surfaceWindow.ts";
import { cancellable, fakeWindow } from "../testing/fakeShell.ts";
import { ShellExternalMarkdownWindowManager } from "./externalMarkdownWindow.ts";

function start() {
  const opened: { readonly options: SurfaceOptions; readonly window: ReturnType<typeof fakeWindow> }[] = [];
  const manager = new ShellExternalMarkdownWindowManager(
    {
      async open(options) {
        const window = fakeWindow();
        opened.push({ options, window });
        return window;
      },
    },
    "linux",
  );
  return { manager, opened };
}

test("a burst of files shares one window, and none is lost before its page listens", async () => {
  const { manager, opened } = start();
  const ids = [randomUUID(), randomUUID(), randomUUID()] as const;
  // The first call sets the current window before its first await, so the other two find it and
  // queue their tabs instead of opening more.
  await Promise.all([
    manager.open(ids[0], "\u0000\n"),
    manager.open(ids[1], `${"😀".repeat(100)}.md`),
    manager.open(ids[2], "c.md"),
  ]);
  expect(opened.length).toBe(1);
  const [{ options, window } = { options: undefined, window: fakeWindow() }] = opened;
  // A name of control characters alone is blank after trimming and falls back to "Markdown".
  expect(options?.query).toEqual({ sourceId: ids[0], title: "Markdown", titlebarInset: "false" });
  expect(window.sent).toEqual([]);
  await manager.reportUnsavedText(false);
  expect(window.sent.map(([, tab]) => tab)).toEqual([
    { sourceId: ids[1], title: "😀".repeat(90) },
    { sourceId: ids[2], title: "c.md" },
  ]);

  window.minimize();
  await manager.open(ids[0], "a.md");
  // Two tabs came from the queue; the third went straight to the page, which listens by now.
  expect([window.minimized, window.focused, window.sent.length]).toEqual([false, true, 3]);
  window.destroy();
  await manager.open(ids[0], "a.md");
  expect(opened.length).toBe(2);
  await expect(manager.open("../a.md", "a.md")).rejects.toThrow("DOCUMENT_INVALID");
});

test("the window asks before it closes with unsaved text", async () => {
  const { manager, opened } = start();
  await manager.open(randomUUID(), "a.md");
  const window = opened[0]?.window ?? fakeWindow();
  const isPrevented = () => {
    const event = cancellable();
    window.emit("close", event);
    return event.prevented;
  };
  // While this flag is set, a close is held back and the page is told; clearing it lets the next
  // close through.
  await manager.reportUnsavedText(true);
  expect([isPrevented(), window.sent.at(-1)?.[0]]).toEqual([true, "personalWiki:external-markdown-closing"]);
  await manager.reportUnsavedText(false);
  expect(isPrevented()).toBe(false);
});
