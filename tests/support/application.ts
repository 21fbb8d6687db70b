/** Starts the built application as a user would, in a folder of its own, and drives its real window. */
import { execFileSync, spawn, type ChildProcess } from "node:child_process";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { chromium, type Browser, type Page } from "playwright-core";
import { findBrowser } from "../../platform/desktop-shell/browser/find.mjs";
import { newestBuild } from "../../scripts/builds.mjs";
import { WAIT_LIMIT_MS } from "../../scripts/testLimits.ts";

/** On the small one that a browser without a screen imagines, the window would not have its usual size. */
const SCREEN = "--screen-info={1600x1000}";

export interface Instance {
  /** Holds everything that the instance writes. */
  readonly folder: string;
  readonly userData: string;
  readonly environment: NodeJS.ProcessEnv;
  /** Another start of the same application. */
  start(...commandLine: string[]): ChildProcess;
  /** The main window's page once it is there. */
  window(): Promise<Page>;
  /** Processes that still run with this instance's folder on their command line. */
  leftovers(): number[];
  dispose(): Promise<void>;
}

export function createInstance(
  environment: NodeJS.ProcessEnv = {},
  browserSwitches: readonly string[] = [],
): Instance {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-test-"));
  const userData = path.join(folder, "desktop");
  // The application talks to its browser over a pipe; a port beside it lets the test look in.
  const browserWrapper = path.join(folder, "browser.sh");
  const switches = ["--remote-debugging-port=0", SCREEN, ...browserSwitches].map((each) => `'${each}'`);
  writeFileSync(browserWrapper, `#!/bin/sh\nexec "${findBrowser()}" ${switches.join(" ")} "$@"\n`);
  chmodSync(browserWrapper, 0o755);
  const started: ChildProcess[] = [];
  let connected: Browser | undefined;

  const instance: Instance = {
    folder,
    userData,
    environment: {
      ...process.env,
      // Managed conversation folders are created in the home directory.
      HOME: folder,
      CORVANE_HEADLESS: "1",
      CORVANE_DEV_INSTANCE_ROOT: folder,
      CORVANE_BROWSER: browserWrapper,
      LANGUAGE: "zh_CN",
      LANG: "zh_CN.UTF-8",
      // Nothing answers there, whatever else runs on this machine.
      CORVANE_DEV_API_URL: "http://127.0.0.1:9",
      ...environment,
    },
    start(...commandLine) {
      const host = path.join(newestBuild(), "host/main.js");
      const child = spawn(process.execPath, [host, ...commandLine], {
        env: instance.environment,
        stdio: ["ignore", "inherit", "inherit"],
      });
      started.push(child);
      return child;
    },
    async window() {
      connected = await connect(path.join(userData, "browser", "DevToolsActivePort"), started);
      const context = connected.contexts()[0];
      if (!context) throw new Error("The browser shows no window");
      context.setDefaultTimeout(WAIT_LIMIT_MS);
      const page = context.pages()[0] ?? (await context.waitForEvent("page"));
      await leaveHoveredToasts(page);
      return page;
    },
    leftovers: () => processesWith(folder),
    async dispose() {
      await connected?.close().catch(() => undefined);
      for (const child of started) child.kill("SIGKILL");
      for (let wait = 0; instance.leftovers().length > 0 && wait < 100; wait += 1) await delay(50);
      killProcesses(instance.leftovers());
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return instance;
}

/** The next window of that surface. On a busy machine, the question what to do with a page that hangs can come first. */
export const nextWindow = (page: Page, surface: string): Promise<Page> =>
  page.context().waitForEvent("page", (opened) => opened.url().includes(`surface=${surface}`));

/** The next window in which a file or folder is chosen. */
export const nextFilePicker = (page: Page): Promise<Page> =>
  page.context().waitForEvent("page", async (opened) => {
    const files = opened.locator(".files");
    await files
      .or(opened.getByRole("alertdialog"))
      .first()
      .waitFor()
      .catch(() => undefined);
    return (await files.count().catch(() => 0)) > 0;
  });

/** Waits for its window to close, which may come before the browser has confirmed the click. */
export async function confirmFilePicker(picker: Page): Promise<void> {
  const closed = picker.waitForEvent("close");
  void picker
    .locator("button[type=submit]")
    .click()
    .catch(() => undefined);
  await closed;
}

/** A toast stays while the pointer is on it, and a test's pointer rests wherever it last clicked. */
const leaveHoveredToasts = (page: Page) =>
  page.addLocatorHandler(page.locator("[data-sonner-toast]:hover").first(), () => page.mouse.move(0, 0), {
    noWaitAfter: true,
  });

/** Removes the port's file, since by the next start that port may be another test's. */
async function connect(portFile: string, hosts: readonly ChildProcess[]): Promise<Browser> {
  for (;;) {
    const ends = hosts.map(({ exitCode, signalCode }) => exitCode ?? signalCode);
    if (!ends.includes(null)) throw new Error(`The application ended without a window: ${ends.at(-1)}`);
    try {
      const [port] = readFileSync(portFile, "utf8").split("\n");
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      rmSync(portFile, { force: true });
      return browser;
    } catch {
      await delay(20);
    }
  }
}

/** Those with this text on their command line. */
export function processesWith(text: string): number[] {
  return execFileSync("ps", ["-ww", "-eo", "pid=,args="], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.includes(text))
    .map((line) => Number.parseInt(line, 10));
}

/** Some may have ended since they were listed, or with those before them. */
export function killProcesses(ids: readonly number[]): void {
  for (const id of ids) {
    try {
      process.kill(id, "SIGKILL");
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "ESRCH") throw failure;
    }
  }
}
