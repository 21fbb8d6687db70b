/*
 * Puts a conversation with the phone assistant straight into the control plane, then has the tour
 * open it in the work page. The conversation ends with a question to the user and is stored as
 * `waiting_input`, which is what the page must show. Names are matched in Chinese and English, as
 * the page may be in either.
 */
import type { Page } from "playwright-core";
import { appendToConversation } from "../../../platform/control-plane/assistantChannels/conversation.ts";
import { tour } from "../tour.ts";

async function openAssistant(page: Page): Promise<void> {
  const entry = page.getByRole("button", { name: /^(手机助理|Phone assistant)/ });
  const showList = page.getByRole("button", { name: /^(显示对话列表|Show the conversation list)$/ });
  await entry.or(showList).first().waitFor();
  // `isVisible` doesn't wait, so the line before first waits until either button is there. Where
  // the list is hidden, it has to be opened before the entry can be clicked.
  if (await showList.isVisible()) await showList.click();
  // The cloud's conversations come after those of this computer.
  await entry.getByText(/^(待回答|Question)$/).waitFor();
  await entry.click();
  await page.getByRole("region", { name: /^(飞书|Feishu)$/ }).waitFor();
}

const userMessage = (text: string) => ({ kind: "user-message", text, userText: text }) as const;

const questions = [
  {
    question: "会议安排在哪天？",
    options: [{ label: "周四上午", description: "三位同事都有空" }, { label: "周五下午" }],
  },
];

tour("assistant channels", ({ plane, workspace, actorId }) => {
  const owner = { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId };
  const say = (...entries: Parameters<typeof appendToConversation>[3]) =>
    appendToConversation(plane, owner, "zh-CN", entries, "waiting_input");
  // The order matters: the open question comes last. The tags around one name are plain message
  // text.
  say(
    userMessage("帮我把上周的客户反馈整理成三条"),
    {
      kind: "agent-message",
      messagePhase: "final_answer",
      text: "整理好了：\n\n1. 报价单要能一键导出\n2. 手机上看不到审批意见\n3. 希望有英文版合同模板",
    },
    userMessage("下周约 <b>Grace</b> 和她的团队开个会"),
    {
      kind: "tool",
      toolCall: {
        id: "ask",
        name: "request_user_input",
        title: "会议安排在哪天？",
        kind: "other",
        status: "completed",
        awaitingUserInput: true,
        input: { questions },
      },
    },
  );
  return [
    {
      // It opens with the conversation that waits for an answer.
      name: "question",
      route: "/work",
      async prepare(page) {
        await openAssistant(page);
        await page.getByRole("radio", { name: /周四上午/ }).waitFor();
      },
    },
  ];
});
