/*
 * Runs flows from the places where they can be started: the canvas, a webhook, a work item and a
 * chat room. Each journey builds a graph with graphOf, stores it with REPLACE_GRAPH and then
 * follows the runs on the page or in the store. Mentions and webhooks come after publishing, while
 * the runs on the canvas use a flow that is not published yet. Steps that need a person, such as
 * an answer, a consent or a second attempt, are settled through the page.
 */
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { CreatedOrchestrationTrigger } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect } from "vitest";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { selectRuns } from "../platform/control-plane/orchestrations/runs/store.ts";
import { graphOf, nodeId, settled } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { fragment } from "../platform/control-plane/storage/fragments.ts";
import { addConnector } from "./support/connectors.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { addMember } from "./support/members.ts";
import { openWorkItems } from "./support/workItems.ts";

journey(
  "a flow runs on the canvas and waits for a member, who answers beside the canvas",
  async ({ app }) => {
    const { page, workspace } = app;
    const { actorId } = await app.invoke<{ actorId: string }>("orchestrations.load", workspace.id);
    // The steps run in the order ask, check, say. The template finds the member's answer through
    // nodeId("check"), so the answer 同意 has to come out as 结论：同意.
    const graph = graphOf(
      {
        ask: ["user-input", { label: "申请" }],
        check: [
          "member",
          { label: "复核", member_id: actorId, assignee_mode: "MEMBER", instructions: "请复核" },
        ],
        say: ["output", { label: "结论", template: `结论：{{upstream.${nodeId("check")}.outputs.out}}` }],
      },
      [
        ["ask", "check"],
        ["check", "say"],
      ],
    );
    const { id } = await app.invoke<OrchestrationDefinition>(
      "orchestrations.create",
      workspace.id,
      "复核",
      "",
    );
    await app.invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", ...graph });

    // This computer signs each start.
    await openExecutions(app);
    await app.open(`/orchestrations/${id}`);
    const start = page.getByRole("button", { name: "运行", exact: true });
    await start.click();
    await page.getByLabel("输入内容").fill("买一台电脑");
    // A click on the canvas beside the dialog closes it. Its disappearance is awaited so that the
    // next click on the start button does not meet a dialog that is still closing.
    await page.locator(".react-flow__pane").click({ position: { x: 20, y: 300 } });
    await page.getByRole("dialog").waitFor({ state: "detached" });
    // What was typed is still there.
    await start.click();
    // The button that opened the dialog has the same name, so the search is limited to the dialog.
    // The field is not filled again: the run depends on the text kept from the first time.
    await page.getByRole("dialog").getByRole("button", { name: "运行", exact: true }).click();
    await page.getByText("“复核”需要有人回复。").click();
    await page.getByRole("textbox", { name: "你的回答" }).fill("同意");
    await page.getByRole("button", { name: "发送回答" }).click();
    await page.getByText("流程正在等待你的回复").waitFor({ state: "detached" });

    await app.open(`/orchestrations/${id}?view=again`);
    await page.getByRole("button", { name: "更多操作" }).first().click();
    await page.getByRole("menuitem", { name: "运行记录" }).click();
    await page.getByText(/^完整流程/).click();
    await page.getByText("结论：同意").waitFor();
    // One for each of the three steps: ask, check and say.
    await expect.poll(() => page.locator('.node-run[data-tone="done"]').count()).toBe(3);

    // The key press names no step, so the node is selected first.
    await page.locator(".react-flow__node").filter({ hasText: "结论" }).click();
    await page.keyboard.press("b");
    // Two menus have this name by now: the first one opened the run records above, and the second
    // one holds the debug run.
    await page.getByRole("button", { name: "更多操作" }).nth(1).click();
    await page.getByRole("menuitem", { name: "调试运行" }).click();
    const form = page.getByRole("dialog");
    await form.getByLabel("输入内容").fill("再买一台");
    await form.getByRole("button", { name: "调试运行" }).click();
    // The debug run has to stop at the same member step as the ordinary one.
    await page.getByText("“复核”需要有人回复。").waitFor();
    await page.getByRole("button", { name: "步骤与历史" }).click();
    await page.getByText("运行历史").waitFor();

    // From here on the flow is started by mentions and no longer from its canvas, so it is
    // published first.
    await app.invoke("orchestrations.publish", workspace.id, id);
    const item = openWorkItems(app).create({ title: "季度采购" });
    const text = `${mentionToken({ id, name: "复核", type: "ORCHESTRATION" })} 买十台`;
    const blocks = [{ kind: "PARAGRAPH", text }];
    await app.invoke("workItems.collaborate", workspace.id, item.id, { command: "create", blocks });
    await app.open(`/issues/${item.id}`);
    await page.getByRole("button", { name: "运行详情" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "打开任务" }).waitFor();

    const room = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
      title: "采购",
      description: "",
      visibility: "PRIVATE",
      participants: [{ id, type: "ORCHESTRATION" }],
    });
    // The same text with the same mention is used for the work item and for the room, and both
    // have to lead to a run whose details offer the task.
    await app.invoke("groupChats.sendMessage", workspace.id, room.id, text);
    await app.open(`/group-chat?room=${room.id}`);
    const message = page.getByRole("log").getByRole("article").filter({ hasText: "买十台" });
    await message.getByText("等待回答").waitFor();
    await message.getByRole("button", { name: "运行详情" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "打开任务" }).waitFor();
  },
);

