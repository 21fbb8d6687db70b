/*
 * Drives a real headless browser against a local office platform, once through the whole sign-in
 * engine and otherwise through the browser class alone. The class talks to the browser over its
 * pipe; `look` connects to the same process through a debugging port, to click and to inspect as a
 * person would. What is left in the profile folder shows whether browsers and logins have gone.
 */
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { startOfficePlatform } from "../../../../platform/office-platform/site.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { keltIntegration } from "../keltIntegration.ts";
import { OstrelKeltExternalBrowser, type LaunchProcess } from "./externalBrowser.ts";

const CLI = path.join(import.meta.dirname, "../../../../platform/office-platform/ostrel-work-cli/index.js");
/**
 * Partition keys have to be 64 lower-case hex digits.
 */
const KEY = "a".repeat(64);

/** As the application starts it here, with a port for the test's own eyes. */
const launch: LaunchProcess = (executable, flags, options) =>
  spawn(
    executable,
    [
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      "--headless=new",
      "--remote-debugging-port=0",
      ...flags,
    ],
    options,
  );

/**
 * The "profiles" folder doesn't exist yet, so a test can tell that nothing was launched from its
 * absence.
 */
async function openBrowser(isTemporary = false) {
  const root = path.join(await temporaryFolder(), "profiles");
  const browser = new OstrelKeltExternalBrowser(root, launch, isTemporary);
  onTestFinished(() => browser.dispose());
  return { root, browser };
}

/**
 * Profiles lie two levels down: a folder for the running application, and in it one for each
 * profile.
 */
const profilesIn = (root: string) =>
  existsSync(root)
    ? readdirSync(root).flatMap((name) =>
        readdirSync(path.join(root, name)).map((each) => path.join(root, name, each)),
      )
    : [];

/** The browser's window, for a person's clicks. */
async function look(root: string): Promise<Page> {
  // Chromium chooses a free port for `--remote-debugging-port=0` and writes it to the first line
  // of this file in its profile. The path is worked out anew on each poll, as the profile may not
  // exist at first.
  const portFile = () => path.join(profilesIn(root)[0] ?? "", "DevToolsActivePort");
  await vi.waitUntil(() => existsSync(portFile()));
  const [port] = readFileSync(portFile(), "utf8").split("\n");
  const seen = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  onTestFinished(() => seen.close());
  return vi.waitUntil(() => seen.contexts()[0]?.pages()[0]);
}

test("people sign in to the office platform in a browser of its own, which goes with the login", async () => {
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const { root, browser } = await openBrowser();
  const kelt = keltIntegration(await temporaryFolder(), () => ({
    resolveCli: async () => CLI,
    authorizationBrowser: {
      open: (url, key, signal) => browser.openAuthorization(url, key, signal),
      cookieHeader: (origin, key, signal) => browser.authorizationCookieHeader(origin, key, signal!),
      untilClosed: (key, signal) => browser.authorizationClosed(key, signal),
      forget: (key) => browser.forget(key),
    },
  }));
  const { engine } = await kelt.load();
  const scope = { tenantId: "t", workspaceId: "w", actorId: "a", applicationId: "app" };
  const application = { id: "app", pcBaseUrl: site.origin };
  async function signIn() {
    // `ensureAuthorization` settles only at the end of the sign-in, so its callback tells when the
    // page can be looked at.
    const opened = Promise.withResolvers<void>();
    const signingIn = engine.ensureAuthorization(scope, application, "en-US", undefined, opened.resolve);
    await opened.promise;
    return { signingIn, page: await look(root) };
  }
  const abandoned = await signIn();
  // The browser ends with its last window.
  const isCancelled = expect(abandoned.signingIn).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_CANCELLED");
  await abandoned.page.close();
  await isCancelled;

  const { signingIn, page } = await signIn();
  await page.locator("button[value='1001']").click();
  // A second click on "sign in" brings the same tab back.
  await engine.reopenAuthorization(scope);
  await page.getByRole("button", { name: /Allow|允许/ }).click();
  expect(await signingIn).toMatchObject({ status: "AUTHORIZED", workflowAuthorized: true });
  await page.waitForURL(`${site.origin}/`);
  // Still one page: reopening has reused the tab.
  expect(page.context().pages()).toHaveLength(1);
  const { items } = await engine.todoSyncPage(scope, application, "PENDING", 1);
  expect(items.length).toBeGreaterThan(0);

  // Noted before `revoke`, since afterwards the folder can't be found by listing.
  const [profile = ""] = profilesIn(root);
  await engine.revoke(scope);
  expect(existsSync(profile)).toBe(false);
  expect(await engine.status(scope, application)).toEqual({ status: "AUTH_REQUIRED" });
});

