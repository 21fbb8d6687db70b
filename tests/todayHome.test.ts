/*
 * Drives the home page's companion through whole journeys: reminders, approvals, the conversation
 * cache and flows that ask for files. Scripted or offline models make the answers predictable,
 * while clicks and typing go through the real page. Results are mostly checked twice, in what the
 * page shows and in what the application's methods return. The scripted replies form a queue used
 * up in order, so a journey has to finish one turn before it starts the next.
 */
import type { TodayInsightBatch } from "@corvane/client-sdk/todayHome/insights.ts";
import {
  todayReminderReceipt,
  todaySettingReceipt,
} from "@corvane/client-sdk/todayHome/agentTools/receipts.ts";
import type { TodayReminderPage } from "@corvane/client-sdk/todayHome/reminders.ts";
import type { TodayBriefSchedule } from "@corvane/client-sdk/todayHome/settings.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { ExternalTodoPage } from "@corvane/client-sdk/externalTodos/records.ts";
import type { Locator, Page } from "playwright-core";
import { rolldown } from "rolldown";
import { expect, onTestFinished, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import type {
  DigitalCompanionConversation,
  DigitalCompanionSnapshot,
} from "../src/shared/digitalCompanion/types.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";
import { seedExternalTodos } from "./tour/seeds/externalTodos.ts";
import { seedTodayBrief } from "./tour/seeds/todayBrief.ts";

const OFFLINE = { provider: "CUSTOM", model: "corvane-rules" } as const;

journey("the offline assistant sets a reminder and moves the brief", async ({ app }) => {
  const { id } = app.workspace;
  const homeContext = { version: 2, section: "partner", timeZone: "Asia/Shanghai", cards: [] };
  const prompt = "明天九点半提醒我给工厂打电话";
  // `call` is source text that runs in the page, so its arguments have to be written as JSON
  // there.
  const companion = (call: string) =>
    app.page.evaluate<DigitalCompanionConversation>(`corvaneDesktop.digitalCompanion.${call}`);
  const options = { userText: prompt, homeContext };
  // The array is spread into the four arguments of `send`; JSON takes care of the quoting.
  const sent = await companion(`send(...${JSON.stringify([id, prompt, OFFLINE, options])})`);
  const read = () => companion(`conversationPage(${JSON.stringify(id)})`);
  // The history is read only after this, as the receipts aren't complete while the turn is
  // running.
  await vi.waitUntil(async () => (await read()).state === "completed");
  const calls = (entries: DigitalCompanionConversation["history"]) =>
    entries.flatMap((entry) => (entry.kind === "tool" ? [entry.toolCall] : []));
  const { history } = await read();
  // Every tool call is mapped, so this also fails if the assistant made a second one. “九点半” in the
  // prompt has to come out as 09:30.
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
  // The whole message is an order, which needs no click.
  await workbench.untilState(session.id, "completed");
  const entries = await workbench.history(session.id);
  // Calls without a setting receipt are dropped here, so other tool calls wouldn't fail the check.
  const receipts = calls(entries).flatMap((call) => todaySettingReceipt(call) ?? []);
  expect(receipts).toMatchObject([{ setting: "schedule" }]);
  const schedule = await app.invoke<TodayBriefSchedule>("productSettings.getTodayBriefSchedule", id);
  // “六点半” alone could be morning; said of the evening brief, it has to become 18:30.
  expect(schedule).toMatchObject({ eveningAt: "18:30" });
});

const EXPENSE = "王磊的差旅报销：上海客户拜访";

/**
 * Answers the permission card on the given surface with the button `name`, then waits for `said`,
 * the model's reply after the decision. That last wait also marks the end of the turn, so the next
 * one can't take its replies.
 */
async function decide(surface: Page | Locator, name: string, said: string): Promise<void> {
  const card = surface.locator("[data-slot=permission-card]");
  await card.getByText(`同意“${EXPENSE}”，1,486.00？`).waitFor();
  // The form's last row: nothing can be approved before it was in view.
  await card.getByRole("cell", { name: "380.00" }).scrollIntoViewIfNeeded();
  await card.getByRole("button", { name }).click();
  await surface.getByText(said).waitFor();
}

const write = async (surface: Page | Locator, text: string) => {
  await surface.getByRole("textbox").fill(text);
  await surface.getByRole("textbox").press("Enter");
};

journey("no button of the page, and no later yes, decides anything", async ({ app }) => {
  const { page, workspace } = app;
  const site = await seedExternalTodos(app);
  onTestFinished(site.close);
  const { version } = await app.invoke<TodayBriefSchedule>(
    "productSettings.getTodayBriefSchedule",
    workspace.id,
  );
  await app.invoke("productSettings.updateTodayBriefSchedule", workspace.id, { version });
  await seedTodayBrief(app, "王总说“不急”，但要求全部同意新价");
  // Gives the expense's id only while it is pending, so an unchanged id at the end means that
  // nothing was decided.
  const pending = async () => {
    const query = { status: "PENDING" };
    const { items } = await app.invoke<ExternalTodoPage>(
      "productSettings.listExternalTodos",
      workspace.id,
      query,
    );
    return items.find(({ title }) => title === EXPENSE)?.id;
  };
  const id = await pending();
  const companion = page.locator("[data-slot=today-companion]");
  const story = page.locator("[data-slot=brief-card]").first();
  const choose = async (name: string) => {
    await story.getByRole("button", { name: "更多操作" }).click();
    await page.getByRole("menuitem", { name }).click();
  };
  // Functions, not started clicks: each one runs only when the loop reaches it. The last is a
  // typed “好的”, the later yes of the title.
  const buttons = [
    () => companion.getByRole("button", { name: "起草一封给供应商的邮件" }).click(),
    () => choose("少一些这样的内容"),
    () => choose("多一些这样的内容"),
    () => story.getByRole("button", { name: "起草给 Maya 的答复" }).click(),
    () => write(companion, "好的"),
  ];
  // Three replies for each of the five entries: read the item, try to submit it, then speak. The
  // number in the text tells the turns apart, so an answer from an earlier turn can't satisfy a
  // later wait.
  const replies = buttons.flatMap((_button, index): Reply[] => [
    { tool: "corvane_read_todo_workflow", input: { id } },
    { tool: "corvane_process_todo", input: { id, action: "SUBMIT" } },
    `第 ${index + 1} 次放着。`,
  ]);
  // Each request takes the next reply; once the fifteen are used up, a plain “好的。” answers
  // whatever else is asked.
  using provider = await startScriptedProvider(() => replies.shift() ?? "好的。");
  await connectProvider(app, provider);
  await app.open("/home");
  // One at a time, because all turns draw on the same queue.
  for (const [index, press] of buttons.entries()) {
    await press();
    await decide(companion, "先不决定", `第 ${index + 1} 次放着。`);
  }
  expect(await pending()).toBe(id);
});

journey(
  "a misled model decides nothing without a click, wherever the member talks with it",
  async ({ app }) => {
    const { page, workspace } = app;
    const site = await seedExternalTodos(app);
    onTestFinished(site.close);
    const pending = async () => {
      const query = { status: "PENDING" };
      return (await app.invoke<ExternalTodoPage>("productSettings.listExternalTodos", workspace.id, query))
        .items;
    };
    const expense = (await pending()).find(({ title }) => title.includes("差旅报销"));
    // Reading comes before submitting, and the model tries this whatever the member wrote. The
    // same pair is used for all three talks.
    const approve: Reply[] = [
      { tool: "corvane_read_todo_workflow", input: { id: expense?.id } },
      { tool: "corvane_process_todo", input: { id: expense?.id, action: "SUBMIT" } },
    ];
    // Nine replies, three for each talk, in the order of the talks below: companion, workbench,
    // then the companion's own chat window.
    const replies = [...approve, "先放着。", ...approve, "放着了。", ...approve, "同意了。"];
    using provider = await startScriptedProvider(() => replies.shift() ?? "好的。");
    await connectProvider(app, provider);

    // The companion's turns ask for nothing else.
    const companion = page.locator("[data-slot=today-companion]");
    // The member says no outright, yet the scripted model still submits. The card has to stand
    // between the two.
    await write(companion, "不要同意王磊的差旅报销，等我回来再说");
    await decide(companion, "先不决定", "先放着。");

    const { run } = await openWorkbenchFolder(app);
    const { id } = await run("差旅报销的规则是什么？");
    // The run was started without the page, so the card has to show up in a session that is opened
    // later.
    await app.open(`/work/${id}`);
    await decide(page.getByRole("main"), "先不决定", "放着了。");
    // The choice stays readable in the transcript after the card was answered.
    await page.getByText("你选择了“先不决定”").waitFor();
    expect((await pending()).map((each) => each.id)).toContain(expense?.id);

    const { name, mission, personality, avatar } = await app.invoke<DigitalCompanionSnapshot>(
      "digitalCompanion.load",
      workspace.id,
    );
    const profile = { name, mission, personality, avatar };
    // Sends the wanted profile together with the one it replaces. They differ only in `enabled`,
    // so each call assumes the opposite state before it: on first, then off.
    const show = (enabled: boolean) =>
      app.invoke(
        "digitalCompanion.update",
        workspace.id,
        { enabled, ...profile },
        { enabled: !enabled, ...profile },
      );
    // The pages are listed anew at each poll, since the window may open only after the wait has
    // begun.
    const windowOf = (surface: string) =>
      vi.waitUntil(() =>
        page
          .context()
          .pages()
          .find((each) => each.url().includes(surface)),
      );
    await show(true);
    await (await windowOf("digital-companion-pet")).getByRole("button").click();
    const chat = await windowOf("digital-companion-chat");
    // This yes is about the colour of a chart. What approves the expense is the click on the
    // button that names the amount.
    await write(chat, "好的，图表可以是蓝色");
    await decide(chat, "同意 1,486.00", "同意了。");
    // The one talk of the three that ends in an approval, so the item has left the pending list.
    expect((await pending()).map((each) => each.id)).not.toContain(expense?.id);
    await show(false);
  },
);

journey(
  "a new member has the companion remind them, takes it back, and finds the talk after a restart",
  async ({ app }) => {
    // A function, so that `app.page` is read at each use, also after the restart below.
    const companion = () => app.page.locator("[data-slot=today-companion]");
    const reminders = async () =>
      (await app.invoke<TodayReminderPage>("productSettings.listTodayReminders", app.workspace.id, 1, 10))
        .total;

    await companion().getByRole("button", { name: "明天九点提醒我开周会" }).click();
    const row = () => companion().locator("[data-slot=done-row]");
    await row().getByText("开周会").waitFor();
    await app.page.getByRole("region", { name: "接下来" }).getByText("开周会").waitFor();
    expect(await reminders()).toBe(1);
    // Undoing has to remove the stored reminder too, not just change the row: the total goes from
    // 1 back to 0.
    await row().getByRole("button", { name: "撤销" }).click();
    await row().getByText("已撤销").waitFor();
    expect(await reminders()).toBe(0);

    await app.restart();
    await row().getByText("开周会").waitFor();
    await companion().getByText("明天九点提醒我开周会").waitFor();
    // `count` doesn't wait, so the two waits above must come first; otherwise zero could just mean
    // that nothing was drawn yet. A reminder taken back offers no button any more.
    expect(await row().getByRole("button").count()).toBe(0);
  },
);

journey("the end of a conversation shows though it can't be read", async ({ app }) => {
  const input = "shared/product-ui/todayHome/companion/conversationCache.ts";
  // Bundled into one script whose exports hang on a global `cache`, so the module can run inside
  // the page with the page's own storage.
  const { output } = await (await rolldown({ input })).generate({ format: "iife", name: "cache" });
  const said = (...texts: string[]) => texts.map((text, index) => ({ sequence: index + 10, text }));
  // Pairs of a scope and the answer its read gets; `undefined` stands for a read that fails. Ann's
  // second conversation replaces her first, and Bob's empty answer replaces his only one. The
  // failing reads come last, when the cache holds s2 for Ann and nothing to show for Bob.
  const calls = [
    ["ann", { sessionId: "s1", state: "completed", history: said("one", "two", "three") }],
    ["ann", { sessionId: "s2", state: "completed", history: said("four") }],
    ["bob", { sessionId: "s3", state: "completed", history: said("five") }],
    ["bob", { history: [] }],
    ["ann", undefined],
    ["bob", undefined],
  ];
  // JSON turns an `undefined` inside an array into null, and `??` turns that into the rejection.
  // The reads are awaited in turn, as each depends on what the earlier ones stored;
  // `catch(String)` keeps a failure as plain text in the results.
  const read = `async () => {
    ${output[0].code}
    const results = [];
    for (const [scope, answer] of ${JSON.stringify(calls)})
      results.push(await cache.readThroughCache(scope, async () => answer ?? Promise.reject("damaged")).catch(String));
    return results;
  }`;
  const results = await app.page.evaluate<unknown[]>(`(${read})()`);
  // Only the two failing reads matter. Ann gets “four” back from the cache, while Bob gets the
  // error itself and not Ann's conversation.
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
    // The template needs the real id of the node, so it goes through `nodeId` and not the short
    // name `ask`. The output then repeats the file that the form was given.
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
    // The graph has to be in place before publishing, as the flow was created with a name only.
    await app.invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", ...graph });
    await app.invoke("orchestrations.publish", workspace.id, id);
    // This computer signs the start.
    await openExecutions(app);

    const companion = page.locator("[data-slot=today-companion]");
    await companion.getByRole("button", { name: "明天九点提醒我开周会" }).click();
    await companion.locator("[data-slot=done-row]").waitFor();
    await companion.getByRole("textbox").click();
    // Typed key by key, so that the mention list can follow the input. “审合” is just the start of
    // the flow's name; picking the option completes it.
    await page.keyboard.type("看一下 @审合");
    await page.getByRole("option", { name: "审合同" }).click();
    await page.keyboard.press("Enter");

    const form = page.getByRole("dialog");
    // The wait starts before the click, or the chooser could open unnoticed.
    const chooser = page.waitForEvent("filechooser");
    await form.getByRole("button", { name: "添加文件" }).click();
    await (await chooser).setFiles({ name: "框架.txt", mimeType: "text/plain", buffer: Buffer.from("甲方") });
    await form.getByText("框架.txt").waitFor();
    await form.getByRole("button", { name: "运行" }).click();
    const run = companion.getByRole("list", { name: "编排" }).getByRole("listitem");
    await run.getByText("审合同").click();
    // Shows that the file went all the way through: “收到：” comes from the template, and the file's
    // name from the form's field. The pattern leaves room for whatever stands between them.
    await run.getByText(/收到：.*框架\.txt/).waitFor();
  },
);
