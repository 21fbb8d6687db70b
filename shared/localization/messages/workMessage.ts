/*
 * Words the toast for a new message; the preview joins {title} and {body} with the colon usual in
 * each language.
 */
import { defineMessages } from "./define.ts";

export const workMessageMessages = defineMessages({
  "workMessage.toast.title": ["新消息", "New message", "新着メッセージ", "새 메시지"],
  "workMessage.toast.preview": ["{title}：{body}", "{title}: {body}", "{title}：{body}", "{title}: {body}"],
  "workMessage.view": ["查看", "View", "表示", "보기"],
  "workMessage.taskCard.label": ["[任务]", "[Task]", "[タスク]", "[작업]"],
});
