/** A window of the desktop shell, in this process, on a page and a bridge script written for one test. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser } from "../../platform/desktop-shell/browser/find.mjs";
import { Menus } from "../../platform/desktop-shell/os/input/menus.ts";
import type { ShellWindow } from "../../platform/desktop-shell/interface.ts";
import type { ShellPage } from "../../platform/desktop-shell/page.ts";
import { createPageTransport } from "../../platform/desktop-shell/transport/pageTransport.ts";
import type { PageTransport, PageTarget } from "../../platform/desktop-shell/transport/types.ts";
import { Windows } from "../../platform/desktop-shell/window/windows.ts";

/**
 * What a test holds while the window is open. The transport is the test's end of the connection
 * and the target is the page as the transport knows it.
 */
export interface TestWindow {
  readonly folder: string;
  readonly transport: PageTransport;
  readonly window: ShellWindow;
  readonly target: PageTarget;
  /** Runs the body of an asynchronous function in the page, where `host` is the `ShellPage`. */
  run(body: string): Promise<unknown>;
  /**
   * Needed after each test, since the browser, the transport and the folder stay until then.
   */
  close(): Promise<void>;
}

/**
 * Tells the page script which members answer with a promise and which at once. The Record type
 * makes the type check fail when `ShellPage` gains a member that isn't listed here.
 */
const shellPageMembers: Record<keyof ShellPage, "promise" | "value"> = {
  expose: "value",
  invoke: "promise",
  send: "value",
  sendSync: "value",
  on: "promise",
  filePath: "value",
  resolveFilePath: "promise",
};

export interface TestPage {
  readonly html?: string;
  /**
   * Runs before the window is created, so what it sets up on the transport is there for the page's
   * first message.
   */
  readonly prepare?: (transport: PageTransport) => void;
}

/**
 * Writes the page and its two scripts to a folder, starts a headless browser on them, and returns
 * once the page has loaded and its target is known.
 */
export async function openTestWindow({ html = "", prepare }: TestPage = {}): Promise<TestWindow> {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-shell-"));
  const page = path.join(folder, "index.html");
  const bridge = path.join(folder, "bridge.js");
  writeFileSync(page, `<!doctype html><html><head></head><body>${html}</body></html>`);
  const pageScript = path.join(folder, "page.js");
  // The bridge exposes the whole `shellPage` under the name `host`, and the page script below
  // declares the same name with its members. The two names have to agree.
  writeFileSync(bridge, `shellPage.expose("host", shellPage);`);
  writeFileSync(pageScript, `shellPageContext.expose("host", ${JSON.stringify(shellPageMembers)});`);

  const transport = createPageTransport();
  prepare?.(transport);
  const target = Promise.withResolvers<PageTarget>();
  // The target becomes known only when the transport admits the page, so `admit` is wrapped to
  // catch it and then does its usual work. This must happen before the window is created. Binding
  // keeps `this` intact, and if more pages are admitted the promise keeps the first.
  const admit = transport.admit.bind(transport);
  transport.admit = (own) => {
    target.resolve(own);
    return admit(own);
  };
  const windows = new Windows({
    transport,
    menus: new Menus(process.platform, () => undefined),
    headless: true,
    // The profile lies in this window's own folder, so test windows share no browser state and the
    // profile goes when the folder does.
    browser: () => ({
      executable: findBrowser() as string,
      profile: path.join(folder, "browser"),
      hardwareAcceleration: false,
      environment: process.env,
      applicationId: "corvane-shell-test",
      languages: ["en-US"],
    }),
    browserGone: () => undefined,
    allClosed: () => undefined,
  });
  const window = await windows.create({ page, bridge, pageScript, title: "Test", width: 800, height: 600 });
  await new Promise<void>((resolve) => window.page.once("loaded", resolve));
  return {
    folder,
    transport,
    window,
    target: await target.promise,
    // The text becomes the body of an async function, so it may use `await` and needs a `return`
    // to give a value, as in `return document.title`.
    run: (body) => window.page.evaluate(`(async () => { ${body} })()`),
    async close() {
      // The browser ends first, because its profile is in the folder that is removed last. The
      // retries help when files there are still busy for a moment.
      await windows.end();
      await transport.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