test("the site's pages get the member's login, and their scripts none of its tickets", async () => {
  const { root, browser } = await openBrowser();
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  // Neither piece has a name: "=x" has nothing before its equals sign and "b" has no equals sign.
  // No cookie is left to open the page with.
  await expect(browser.open(site.origin, "=x; b", KEY)).rejects.toThrow("OSTREL_KELT_SESSION_INVALID");
  await expect(browser.open("file:///etc/passwd", "a=1", KEY)).rejects.toThrow(
    "OSTREL_KELT_TODO_URL_INVALID",
  );
  // Both refusals come before the launch, so there is no profile.
  expect(profilesIn(root)).toEqual([]);
  await browser.open(`${site.origin}/login`, "TIRVEXID=1; CASTGC=2; agenttype=x", KEY);
  const page = await look(root);
  await page.waitForURL(/login/);
  // The page's scripts don't see CASTGC, while the header read from the browser's own store below
  // still has it. The `agenttype` passed in has been replaced.
  expect(await page.evaluate("document.cookie")).toBe("TIRVEXID=1; agenttype=Corvane");
  expect(await page.evaluate("navigator.userAgent")).toMatch(/ AgentType=Corvane,IsAgent=true$/);
  expect(await browser.cookieHeader(site.origin, KEY)).toBe("TIRVEXID=1; CASTGC=2; agenttype=Corvane");
});

test("no profile outlives its browser, the application or the next start after a crash", async () => {
  const { root, browser } = await openBrowser(true);
  // Laid out like the folder of an earlier run, with a login left in it.
  await mkdir(path.join(root, "1-crashed", KEY), { recursive: true });
  await writeFile(path.join(root, "1-crashed", KEY, "Cookies"), "login");
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const address = `${site.origin}/login`;
  // A second click while the browser starts.
  await Promise.all([browser.openAuthorization(address, KEY), browser.openAuthorization(address, KEY)]);
  // Two simultaneous calls have made one profile, and the crashed run's folder is gone.
  const [first = "", ...others] = profilesIn(root);
  expect(others).toEqual([]);
  expect(first).not.toContain("1-crashed");
  const page = await look(root);
  expect(page.context().pages()).toEqual([page]);
  expect(page.url()).toBe(address);
  // The user closes the window, and tries again.
  const window = await page.context().browser()!.newBrowserCDPSession();
  // The connection may end before the answer arrives.
  await window.send("Browser.close").catch(() => undefined);
  // In temporary mode the profile is deleted once the process has ended, whoever closed it.
  await vi.waitUntil(() => !existsSync(first));
  await browser.openAuthorization(address, KEY);
  const launching = browser.openAuthorization(address, "b".repeat(64));
  // Attached before `dispose`, so that the rejection has a handler when it comes.
  const refused = expect(launching).rejects.toThrow("OSTREL_KELT_EXTERNAL_BROWSER_CLOSED");
  await browser.dispose();
  await refused;
  expect(profilesIn(root)).toEqual([]);
  // Disposal is final: a later call is refused and starts no new browser.
  await expect(browser.openAuthorization(address, KEY)).rejects.toThrow(
    "OSTREL_KELT_EXTERNAL_BROWSER_CLOSED",
  );
});
