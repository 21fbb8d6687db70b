/*
 * Fills a workspace with tokens, platform access, repositories, positions and groups, then returns
 * one stop for each settings view to show. Seeding comes first because several stops wait for
 * seeded rows, such as badges in lists and tables. The stops are built by a small factory whose
 * defaults suit plain tabs.
 */
import type { Page } from "playwright-core";
import { tour } from "../tour.ts";

/**
 * Returns a function of the page, so a stop can name its selector before a page exists.
 */
const shown = (selector: string) => (page: Page) => page.locator(selector).first().waitFor();

const opened = (button: string) => async (page: Page) => {
  await page.locator(button).first().click();
  await page.getByRole("dialog").waitFor();
};

tour("settings", async (app) => {
  const { id } = app.workspace;
  const scopes = ["REPOSITORY_READ", "AUTOMATION_EXECUTE"];
  await app.invoke("identity.createPersonalToken", { name: "Nightly build", scopes, expiryDays: 90 });
  await app.invoke("productSettings.openPlatform", id, {
    action: "create",
    name: "ERP 对接",
    scopes,
    expiryDays: 365,
  });
  for (const url of ["https://github.com/acme/storefront", "https://gitlab.com/acme/data-pipeline.git"]) {
    await app.invoke("productSettings.addRepository", id, url);
  }
  // With "as const" the kinds stay literal types, and each position in the rows keeps its own type
  // when destructured.
  for (const [kind, name, code, enabled] of [
    ["positions", "产品经理", "PM", true],
    ["positions", "Regional sales director", "SALES-DIR", false],
    ["groups", "发布评审", "RELEASE", true],
  ] as const) {
    const input = { name, code, enabled, description: "负责规划、评审与跨团队协调" };
    await app.invoke("productSettings.workspacePersonnel", id, { action: "create", kind, input });
  }

  // The name falls back to the tab, so the second visit to "tokens" passes "new-token" to stay
  // distinct.
  const stop = (tab: string, prepare = shown("[data-slot=settings-row]"), name = tab) => ({
    name,
    route: `/settings?tab=${tab}`,
    prepare,
  });
  const primaryAction = opened("[data-slot=page-header] [data-tone=primary]");
  return [
    stop("profile", shown("textarea:enabled")),
    stop("preferences", shown("[data-slot=combobox-trigger]")),
    stop("notifications"),
    stop("tokens", shown("li [data-slot=badge]")),
    stop("general"),
    stop("tokens", primaryAction, "new-token"),
    stop("positions", shown("td [data-slot=badge]")),
    stop("groups", primaryAction),
    stop("org-sync"),
    stop("repositories", shown("[data-slot=page-body] li")),
    stop("github"),
    stop("integrations"),
    stop("open-platform", shown("li [data-slot=badge]")),
    stop("updates"),
  ];
});
