import { rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Browser, type BrowserOptions } from "../../browser/browser.ts";
import type { MessageBox } from "../../interface.ts";

const SIZE = { width: 520, height: 240 };

const escapeHtml = (text: string) => text.replaceAll(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`);

/** Runs a browser of its own in a temporary folder: the usual one may be full, or held by a frozen process. */
export async function showFatalError(
  options: Omit<BrowserOptions, "hostRules" | "headless">,
  { title, message, detail = "" }: Pick<MessageBox, "title" | "message" | "detail">,
): Promise<void> {
  const html = `<!doctype html><meta name="color-scheme" content="light dark"><title>${escapeHtml(title)}</title>
    <body style="margin:28px;font:14px/1.6 system-ui;overflow-wrap:anywhere">
    <h1 style="font-size:17px">${escapeHtml(message)}</h1><p>${escapeHtml(detail)}`;
  const url = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
  const profile = await mkdtemp(path.join(tmpdir(), "corvane-error-"));
  const browser = new Browser({ ...options, profile, headless: false, hostRules: "" }, url);
  // The process ends after this message, also by a signal while it still shows.
  process.once("exit", () => {
    browser.kill();
    try {
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    } catch {
      // On Windows its last processes may hold files for longer.
    }
  });
  const { browser: session } = browser.connection;
  session.on("Target.attachedToTarget", ({ targetInfo: { targetId } }) => {
    void session
      .send("Browser.getWindowForTarget", { targetId })
      .then(({ windowId }) => session.send("Browser.setWindowBounds", { windowId, bounds: SIZE }))
      .catch(() => undefined);
  });
  // On macOS the browser outlives its last window.
  session.on("Target.detachedFromTarget", () => void browser.close());
  session.post("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: "page" }],
  });
  await browser.ended;
}
