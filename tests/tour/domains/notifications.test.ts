/*
 * Sends a handful of notices to the signed-in actor through the control plane's notifier, then
 * shows them in the notification center and in the panel. Both stops use the same route and differ
 * in what they open.
 */
import { notifier } from "../../../platform/control-plane/notifications/services.ts";
import { tour } from "../tour.ts";

/**
 * Each entry is kind, source, title, body. The body may be empty, and the last one holds Markdown
 * with bold text, a list and inline code.
 */
const NEWS = [
  ["SUBSCRIPTION", "AUTOMATION", "每周销售简报已生成", "本周新增订单 128 笔，环比增长 12%。"],
  ["INVITATION", "WORKSPACE", "王敏邀请你加入项目“华东渠道拓展”", ""],
  ["ASSIGNMENT", "WORK_ITEM", "ACME-42 核对三季度供应商对账单", "李雷把这项任务指派给了你，周五前完成。"],
  [
    "EXECUTION",
    "WORK_ITEM",
    "ACME-37 整理客户访谈纪要并提炼下一版本的十条核心需求",
    "智能体已整理完前六条。",
  ],
  [
    "MENTION",
    "WORK_ITEM",
    "韩梅梅在评论中提到了你",
    "请确认**预算表**的两处改动：\n\n- 差旅费下调 8%\n- 新增 `Q4` 市场活动",
  ],
] as const;

tour("notifications", async ({ plane, workspace, actorId }) => {
  for (const [kind, source, title, body] of NEWS) {
    plane
      .service(notifier)
      .notify({ workspaceId: workspace.id, recipientIds: [actorId], kind, source, title, body });
  }
  const route = "/notifications";
  return [
    {
      name: "center",
      route,
      // The regular expression picks the mention by part of its title, and the wait looks for a
      // line of its body inside the article.
      async prepare(page) {
        await page.getByRole("button", { name: /韩梅梅在评论中/ }).click();
        await page.getByRole("article").getByText("差旅费下调 8%").waitFor();
      },
    },
    {
      name: "panel",
      route,
      async prepare(page) {
        await page.locator("button[aria-description]", { hasText: /通知|Notifications/ }).click();
        await page.getByRole("dialog").getByRole("listitem").first().waitFor();
      },
    },
  ];
});
