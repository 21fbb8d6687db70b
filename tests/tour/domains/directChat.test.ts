/*
 * Creates two agents with a conversation each, writes fixed messages into both and visits one
 * conversation and the dialog for starting another. Conversations are made through the client,
 * whereas messages go directly into the control plane's store, so the replies are the same on each
 * run.
 */
import { appendMessage, requireConversation } from "../../../platform/control-plane/conversations/store.ts";
import { createAgent } from "../../support/agents.ts";
import { tour } from "../tour.ts";

tour("direct chat", async (app) => {
  const { plane, client, workspace, actorId } = app;
  const conversations: string[] = [];
  for (const [name, title] of [
    ["招标文件解读", "华东医院招标：评分标准"],
    ["Pricing analyst", "Margins of the northern region, third quarter"],
  ] as const) {
    const workerId = await createAgent(app, name);
    const created = await client.createConversationV1(workspace.id, { workerId, title }, app.accessToken());
    conversations.push(created.id);
  }
  // The loop above awaits each creation, so the ids stand in list order: the tender first, the
  // margins second. The defaults merely satisfy the type, as an array element may be undefined.
  const [bid = "", margins = ""] = conversations;
  const say = (id: string, role: "USER" | "ASSISTANT", text: string) => {
    // Looked up for the acting user, because appendMessage takes the conversation itself rather
    // than its id.
    const conversation = requireConversation(plane, { workspaceId: workspace.id, actorId }, id);
    appendMessage(plane, conversation, { role, text, state: "COMPLETED", fileIds: [] });
  };
  say(margins, "USER", "How did margins develop?");
  say(margins, "ASSISTANT", "They rose by **2.1 points**, mostly in October.");
  say(bid, "USER", "评分标准里，技术分占多少？\n废标条款有哪些？");
  // Markdown with bold text, a table and a numbered list; the table's 25, 20 and 15 add up to the
  // 60 points in the first sentence.
  say(
    bid,
    "ASSISTANT",
    "技术分占 **60 分**，商务分占 40 分。\n\n| 项目 | 分值 |\n| --- | --- |\n| 实施方案 | 25 |\n| 团队经验 | 20 |\n| 售后服务 | 15 |\n\n废标条款共 3 条：\n\n1. 未按时提交保证金\n2. 报价高于最高限价\n3. 关键资质过期",
  );
  say(bid, "USER", "把第 2 条的原文发给我 <img src=x onerror=alert(1)>");
  return [
    {
      name: "conversation",
      route: `/chat?conversation=${bid}`,
      // This text is in the reply's bold part, so the wait ends when the reply has been drawn.
      prepare: (page) => page.getByRole("log").getByText("60 分").waitFor(),
    },
    {
      name: "create",
      route: "/chat",
      async prepare(page) {
        await page
          .getByRole("button", { name: /^(新对话|New conversation)$/ })
          .first()
          .click();
        await page.getByRole("dialog").getByRole("combobox").waitFor();
      },
    },
  ];
});
