/*
 * Brings work items into states worth showing by running agents against a scripted model provider:
 * a finished child run, a run awaiting approval and one awaiting input. One list of replies serves
 * every run, so the runs are started one at a time and each is awaited before the next. The stops
 * then open the seeded item and the item with these runs.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import {
  startScriptedProvider,
  type Reply,
} from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { workItemRecords } from "../../../platform/control-plane/workItems/services.ts";
import { openExecutions } from "../../support/executions.ts";
import { connectProvider } from "../../support/workbench.ts";
import { openWorkItems } from "../../support/workItems.ts";
import { seedWorkItems } from "../seeds/workItems.ts";
import { tour } from "../tour.ts";

/**
 * Statuses match the steps by position, so three are expected; a missing one would leave that
 * step's status undefined.
 */
const plan = (...statuses: string[]) => ({
  tool: "update_plan",
  input: {
    steps: ["核对去年的实际支出", "按区域汇总", "写出差异说明"].map((content, index) => ({
      content,
      status: statuses[index],
    })),
  },
});

/**
 * The order follows the runs below. The first two replies finish the child's run, the next three
 * lead the first agent to a command that needs approval, and the last makes the second agent ask a
 * question.
 */
const REPLIES: Reply[] = [
  { tool: "write_file", input: { path: "区域汇总.csv", content: "区域,支出\n华东,591\n华南,436\n" } },
  "已按区域汇总完毕：**华东**超出预算 11%，其余区域都在预算之内。",
  plan("completed", "in_progress", "pending"),
  { tool: "list_files", input: { path: "." } },
  { tool: "run_command", input: { command: "python3 summarize.py --by region --year 2026" } },
  {
    tool: "request_user_input",
    input: {
      questions: [
        {
          question: "差旅费按哪个口径统计？",
          options: [{ label: "按报销日期" }, { label: "按出行日期", description: "与去年的报告一致" }],
        },
      ],
    },
  },
];

tour("workItemDetail", async (app) => {
  const { item, agent } = await seedWorkItems(app);
  // Replies are taken with shift, which would otherwise empty the shared constant.
  const replies = [...REPLIES];
  // Once the list is used up, further requests get a plain closing text. The provider is disposed
  // when this callback ends, so the runs must reach their states before then.
  using provider = await startScriptedProvider(() => replies.shift() ?? "完成。");
  await connectProvider(app, provider);
  const { untilState } = await openExecutions(app);
  const { create, createAgent, callerOf, invoke } = openWorkItems(app);
  const runs = create({
    title: "分析 2026 年各区域的费用差异",
    description: "找出超支的区域，并说明原因。",
    status: "IN_PROGRESS",
  });
  // Takes the first execution listed and falls back to an empty id when the item has none.
  const latest = async (id: string) =>
    (await invoke<WorkItemResources>("loadResources", id)).executions[0]?.id ?? "";
  // The mention token at the start of the comment names the agent that is asked to work.
  const ask = (worker: typeof agent, text: string) =>
    invoke("collaborate", runs.id, {
      command: "create",
      blocks: [{ kind: "PARAGRAPH", text: `${mentionToken(worker)} ${text}` }],
    });

  const child = create({
    title: "按区域汇总实际支出",
    status: "TODO",
    parentId: runs.id,
    assignees: [agent],
  });
  app.plane.service(workItemRecords).start(callerOf(), child, {});
  await untilState(await latest(child.id), "SUCCEEDED");
  await ask(agent, "请写一份差异说明。");
  // The first agent must have stopped here before the second is asked, or both would draw from the
  // same replies in an unknown order.
  await untilState(await latest(runs.id), "AWAITING_APPROVAL");
  await ask(await createAgent("差旅审核助手"), "顺便核对差旅费。");
  await untilState(await latest(runs.id), "AWAITING_INPUT");

  return [
    { name: "item", route: `/issues/${item.id}` },
    {
      name: "runs",
      route: `/issues/${runs.id}`,
      prepare: (page) => page.locator('[data-slot="human-request"]').scrollIntoViewIfNeeded(),
    },
    {
      name: "structure",
      route: `/issues/${item.id}`,
      async prepare(page) {
        await page.getByRole("button", { name: /^(?:结构图|Structure)$/ }).click();
        await page.locator(".react-flow__node").first().waitFor();
      },
    },
    {
      name: "related",
      route: `/issues/${runs.id}`,
      async prepare(page) {
        // Opens the child from its parent's page, then expands the steps inside the dialog, where
        // the log appears.
        await page.getByRole("button", { name: child.identifier }).first().click();
        await page
          .getByRole("dialog")
          .getByRole("button", { name: /查看过程|Show steps/ })
          .click();
        await page.getByRole("dialog").locator('[data-slot="execution-log"]').waitFor();
      },
    },
  ];
});
