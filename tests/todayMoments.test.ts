/*
 * Takes one finished work item through the moment made from it to two pieces of work: a file the
 * companion writes, and a work item that an agent carries out. The steps share one workspace, one
 * moment and one scripted model, whose replies are used up in order, so each step relies on those
 * before it. What happens in the background is awaited by asking for lists again until they hold
 * the result.
 */
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import type { TodayMomentsPage } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type {
  TodayMomentsPost,
  TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type {
  TodayMomentWorkItemAction,
  TodayMomentWorkItemActionPreview,
  TodayMomentWorkItemFiles,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";
import { connectProvider, SCRIPTED_MODEL, until } from "./support/workbench.ts";

journey("a moment leads to work by the companion, and to a work item that an agent does", async ({ app }) => {
  const { id } = app.workspace;
  const invoke = <Result>(method: string, ...values: unknown[]) =>
    app.invoke<Result>(`productSettings.${method}`, id, ...values);
  const work = openWorkItems(app);
  // Created as already done, which is what the moment's text reports: its body has to contain this
  // title followed by 已完成.
  work.create({ title: "季度报告", status: "DONE" });
  await invoke("refreshTodayMoments", "zh-CN");
  // The refresh waits for posts only for a while.
  const post = await until("the moment is there", async (): Promise<TodayMomentsPost | undefined> => {
    const { items } = await invoke<TodayMomentsPage>("listTodayMoments", { locale: "zh-CN" });
    return items[0];
  });
  expect(post.body).toContain("季度报告 已完成");

  const replies: Reply[] = [
    { tool: "write_file", input: { path: "摘要.md", content: "一切顺利" } },
    "写好了。",
  ];
  // Each model request takes the next reply: the first makes the agent write 摘要.md, the second
  // ends the turn with text. Requests beyond the list get 好的。, so an extra one doesn't fail.
  using provider = await startScriptedProvider(() => replies.shift() ?? "好的。");
  await connectProvider(app, provider);
  const prompt = "写一段摘要";
  const draft = { clientRequestId: createUuidV7(), prompt, locale: "zh-CN" };
  const action = await invoke<TodayMomentsWorkAction>("createTodayMomentsWorkAction", post.id, draft);
  // The message names the action, so the action has to be created before it is sent.
  const selected = { kind: "moment", id: post.id, intent: "work", actionId: action.id };
  const homeContext = { version: 2, section: "moments", cards: [], selected };
  const send = () =>
    app.invoke("digitalCompanion.send", id, prompt, SCRIPTED_MODEL, { userText: prompt, homeContext });
  await send();
  const ended = await until("the work is reported", async () => {
    const query = { page: 1, pageSize: 10 };
    const actions = await invoke<MomentsPage<TodayMomentsWorkAction>>(
      "listTodayMomentsWorkActions",
      post.id,
      query,
    );
    return actions.items.find(({ resultSource }) => resultSource);
  });
  expect(ended).toMatchObject({ status: "succeeded", files: [{ fileName: "摘要.md" }] });
  // The prompt says nothing of the report, so its title can reach the model only through the
  // selected moment.
  expect(JSON.stringify(provider.requests[0]?.messages)).toContain("季度报告 已完成");

  // This computer signs what starts an agent.
  await openExecutions(app);
  const executor = await work.createAgent("分析师");
  const item = {
    type: "CREATE",
    title: "发给客户",
    description: "写成邮件",
    executor: { type: executor.type, id: executor.id },
  };
  const { previewDigest, startsWork } = await invoke<TodayMomentWorkItemActionPreview>(
    "previewTodayMomentWorkItemAction",
    post.id,
    item,
  );
  expect(startsWork).toBe(true);
  // Queued before the submission, because submitting starts the agent. Added later, the agent
  // could get the fallback reply and deliver no file.
  replies.push({ tool: "write_file", input: { path: "邮件.md", content: "您好" } }, "邮件写好了。");
  const created = await invoke<TodayMomentWorkItemAction>("submitTodayMomentWorkItemAction", post.id, {
    draft: item,
    previewDigest,
    clientRequestId: createUuidV7(),
  });
  const files = await until("the agent has delivered", async () => {
    const page = { page: 1, pageSize: 10 };
    const found = await invoke<TodayMomentWorkItemFiles>(
      "listTodayMomentWorkItemFiles",
      post.id,
      created.id,
      page,
    );
    return found.items.length > 0 && found.items;
  });
  expect(files).toMatchObject([{ fileName: "邮件.md" }]);

  // A fresh UUID belongs to no moment. The rejection is turned into a value, so that the page
  // returns it and all its fields can be compared.
  const read = `corvaneDesktop.productSettings.getTodayMomentEvidence("${id}", "${createUuidV7()}")`;
  expect(await app.page.evaluate(`${read}.catch((failure) => failure)`)).toEqual({
    code: "TODAY_MOMENT_NOT_FOUND",
    status: 404,
    retryable: false,
  });
});
