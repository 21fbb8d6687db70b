/*
 * Fills a workspace with automations of different kinds and gives the tour their pages.
 * Automations are created by the same command for each, while past runs and the pause are written
 * directly to the control plane, so nothing has to be executed or waited for. The ids that come
 * back are built into the routes, and each `prepare` waits for something that the seeded data or a
 * click brings up.
 */
import type { AutopilotCommand, AutopilotCommandResult } from "@corvane/client-sdk/automations/commands.ts";
import type { AutomationTrigger } from "@corvane/client-sdk/automations/definition.ts";
import { composeAutomationDescription } from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import type { AutomationRunStatus } from "@corvane/client-sdk/automations/runs.ts";
import { pauseAutomation } from "../../../platform/control-plane/automations/edits.ts";
import { automationTable, RUN_CHANGED, runTable } from "../../../platform/control-plane/automations/store.ts";
import { createAgent } from "../../support/agents.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { tour } from "../tour.ts";

/**
 * Uses the time zone of the machine that runs the tour, so "0 9 * * 1-5" means nine in the morning
 * there, Monday to Friday.
 */
const at = (schedule: string): AutomationTrigger => ({
  kind: "SCHEDULE",
  enabled: true,
  schedule,
  timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
});

async function createAutomation(
  app: SignedInApplication,
  executorId: string,
  title: string,
  triggers: readonly AutomationTrigger[],
): Promise<string> {
  const command: AutopilotCommand<"CREATE"> = {
    type: "CREATE",
    workspaceSlug: app.workspace.slug,
    definition: {
      title,
      description: composeAutomationDescription(
        `${title}。\n\n- 列出来源\n- 一页以内`,
        defaultAutomationProfile(),
      ),
      mode: "CREATE_WORK_ITEM",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId,
      subscriberIds: [],
      triggers,
    },
  };
  const result = await app.invoke<AutopilotCommandResult>(
    "autopilots.execute",
    app.workspace.id,
    "zh-CN",
    command,
  );
  // The id is the last part of the destination: one that ends in "/abc" gives "abc". Without a
  // destination there is no id, and the command's own message becomes the error.
  const id = result.destination?.split("/").at(-1);
  if (id === undefined) throw new Error(result.message);
  return id;
}

/** Runs that have taken place already, oldest first. */
function addRuns(app: SignedInApplication, automationId: string, statuses: readonly AutomationRunStatus[]) {
  const { plane, workspace, actorId } = app;
  const scope = { tenantId: workspace.tenantId, workspaceId: workspace.id };
  // Taken once, so all runs share the same times and each lasts 95 seconds. Their order comes from
  // the order of creation alone.
  const now = Date.now();
  for (const status of statuses) {
    // Only a failed run gets a failure and only a completed one a result. Spreading `false` adds
    // no field, so a skipped run has neither.
    runTable.create(plane, scope, RUN_CHANGED, {
      automationId,
      status,
      triggerKind: "SCHEDULE",
      inputSnapshot: {},
      attempt: 1,
      maxAttempts: 2,
      definitionVersion: 1,
      workItemId: null,
      nextAttemptAt: null,
      artifacts: [],
      createdBy: actorId,
      startedAt: new Date(now - 95_000).toISOString(),
      completedAt: new Date(now).toISOString(),
      failure: status === "FAILED" ? { code: "EXECUTION_QUEUE_TIMEOUT" } : null,
      ...(status === "COMPLETED" && { result: "昨天完成了 12 个工作项，3 个仍在等待供应商回复。" }),
    });
  }
}

tour("automations", async (app) => {
  const { plane, workspace } = app;
  const analyst = await createAgent(app, "Analyst");
  const finance = await createAgent(app, "财务助理");
  const daily = await createAutomation(app, analyst, "汇总昨天的工作项", [at("0 9 * * 1-5")]);
  // The last status is the newest run. The four completed ones carry the result text that the
  // detail page is waited for with.
  addRuns(app, daily, ["COMPLETED", "COMPLETED", "FAILED", "COMPLETED", "SKIPPED", "COMPLETED"]);
  await createAutomation(app, analyst, "Draft replies to support mails older than two days", [
    at("*/30 * * * *"),
  ]);
  // This one has no schedule: it is started from outside, which gives the access page something to
  // show.
  const leads = await createAutomation(app, finance, "新线索入库并分配给销售", [
    { kind: "WEBHOOK", enabled: true },
    { kind: "API", enabled: true },
  ]);
  await createAutomation(app, finance, "Weekly competitor price digest", [at("30 8 * * 1,4")]);
  const paused = await createAutomation(app, finance, "核对银行流水与发票", [at("0 2 * * *")]);
  // Must come before the pause below: the history ends in three failures, and then the automation
  // is paused.
  addRuns(app, paused, ["COMPLETED", "FAILED", "FAILED", "FAILED"]);
  const scope = { tenantId: workspace.tenantId, workspaceId: workspace.id };
  // The record is read from the table here because `createAutomation` returns only the id.
  pauseAutomation(plane, automationTable.get(plane, scope, paused), {
    code: "MODEL_UNAVAILABLE",
    subject: "财务助理",
  });
  return [
    { name: "list", route: "/autopilots", prepare: (page) => page.getByText("Weekly competitor").waitFor() },
    {
      name: "create",
      route: "/autopilots",
      async prepare(page) {
        await page.getByRole("button", { name: /^(新建自动化|New automation)$/ }).click();
        await page.getByRole("dialog").getByRole("textbox").first().waitFor();
      },
    },
    {
      name: "detail",
      route: `/autopilots/${daily}`,
      // Several runs have this same result, so the first match has to do.
      prepare: (page) => page.getByText("昨天完成了").first().waitFor(),
    },
    {
      name: "settings",
      route: `/autopilots/${daily}?tab=settings`,
      // This is the last line of the description that `createAutomation` composes, so the text has
      // been loaded once it shows.
      prepare: (page) => page.getByText("一页以内").waitFor(),
    },
    {
      name: "access",
      route: `/autopilots/${leads}?tab=access`,
      // Waits for the address that starts a run, whatever id stands in its middle.
      prepare: (page) => page.getByText(/automations\/.*\/runs/).waitFor(),
    },
    { name: "paused", route: `/autopilots/${paused}`, prepare: (page) => page.getByRole("alert").waitFor() },
  ];
});
