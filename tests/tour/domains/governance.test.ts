/*
 * Fills the audit log and the production log with sample entries and then visits both, along with
 * the audit log's popovers. Seeding is synchronous and goes directly to the control plane, so the
 * callback returns its stops without a promise. The records are attributed to two added members,
 * and both logs are opened by the same helper because their rows and detail panes share a
 * structure.
 */
import type { Page } from "playwright-core";
import { recordAudit, type NewAuditRecord } from "../../../platform/control-plane/governance/services.ts";
import { logClientError } from "../../../platform/control-plane/governance/productionLogs.ts";
import type { WorkspaceCaller } from "../../../platform/control-plane/module.ts";
import { workspaceScopeOf } from "../../../platform/control-plane/workspaces/membership.ts";
import { addMember } from "../../support/members.ts";
import { tour } from "../tour.ts";

/**
 * Each entry holds the action, the target's type and its display name, then optional fields that
 * are spread over the record last. The final entry covers the shapes a change can take: a value
 * replaced, one with nothing before it and one with nothing after it.
 */
const RECORDS: readonly (readonly [string, string, string, Partial<NewAuditRecord>?])[] = [
  ["organization.created", "organization", "华东大区"],
  [
    "agent.budget-changed",
    "agent",
    "季度数据分析师",
    { riskLevel: "MEDIUM", changes: [{ what: "monthlyCostBudget", before: null, after: 200 }] },
  ],
  [
    "member.role-changed",
    "member",
    "韩梅梅",
    { riskLevel: "MEDIUM", changes: [{ what: "role", before: "MEMBER", after: "ADMIN" }] },
  ],
  ["automation.paused", "automation", "每日销售汇总", { outcome: "FAILED" }],
  [
    "mcp-server.registered",
    "mcp-server",
    "Northwind Traders inventory and warehouse connector (Asia Pacific)",
  ],
  ["api-key.created", "api-key", "ERP 同步", { riskLevel: "HIGH" }],
  [
    "automation.run.decided",
    "automation",
    "导出客户名单",
    { category: "POLICY_DECISION", outcome: "DENIED", riskLevel: "MEDIUM" },
  ],
  [
    "guardrails.configured",
    "guardrail_policy",
    "",
    {
      riskLevel: "HIGH",
      payload: { version: 4 },
      changes: [
        { what: "mode", before: "ENFORCING", after: "MONITORING" },
        { what: "命令需要审批", before: "REQUIRE_APPROVAL", after: "ALLOW" },
        { what: "No archives leave this workspace", before: null, after: "DENY" },
        { what: "身份证号不发给模型", before: "DENY", after: null },
      ],
    },
  ],
];

/**
 * Limited to the active tab, so that rows belonging to another tab in the page cannot match.
 */
const firstRow = (page: Page) => page.locator("[data-tab-active] [data-log-row]").first();
const opened = async (page: Page) => {
  await firstRow(page).click();
  await page.locator("[data-tab-active] aside dl").first().waitFor();
};

tour("governance", (app) => {
  const { plane, workspace } = app;
  const scope = workspaceScopeOf(plane, workspace.id);
  const people = [
    ["王小明", "xiaoming.wang"],
    ["Alexandria Montgomery-Featherstone", "alexandria"],
  ].map(([name = "", login = ""]) => addMember(plane, workspace.id, `${login}@corvane.example`, name));
  // Four rounds over eight entries give 32 records. The target ids run from 0-0 to 3-7, so they
  // stay distinct although the entries repeat. With two people, even indexes go to the first and
  // odd ones to the second.
  for (let round = 0; round < 4; round += 1) {
    RECORDS.forEach(([action, targetType, targetDisplayName, rest], index) =>
      recordAudit(
        plane,
        { ...scope, actorId: people[index % people.length] ?? "" },
        { action, targetType, targetId: `${round}-${index}`, targetDisplayName, ...rest },
      ),
    );
  }
  // The route here is part of the logged error and has nothing to do with the route of a tour
  // stop. Both errors are attributed to the first member.
  for (const [errorCode, message, route] of [
    ["WORKBENCH_AGENT_START_FAILED", "The agent runtime ended before it answered.", "desktop://workbench"],
    ["DESENSITIZATION_INSTALL_FAILED", "No space left on device", "desktop://desensitization/install"],
  ] as const)
    logClientError(plane, { ...scope, actorId: people[0] } as WorkspaceCaller, {
      level: "ERROR",
      errorCode,
      exceptionType: "Error",
      message,
      stack: ["at startRuntime (agentRuntime.js:214:11)", "at async run (engine.js:88:5)"],
      route,
    });
  return [
    { name: "audit", route: "/settings?tab=audit-log", prepare: (page) => firstRow(page).waitFor() },
    { name: "audit-event", route: "/settings?tab=audit-log", prepare: opened },
    {
      name: "audit-health",
      route: "/settings?tab=audit-log",
      prepare: async (page) => {
        await firstRow(page).waitFor();
        // This popover belongs to the page header; the filters stop below opens one from the
        // toolbar, so each selector names its own area.
        await page.locator("[data-tab-active] [data-slot=page-header] button[aria-haspopup=dialog]").click();
        await page.locator("[data-slot=popover-content]").waitFor();
      },
    },
    {
      name: "audit-filters",
      route: "/settings?tab=audit-log",
      // The toolbar may hold several buttons that open a popover, and the last of them is the one
      // wanted here.
      prepare: async (page) => {
        await firstRow(page).waitFor();
        await page
          .locator("[data-tab-active] [data-slot=toolbar] button[aria-haspopup=dialog]")
          .last()
          .click();
        await page.locator("[data-slot=popover-content]").waitFor();
      },
    },
    { name: "production-logs", route: "/settings?tab=production-logs", prepare: opened },
  ];
});
