/*
 * Prepares the home page by running the other seeds and then adding reminders, reactions,
 * conversations and a message to the companion. Work items and memory come first, and the moments
 * are refreshed only once that work exists. Replies come from the offline assistant model. The
 * conversations and the companion's message are waited for, so a caller doesn't find them half
 * done.
 */
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import type { TodayMomentsPage } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import type { DigitalCompanionConversation } from "../../../src/shared/digitalCompanion/types.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { openWorkbenchFolder } from "../../support/workbench.ts";
import { seedCompanionMemory } from "./companionMemory.ts";
import { seedTodayBrief } from "./todayBrief.ts";
import { seedWorkItems } from "./workItems.ts";

const DAY_MS = 24 * 60 * 60_000;
const MODEL = { provider: "CUSTOM", model: OFFLINE_ASSISTANT_MODEL } as const;
const HOME_CONTEXT = { version: 2, section: "today", cards: [], timeZone: "Asia/Shanghai" };

/** What the companion tells of the seeded work, with a comment that it has answered. */
async function seedMoments(app: SignedInApplication): Promise<void> {
  const { id } = app.workspace;
  const invoke = <Result>(method: string, ...values: unknown[]) =>
    app.invoke<Result>(`productSettings.${method}`, id, ...values);
  await invoke("refreshTodayMoments", "zh-CN");
  const { items } = await invoke<TodayMomentsPage>("listTodayMoments", { locale: "zh-CN" });
  // Only the first moment gets a like and a comment. With an empty list there is nothing to react
  // to, and the seed goes on without them.
  const [post] = items;
  if (!post) return;
  await invoke("updateTodayMomentsReaction", post.id, { liked: true });
  const comment = { clientRequestId: createUuidV7(), body: "现在到哪一步了？" };
  await invoke("createTodayMomentsComment", post.id, comment);
}

/** One that goes on after its first message, and one that has no more than that. */
async function seedConversations(app: SignedInApplication): Promise<void> {
  const workbench = await openWorkbenchFolder(app);
  const say = async (prompt: string, resumeSessionId?: string) => {
    const { id } = await workbench.run(prompt, { model: MODEL, ...(resumeSessionId && { resumeSessionId }) });
    // A run has to be completed before its id is handed on to be resumed.
    await workbench.untilState(id, "completed");
    return id;
  };
  await say("这个文件夹里有什么？");
  // The inner call is awaited first, and its id makes the outer prompt continue that conversation.
  // The prompt above stays alone.
  await say("再按门店列一张表，标出比上周少的", await say("汇总本周订单"));
}

/** A day with work that waits, reminders, and a conversation that has begun. */
export async function seedTodayHome(app: SignedInApplication): Promise<void> {
  const { id } = app.workspace;
  await seedWorkItems(app);
  await seedCompanionMemory(app);
  // This is the next day in UTC, yet the one-time reminder is still ahead in Shanghai. 09:30 there
  // is 01:30 UTC on that date, and now is before its midnight.
  const tomorrow = new Date(Date.now() + DAY_MS).toISOString().slice(0, 10);
  const reminder = { timeZone: "Asia/Shanghai", localTime: "09:30" };
  // The shared fields are spread first, so the weekly and daily reminders replace 09:30 with their
  // own time.
  for (const mutation of [
    { ...reminder, title: "给工厂打电话，确认样品", recurrence: "ONCE", localDate: tomorrow },
    { ...reminder, title: "把周报发给李总", recurrence: "WEEKLY", weekDay: 5, localTime: "15:00" },
    { ...reminder, title: "看一眼昨天的订单", recurrence: "DAILY", localTime: "08:45" },
  ])
    await app.invoke("productSettings.createTodayReminder", id, mutation);

  await seedMoments(app);
  await seedTodayBrief(app);
  await seedConversations(app);

  const userText = "明天九点提醒我开周会";
  const send = { userText, responseStyle: "concise", homeContext: HOME_CONTEXT };
  await app.invoke("digitalCompanion.send", id, userText, MODEL, send);
  const state = async () =>
    (await app.invoke<DigitalCompanionConversation>("digitalCompanion.conversationPage", id)).state;
  // Asks every 100 ms until the conversation leaves these three states. Any other state ends the
  // wait, and so does a missing one.
  while (["starting", "running", "recovering"].includes((await state()) ?? ""))
    await new Promise((resolve) => setTimeout(resolve, 100));
}
