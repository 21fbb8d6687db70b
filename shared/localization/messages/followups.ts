import { defineMessages } from "./define.ts";

/** Replies to a message that was sent while a task was running. */
export const followupMessages = defineMessages({
  "todayHome.followup.failed": [
    "这条消息暂时没能处理，请稍后重新发送。",
    "This message couldn't be handled. Send it again in a moment.",
    "このメッセージを処理できませんでした。しばらくしてからもう一度送信してください。",
    "이 메시지를 처리하지 못했습니다. 잠시 후 다시 보내 주세요.",
  ],
  "todayHome.followup.stopped": [
    "已停止当前任务。",
    "The current task has been stopped.",
    "現在のタスクを停止しました。",
    "현재 작업을 중지했습니다.",
  ],
  "todayHome.followup.queued": [
    "收到，当前任务完成后就处理。",
    "Got it. I'll take care of this once the current task is done.",
    "承知しました。現在のタスクが終わり次第対応します。",
    "알겠습니다. 현재 작업이 끝나면 처리하겠습니다.",
  ],
});
