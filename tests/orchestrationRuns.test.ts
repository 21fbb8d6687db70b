import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect } from "vitest";
import { graphOf, nodeId } from "../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { openWorkItems } from "./support/workItems.ts";

journey(
  "a flow runs on the canvas and waits for a member, who answers beside the canvas",
  async ({ app }) => {
    const { page, workspace } = app;
    const { actorId } = await app.invoke<{ actorId: string }>("orchestrations.load", workspace.id);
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
    await page.getByRole("button", { name: "运行", exact: true }).click();
    await page.getByLabel("输入内容").fill("买一台电脑");
    await page.keyboard.press("Tab");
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
    await expect.poll(() => page.locator('.node-run[data-tone="done"]').count()).toBe(3);

    await page.locator(".react-flow__node").filter({ hasText: "结论" }).click();
    await page.keyboard.press("b");
    await page.getByRole("button", { name: "更多操作" }).nth(1).click();
    await page.getByRole("menuitem", { name: "调试运行" }).click();
    const form = page.getByRole("dialog");
    await form.getByLabel("输入内容").fill("再买一台");
    await form.getByRole("button", { name: "调试运行" }).click();
    await page.getByText("“复核”需要有人回复。").waitFor();
    await page.getByRole("button", { name: "步骤与历史" }).click();
    await page.getByText("运行历史").waitFor();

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
    await app.invoke("groupChats.sendMessage", workspace.id, room.id, text);
    await app.open(`/group-chat?room=${room.id}`);
    const message = page.getByRole("log").getByRole("article").filter({ hasText: "买十台" });
    await message.getByText("等待回答").waitFor();
    await message.getByRole("button", { name: "运行详情" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "打开任务" }).waitFor();
  },
);
