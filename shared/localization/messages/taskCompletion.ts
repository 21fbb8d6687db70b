/*
 * Labels newly completed tasks and titles the notice that one is done.
 */
import { defineMessages } from "./define.ts";

export const taskCompletionMessages = defineMessages({
  "taskCompletion.unread": ["新完成", "Newly completed", "新たに完了", "새로 완료됨"],
  "taskCompletion.nativeTitle": ["任务已完成", "Task completed", "タスクが完了しました", "작업 완료"],
});