journey(
  "tools are called while nobody looks at the run, and a colleague's version waits to be seen",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const { id: server } = await addConnector(app);
    // The two versions differ only in the message passed to echo: 早 in the first and 晚 in the
    // colleague's. The message shown in a question therefore tells which version is running.
    const graph = (message: string) =>
      graphOf(
        {
          begin: ["start"],
          tool: ["mcp-call", { server, tool: "echo", arguments: { message } }],
          say: ["output", { template: "完成" }],
        },
        [
          ["begin", "tool"],
          ["tool", "say"],
        ],
      );
    const { id } = await app.invoke<OrchestrationDefinition>(
      "orchestrations.create",
      workspace.id,
      "晨报",
      "",
    );
    await app.invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", ...graph("早") });
    await app.invoke("orchestrations.publish", workspace.id, id);
    const { trigger, secret } = await app.invoke<CreatedOrchestrationTrigger>(
      "orchestrations.createTrigger",
      workspace.id,
      {
        definitionId: id,
        type: "WEBHOOK",
        enabled: true,
        configuration: {},
        timezone: "UTC",
        misfirePolicy: "SKIP",
        maxCatchUp: 1,
      },
      "zh-CN",
    );
    // Reads the store on each call, newest run first, so the same helper finds the webhook's run
    // now and the mention's run later.
    const latestRun = () => selectRuns(plane, fragment`orchestration_id = ${id} ORDER BY position DESC`)[0];
    const headers = { Authorization: `Bearer ${secret}` };
    // 202 only says that the request was accepted, so the next line waits for the run to settle.
    // It completes without anyone answering a question.
    expect((await fetch(trigger.webhookUrl ?? "", { method: "POST", headers })).status).toBe(202);
    expect(await settled(plane, latestRun()?.id ?? "")).toBe("COMPLETED");

    const bob = addMember(plane, workspace.id, "bob@example.com", "鲍勃");
    // A login session of his own lets Bob work through the client API beside the application,
    // which stays signed in as the first user.
    const { accessToken } = openLoginSession(plane, bob);
    const colleague = workspaceApi(app.client, {
      tenantId: workspace.tenantId,
      workspaceId: workspace.id,
      bearer: accessToken,
    });
    const { version } = (await colleague.getOrchestrationV1(id)) as OrchestrationDefinition;
    await colleague.applyOrchestrationGraphMutationBatch(id, {
      expectedVersion: version,
      commandId: crypto.randomUUID(),
      commands: [{ type: "REPLACE_GRAPH", ...graph("晚") }],
      atomicHistory: true,
    });
    // Replacing the graph raises the version by one, so the version to publish is the one read
    // before plus one: 4 becomes "5". The quotes are part of the value.
    await colleague.publishOrchestrationV1(id, `"${version + 1}"`);

    const item = openWorkItems(app).create({ title: "今天的晨报" });
    const text = `${mentionToken({ id, name: "晨报", type: "ORCHESTRATION" })} 现在`;
    const blocks = [{ kind: "PARAGRAPH", text }];
    await app.invoke("workItems.collaborate", workspace.id, item.id, { command: "create", blocks });
    // latestRun() is read again here and now gives the run that the mention started.
    await app.open(`/orchestrations?runId=${latestRun()?.id}`);
    // Who comes for a run that waits finds its question open.
    const question = page.locator("[data-slot=tool-consent]");
    // 晚 is the colleague's argument. The run with 早 went through without a question, while this
    // one waits for consent before it calls the tool.
    await question.getByText("晚", { exact: true }).waitFor();
    await question.getByRole("button", { name: "允许", exact: true }).click();
    expect(await settled(plane, latestRun()?.id ?? "")).toBe("COMPLETED");

    await app.open(`/orchestrations/${id}`);
    // The first publication was version 1, so Bob's is version 2.
    await page.getByText("鲍勃发布了版本 2。").waitFor();
    await page.getByRole("button", { name: "查看", exact: true }).click();
    await page.getByRole("dialog").getByRole("button", { name: "以我的身份运行" }).click();
    await page.getByText("鲍勃发布了版本 2。").waitFor({ state: "detached" });
    const active = await app.invoke("orchestrations.loadActivePublishedVersion", workspace.id, id, "zh-CN");
    // Choosing to run it as oneself removes the notice, and the active version must no longer
    // carry keepsTo either.
    expect(active).not.toHaveProperty("keepsTo");
  },
);

journey("a step that may have done its work already is done again only after a question", async ({ app }) => {
  const { page, plane, workspace } = app;
  // Nothing is expected to answer at this address, so the step fails and offers a retry. It is a
  // POST, which may have had its effect even though no answer came.
  const payment = { label: "付款", url: "http://127.0.0.1:1", method: "POST" };
  const graph = graphOf({ begin: ["start"], pay: ["http-request", payment] }, [["begin", "pay"]]);
  const { id } = await app.invoke<OrchestrationDefinition>("orchestrations.create", workspace.id, "付款", "");
  await app.invoke("orchestrations.apply", workspace.id, id, { type: "REPLACE_GRAPH", ...graph });
  await openExecutions(app);
  await app.open(`/orchestrations/${id}`);
  await page.getByRole("button", { name: "运行", exact: true }).click();
  const retry = page.getByRole("button", { name: "从此步重试" });
  const question = page.getByRole("alertdialog", { name: "再次执行付款？" });
  await retry.click();
  // Cancelling has to leave the retry button usable, so that the question can be asked again and
  // confirmed.
  await question.getByRole("button", { name: "取消" }).click();
  await retry.click();
  await question.getByRole("button", { name: "再次执行" }).click();
  // Only runs with a source_id are counted, which leaves out the first run. The two clicks on
  // retry may add just one, from the question that was confirmed.
  const retried = () => selectRuns(plane, fragment`orchestration_id = ${id} AND source_id IS NOT NULL`);
  await expect.poll(() => retried().length).toBe(1);
});
