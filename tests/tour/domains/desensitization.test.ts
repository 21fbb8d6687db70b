/*
 * Switches redaction on for the tenant, creates the same three keyword rules at tenant and
 * personal level, and then visits the composer and the two settings pages. Each write names the
 * version it expects, so the writes run strictly one after another. The prepare steps build on one
 * shared wait for a switch in a table cell.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "playwright-core";
import { tour } from "../tour.ts";

/**
 * Returns a prepare step rather than waiting itself; first() is there because a selector may match
 * several elements, which a strict locator rejects.
 */
const shown = (selector: string) => (page: Page) => page.locator(selector).first().waitFor();

tour("desensitization", async (app) => {
  const { id } = app.workspace;
  const redaction = "productSettings.desensitization";
  await app.invoke(`${redaction}.governance`, id, { operation: "tenant", expectedVersion: 0, enabled: true });
  const rules = [
    ["项目代号", "猎鹰计划", "custom", "replace", "[项目]"],
    [
      "Framework agreement with Northwind Traders (Asia Pacific)",
      "Northwind Traders",
      "organization",
      "inherit",
    ],
    ["内部域名", "corp.example.internal", "custom", "mask"],
  ] as const;
  for (const scope of ["tenant", "personal"] as const) {
    for (const [index, [name, pattern, type, strategy, replacement]] of rules.entries()) {
      // A new id is drawn inside both loops, so the tenant and personal copies of a rule stay
      // separate.
      const rule = { id: randomUUID(), kind: "keyword", name, pattern, type, strategy, replacement };
      // Enabling redaction above already used tenant version 0, so the tenant rules expect 1, 2
      // and 3, while the personal ones expect 0, 1 and 2. The rule at index 2 is created switched
      // off.
      await app.invoke(`${redaction}.mutateRule`, id, {
        scope,
        action: "create",
        expectedVersion: index + (scope === "tenant" ? 1 : 0),
        rule: { ...rule, enabled: index !== 2 },
      });
    }
  }

  const settings = shown("td [role=switch]");
  // Waits for the rules first, so that the scroll is not undone by rows arriving above the
  // textarea.
  const atFoot = async (page: Page) => {
    await settings(page);
    await page.locator("textarea").first().scrollIntoViewIfNeeded();
  };
  return [
    {
      name: "composer",
      route: "/work",
      // Without an engine it stays off, and says where that is mended.
      prepare: async (page) => {
        await page.locator("[data-slot=workbench-composer] [role=switch]").click();
        await page.locator("[data-sonner-toast] button").waitFor();
      },
    },
    { name: "member", route: "/settings?tab=desensitization", prepare: settings },
    { name: "member-foot", route: "/settings?tab=desensitization", prepare: atFoot },
    { name: "administrator", route: "/settings?tab=desensitization-admin", prepare: settings },
    {
      name: "rule",
      route: "/settings?tab=desensitization-admin",
      prepare: async (page) => {
        await settings(page);
        await page.locator("tbody tr").first().click();
        await page.getByRole("dialog").waitFor();
      },
    },
  ];
});
