import type { TodayInsightBatch } from "@corvane/client-sdk/todayHome/insights.ts";
import {
  todayReminderReceipt,
  todaySettingReceipt,
} from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import type { TodayReminderPage } from "@corvane/client-sdk/todayHome/reminders.ts";
import type { TodayBriefSchedule } from "@corvane/client-sdk/todayHome/settings.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { rolldown } from "rolldown";
import { expect, vi } from "vitest";
import { graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import type { DigitalCompanionConversation } from "../src/shared/digitalCompanion/types.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { openWorkbenchFolder } from "./support/workbench.ts";

const OFFLINE = { provider: "CUSTOM", model: "corvane-rules" } as const;

journey("the offline assistant sets a reminder and moves the brief", async ({ app }) => {
  const { id } = app.workspace;
  const homeContext = { version: 2, section: "partner", timeZone: "Asia/Shanghai", cards: [] };
  const prompt = "明天九点半提醒我给工厂打电话";
  const companion = (call: string) =>
    app.page.evaluate<DigitalCompanionConversation>(`corvaneDesktop.digitalCompanion.${call}`);
  const sent = await companion(`send(...${JSON.stringify([id, prompt, OFFLINE, { homeContext }])})`);
  const read = () => companion(`conversationPage(${JSON.stringify(id)})`);
  await vi.waitUntil(async () => (await read()).state === "completed");
  const calls = (entries: DigitalCompanionConversation["history"]) =>
    entries.flatMap((entry) => (entry.kind === "tool" ? [entry.toolCall] : []));
  const { history } = await read();
  expect(calls(history).map(todayReminderReceipt)).toMatchObject([
    {
      outcome: "saved",
      reminder: { title: "给工厂打电话", localTime: "09:30", timeZone: "Asia/Shanghai" },
    },
  ]);
  const reminders = await app.invoke<TodayReminderPage>("productSettings.listTodayReminders", id, 1, 10);
  expect(reminders.items).toHaveLength(1);
  const insights = await app.invoke<TodayInsightBatch[]>("todayInsights.latest", id, sent.sessionId, "zh-CN");
  expect(insights).toMatchObject([{ status: "GENERATED", sessionId: sent.sessionId }]);

  const workbench = await openWorkbenchFolder(app);
  const session = await workbench.run("晚报改到六点半", { model: OFFLINE });
  await workbench.untilState(session.id, "completed");
  const entries = await workbench.history(session.id);
  expect(calls(entries).map(todaySettingReceipt)).toMatchObject([{ setting: "schedule" }]);
  const schedule = await app.invoke<TodayBriefSchedule>("productSettings.getTodayBriefSchedule", id);
  expect(schedule).toMatchObject({ eveningAt: "18:30" });
});

journey(
  "a new member has the companion remind them, takes it back, and finds the talk after a restart",
  async ({ app }) => {
    const companion = () => app.page.locator("[data-slot=today-companion]");
    const reminders = async () =>
      (await app.invoke<TodayReminderPage>("productSettings.listTodayReminders", app.workspace.id, 1, 10))
        .total;

    await companion().getByRole("button", { name: "明天九点提醒我开周会" }).click();
    const row = () => companion().locator("[data-slot=done-row]");
    await row().getByText("开周会").waitFor();
    await app.page.getByRole("region", { name: "接下来" }).getByText("开周会").waitFor();
    expect(await reminders()).toBe(1);
    await row().getByRole("button", { name: "撤销" }).click();
    await row().getByText("已撤销").waitFor();
    expect(await reminders()).toBe(0);

    await app.restart();
    await row().getByText("开周会").waitFor();
    await companion().getByText("明天九点提醒我开周会").waitFor();
    expect(await row().getByRole("button").count()).toBe(0);
  },
);

journey("the end of a conversation shows though it can't be read", async ({ app }) => {
  const input = "shared/product-ui/todayHome/companion/conversationCache.ts";
  const { output } = await (await rolldown({ input })).generate({ format: "iife", name: "cache" });
  const said = (...texts: string[]) => texts.map((text, index) => ({ sequence: index + 10, text }));
  const calls = [
    ["ann", { sessionId: "s1", state: "completed", history: said("one", "two", "three") }],
    ["ann", { sessionId: "s2", state: "completed", history: said("four") }],
    ["bob", { sessionId: "s3", state: "completed", history: said("five") }],
    ["bob", { history: [] }],
    ["ann", undefined],
    ["bob", undefined],
  ];
  const read = `async () => {
    ${output[0].code}
    const results = [];
    for (const [scope, answer] of ${JSON.stringify(calls)})
      results.push(await cache.readThroughCache(scope, async () => answer ?? Promise.reject("damaged")).catch(String));
    return results;
  }`;
  const results = await app.page.evaluate<unknown[]>(`(${read})()`);
  expect(results.slice(4)).toEqual([
    expect.objectContaining({ sessionId: "s2", history: [expect.objectContaining({ text: "four" })] }),
    "damaged",
  ]);
});

journey(
  "a flow that is mentioned to the companion gets the files that its form asks for",
  async ({ app }) => {
    const { page, workspace } = app;
    const contract = { name: "contract", label: "合同", type: "attachment", required: true };
    const graph = graphOf(
      {
        ask: ["user-input", { fields: [contract] }],
        say: ["output", { template: `收到：{{upstream.${nodeId("ask")}.outputs.fields.contract}}` }],
      },
      [["ask", "say"]],
    );
    const { id } = await app.invoke<OrchestrationDefinition>(
      "orchestrations.create",
      workspace.id,
      "审合同",
      "",
    );
    await app.invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", ...graph });
    await app.invoke("orchestrations.publish", workspace.id, id);
    // This computer signs the start.
    await openExecutions(app);

    const companion = page.locator("[data-slot=today-companion]");
    await companion.getByRole("button", { name: "明天九点提醒我开周会" }).click();
    await companion.locator("[data-slot=done-row]").waitFor();
    await companion.getByRole("textbox").click();
    await page.keyboard.type("看一下 @审合");
    await page.getByRole("option", { name: "审合同" }).click();
    await page.keyboard.press("Enter");

    const form = page.getByRole("dialog");
    const chooser = page.waitForEvent("filechooser");
    await form.getByRole("button", { name: "添加文件" }).click();
    await (await chooser).setFiles({ name: "框架.txt", mimeType: "text/plain", buffer: Buffer.from("甲方") });
    await form.getByText("框架.txt").waitFor();
    await form.getByRole("button", { name: "运行" }).click();
    const run = companion.getByRole("list", { name: "编排" }).getByRole("listitem");
    await run.getByText("审合同").click();
    await run.getByText(/收到：.*框架\.txt/).waitFor();
  },
);
