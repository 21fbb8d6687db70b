import type { TodayInsightBatch } from "@corvane/client-sdk/todayHome/insights.ts";
import {
  todayReminderReceipt,
  todaySettingReceipt,
} from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import type { TodayReminderPage } from "@corvane/client-sdk/todayHome/reminders.ts";
import type { TodayBriefSchedule } from "@corvane/client-sdk/todayHome/settings.ts";
import { expect, vi } from "vitest";
import type { DigitalCompanionConversation } from "../src/shared/digitalCompanion/types.ts";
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
