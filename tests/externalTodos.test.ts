import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { TODO_PENDING, type AuthorizedExternalTodoPage } from "@corvane/client-sdk/externalTodos/records.ts";
import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { applicationTable } from "../platform/control-plane/externalTodos/applications.ts";
import type { CliRelease } from "../platform/office-platform/packages.ts";
import { cliReleaseFile, respondAsRegistry } from "../platform/office-platform/packages.ts";
import { startOfficePlatform } from "../platform/office-platform/site.ts";
import { serve } from "../src/host/testing/httpServer.ts";
import { processesWith } from "./support/application.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

/**
 * Has to be there before the test starts, since the release file is read from it and the registry
 * answers out of it.
 */
const PACKAGES = path.join(import.meta.dirname, "../dist/office-platform");

/** The separate browser's window, for a person's clicks. */
async function signInWindow(profiles: string, application: Page): Promise<Page> {
  // Gives undefined as long as the profile directory, the port file or a login page isn't there
  // yet, so that it can be polled.
  async function openedPort(): Promise<string | undefined> {
    const files = existsSync(profiles) ? readdirSync(profiles, { recursive: true, encoding: "utf8" }) : [];
    const file = files.find((each) => each.endsWith("DevToolsActivePort"));
    // Chromium writes the port on the first line and a WebSocket path on the next, so
    // "41235\n/devtools/…" gives "41235". Without a file the port is "", no request is made and
    // the result is undefined.
    const [port = ""] = file ? readFileSync(path.join(profiles, file), "utf8").split("\n") : [];
    // Whoever attaches to the page before it is navigated holds that up.
    const pages = port && (await fetch(`http://127.0.0.1:${port}/json/list`).then((list) => list.text()));
    return pages.includes("/oauth/") || pages.includes("/login") ? port : undefined;
  }
  // An error ends waitUntil at once, so a refused connection or a file that vanishes is turned
  // into "not yet".
  const port = await vi
    .waitUntil(() => openedPort().catch(() => undefined))
    .catch(async () => {
      // A timeout alone wouldn't tell why no login came; the text of the application's page often
      // does.
      throw new Error(`No login has opened. The application shows:\n${await application.innerText("body")}`);
    });
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  onTestFinished(() => browser.close());
  // Over CDP the browser's existing context comes first, so this is the window already open and
  // not a new one.
  return browser.contexts()[0]!.pages()[0]!;
}

test("from signing in to the first decision: the tool is installed, the login opens, the list fills", async () => {
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  // The registry's address is known only once it listens, so the handler takes it from the host
  // header of each request.
  const registry = await serve((request, response) =>
    respondAsRegistry(PACKAGES, `http://${request.headers.host}`, request, response),
  );
  const { version, integrity } = JSON.parse(readFileSync(cliReleaseFile(PACKAGES), "utf8")) as CliRelease;
  // Disposed of when the test body ends, also on failure, and so before the onTestFinished hooks
  // close the site.
  await using app = await startSignedInApplication({
    locale: "en-US",
    environment: {
      CORVANE_OSTREL_CLI_REGISTRY: registry,
      CORVANE_OSTREL_CLI_VERSION: version,
      CORVANE_OSTREL_CLI_INTEGRITY: integrity,
    },
  });
  const { id, tenantId } = app.workspace;
  const application = applicationTable.create(app.plane, { tenantId, workspaceId: id }, "Created", {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "PHONE",
    providerType: "OSTREL_KELT",
    pcBaseUrl: site.origin,
    enabled: true,
  });
  const list = () => app.invoke<AuthorizedExternalTodoPage>("productSettings.listExternalTodos", id, {});
  // toMatchObject compares the length of arrays too: exactly one authorization and no items.
  expect(await list()).toMatchObject({ authorizations: [{ status: "AUTH_REQUIRED" }], items: [] });

  await app.open("/external-todos");
  await app.page.getByRole("button", { name: "Sign in", exact: true }).click();
  const profiles = path.join(app.instance.userData, "external-integrations", "ostrel-kelt-browser");
  const page = await signInWindow(profiles, app.page);
  await page.locator("button[value='1001']").click();
  await page.getByRole("button", { name: "Allow" }).click();
  // "Allow" is clicked in the other browser, so the application hears of it later; synchronizing
  // waits for that.
  await vi.waitUntil(async () => (await list()).authorizations[0]?.status === "AUTHORIZED");
  await app.invoke("productSettings.synchronizeExternalTodos", id);
  const { items } = await list();
  expect(items.length).toBeGreaterThan(0);

  await app.open("/external-todos");
  await app.page
    .getByText(items[0]?.title ?? "", { exact: true })
    .first()
    .waitFor();

  // In a low window the form is read to its end before it is approved, and so is the next one.
  await app.page.setViewportSize({ width: 1000, height: 420 });
  await app.open(`/external-todos/${items.find(({ title }) => title.includes("差旅报销"))?.id}`);
  const drawer = app.page.locator("[data-slot=approval-drawer]");
  const readOn = drawer.getByRole("button", { name: /more lines$/ });
  await readOn.click();
  // The wheel turns whatever lies under the pointer, so the pointer goes over the drawer first.
  await drawer.hover();
  await app.page.mouse.wheel(0, 10_000);
  await drawer.and(app.page.locator("[data-read]")).waitFor();
  await drawer.getByRole("button", { name: "同意" }).click();
  await drawer.getByRole("button", { name: "Next" }).click();
  // The button is there again: having read the first form doesn't count for the second.
  await readOn.click();
  const decided = await list();
  // Counted against the first list, which may hold decided items already: 3 before means 4 now.
  expect(decided.items.filter(({ isRemark }) => isRemark !== TODO_PENDING)).toHaveLength(
    items.filter(({ isRemark }) => isRemark !== TODO_PENDING).length + 1,
  );

  // The login outlives a crash; the browser in which it was made does not.
  await app.quit("SIGKILL");
  // SIGKILL leaves no time to clean up. That the profile is still here gives the empty directory
  // after the restart its meaning.
  expect(readdirSync(profiles)).toHaveLength(1);
  await app.restart();
  expect((await list()).items).toEqual(decided.items);
  // Polled, since the cleaning up may end later than the restart.
  await vi.waitUntil(() => readdirSync(profiles).length === 0);
  expect(processesWith(profiles)).toEqual([]);

  await app.invoke("productSettings.revokeExternalTodoAuthorization", id, application.id);
  expect(await list()).toMatchObject({ authorizations: [{ status: "AUTH_REQUIRED" }], items: [] });
});
