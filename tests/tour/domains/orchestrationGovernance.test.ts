/*
 * Publishes a few orchestrations and surrounds them with triggers, webhook deliveries, variables
 * and a changed workspace policy, then visits the screens that manage these. Control runs from the
 * flows to what hangs on them: triggers need a flow's id, and deliveries need the address and
 * secret returned when the webhook trigger is created. The variables belong to the first flow, so
 * the panel stops open that one.
 */
import {
  DEFAULT_ORCHESTRATION_POLICY,
  type OrchestrationWorkspacePolicy,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type {
  CreatedOrchestrationTrigger,
  OrchestrationTriggerDraft,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { describeDatabase } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { contractReview, shortFlow } from "../seeds/contractReview.ts";
import { tour, type TourStop as Stop } from "../tour.ts";

/**
 * Supplies the fields that the triggers share, with times read in the Asia/Shanghai zone. The
 * webhook trigger reuses it too and replaces the parts that concern a schedule.
 */
const schedule = (definitionId: string, expression: string): OrchestrationTriggerDraft => ({
  definitionId,
  type: "CRON",
  enabled: true,
  configuration: { expression },
  timezone: "Asia/Shanghai",
  misfirePolicy: "FIRE_ONCE",
  maxCatchUp: 1,
});

tour("orchestrationGovernance", async ({ invoke, workspace }) => {
  const flows: string[] = [];
  // Each flow gets its graph before it is published, and its id is stored in the order of the
  // names.
  for (const name of ["供应商合同审核", "Weekly competitor price digest", "每日门店销售汇总"]) {
    const { id } = await invoke<OrchestrationDefinition>("orchestrations.create", workspace.id, name, "");
    const { viewport } = contractReview;
    await invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", viewport, ...shortFlow });
    await invoke("orchestrations.publish", workspace.id, id);
    flows.push(id);
  }
  // The order matches the list of names above. The empty defaults satisfy the type checker, since
  // an indexed element may be undefined to it, and the loop has stored three ids by now.
  const [review = "", digest = "", sales = ""] = flows;
  const addTrigger = (draft: OrchestrationTriggerDraft) =>
    invoke<CreatedOrchestrationTrigger>("orchestrations.createTrigger", workspace.id, draft, "zh-CN");
  // The expression has six fields and starts with the seconds, so 0 0 9 stands for 09:00:00 and
  // the final 1 limits it to one weekday. The next one runs daily at 21:30:00.
  await addTrigger(schedule(digest, "0 0 9 * * 1"));
  await addTrigger(schedule(sales, "0 30 21 * * *"));
  // The later fields win over the spread ones, so the type becomes WEBHOOK and the empty
  // expression is dropped along with its configuration.
  const { trigger, secret } = await addTrigger({
    ...schedule(review, ""),
    type: "WEBHOOK",
    configuration: {},
  });
  // Two calls with different delivery values give the deliveries stop the two list items it waits
  // for. They go one after another and carry the secret that came back with the trigger.
  for (const contract of ["HT-2026-0182", "HT-2026-0183"])
    await fetch(trigger.webhookUrl ?? "", {
      method: "POST",
      headers: { Authorization: `Bearer ${secret}`, "X-Corvane-Delivery": contract },
      body: JSON.stringify({ contract, supplier: "华东精密制造有限公司", amount: 128_000 }),
    });

  // Binds the workspace, the review flow and the language, so that each call below names just the
  // variable.
  const save = (name: string, kind: string, storedValue: string, description: string) =>
    invoke(
      "orchestrations.saveVariable",
      workspace.id,
      review,
      { name, kind, storedValue, description },
      "zh-CN",
    );
  await save("LEGAL_MAILBOX", "VALUE", "legal@example.com", "");
  await save("ERP_API_KEY", "SECRET_REFERENCE", "not-shown", "ERP 接口");
  const crm = { name: "CRM_DB", description: "", engine: "postgresql", host: "crm.example.com", port: 5432 };
  // The connection details are turned into the variable's description, while the connection string
  // goes in as the stored value. The database stop later picks the entry by the name CRM_DB.
  const connection = describeDatabase({ ...crm, database: "crm", username: "report" });
  await save("CRM_DB", "SECRET_REFERENCE", "jdbc:postgresql://crm.example.com:5432/crm", connection);

  // Spreading into a new object leaves the shared default constant untouched, though nested values
  // are still shared.
  const { ...policy }: OrchestrationWorkspacePolicy = DEFAULT_ORCHESTRATION_POLICY;
  // These three fields override the defaults and the rest of the policy is sent along unchanged.
  // The cost limit is in millionths, so 500,000 is half a unit.
  const change = { perRunCostLimitMicros: 500_000, maxConcurrentRuns: 20, notifyOnSuccess: true };
  await invoke("orchestrations.updateWorkspacePolicy", workspace.id, { ...policy, ...change }, "zh-CN");

  // Returns a prepare function for the menu item that matches name, so stops can share the steps.
  // The page type is taken from the stop's own prepare, which is optional there and so needs
  // NonNullable first.
  const inPanel = (name: RegExp) => async (page: Parameters<NonNullable<Stop["prepare"]>>[0]) => {
    await page
      .getByRole("button", { name: /^(更多操作|More actions)$/ })
      .first()
      .click();
    await page.getByRole("menuitem", { name }).click();
    await page.getByRole("complementary").getByRole("listitem").first().waitFor();
  };
  const stops: Stop[] = [
    {
      name: "triggers",
      route: "/orchestrations?view=triggers",
      // Indexes start at 0, so 3 is the fourth row: the heading row and the three triggers.
      prepare: (page) => page.getByRole("row").nth(3).waitFor(),
    },
    {
      name: "new-trigger",
      route: "/orchestrations?view=triggers",
      async prepare(page) {
        await page.getByRole("button", { name: /^(添加触发器|Add a trigger)$/ }).click();
        await page.getByRole("dialog").waitFor();
      },
    },
    {
      name: "deliveries",
      route: "/orchestrations?view=triggers",
      // The row is found by the name of the flow, and its last button opens the menu. Index 1 is
      // the second delivery, so the stop waits until both calls are listed.
      async prepare(page) {
        await page
          .getByRole("row", { name: /供应商合同审核/ })
          .getByRole("button")
          .last()
          .click();
        await page.getByRole("menuitem", { name: /^(调用记录|Calls)$/ }).click();
        await page.getByRole("dialog").getByRole("listitem").nth(1).waitFor();
      },
    },
    {
      name: "run-as",
      route: "/orchestrations?view=triggers",
      async prepare(page) {
        await page
          .getByRole("row", { name: /每日门店销售汇总/ })
          .getByRole("button")
          .last()
          .click();
        await page.getByRole("menuitem", { name: /^(以我的身份运行|Run as me)$/ }).click();
        await page.getByRole("dialog").getByRole("combobox").waitFor();
      },
    },
    {
      name: "settings",
      route: "/settings?tab=orchestration-settings",
      prepare: (page) => page.getByRole("spinbutton").first().waitFor(),
    },
    {
      name: "audit",
      route: "/settings?tab=orchestration-settings",
      prepare: (page) =>
        page.getByRole("heading", { name: /^(更改记录|Who changed what)$/ }).scrollIntoViewIfNeeded(),
    },
    { name: "panel-triggers", route: `/orchestrations/${review}`, prepare: inPanel(/^(触发器|Triggers)$/) },
    { name: "panel-variables", route: `/orchestrations/${review}`, prepare: inPanel(/^(变量|Variables)$/) },
    {
      name: "database",
      route: `/orchestrations/${review}`,
      // Calls the function that inPanel returns, so the variables panel is open and filled before
      // the tab is chosen.
      async prepare(page) {
        await inPanel(/^(变量|Variables)$/)(page);
        await page.getByRole("tab", { name: /^(数据库连接|Database connections)$/ }).click();
        // The filter comes before the button, so the menu opened is that of CRM_DB whatever its
        // place in the list.
        const row = page.getByRole("complementary").getByRole("listitem").filter({ hasText: "CRM_DB" });
        await row.getByRole("button").last().click();
        await page.getByRole("menuitem").first().click();
        await page.getByRole("dialog").waitFor();
      },
    },
  ];
  return stops;
});
