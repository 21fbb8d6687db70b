/*
 * What an assistant answers in a connected chat channel when it cannot simply reply with a result:
 * it has just been connected, a task failed or was stopped, files are missing, or the desktop has
 * to confirm something. The rest are titles and a description for connecting WeCom, and the name
 * of the cloud assistant.
 */
import { defineMessages } from "./define.ts";

/**
 * In `fileMissing` only English needs plural branches, because its noun changes: 1 gives "1 file",
 * 3 gives "3 files". The other languages put a counter after `{count}`. The Korean 를 follows that
 * counter, 개, rather than the number, so it can be fixed.
 */
export const assistantChannelsMessages = defineMessages({
  "assistantChannels.reply.bound": [
    "已连接。从现在起，你发来的消息由你的助理回答，其他人的消息不会得到回答。",
    "You're connected. From now on your assistant answers your messages here, and nobody else's.",
    "接続しました。これからは、あなたのメッセージにだけアシスタントが答えます。",
    "연결되었습니다. 이제 어시스턴트가 회원님의 메시지에만 답합니다.",
  ],
  "assistantChannels.reply.failed": [
    "这条消息没能处理完。请再发一次，或在桌面端的对话中查看原因。",
    "This message couldn't be completed. Send it again, or see the conversation on your desktop for the reason.",
    "このメッセージは最後まで処理できませんでした。もう一度送るか、デスクトップの会話で理由を確認してください。",
    "이 메시지를 끝까지 처리하지 못했습니다. 다시 보내거나 데스크톱의 대화에서 이유를 확인하세요.",
  ],
  "assistantChannels.reply.stopped": [
    "这个任务已在桌面端停止。",
    "This task was stopped on your desktop.",
    "このタスクはデスクトップで停止されました。",
    "이 작업은 데스크톱에서 중지되었습니다.",
  ],
  "assistantChannels.reply.fileMissing": [
    "（有 {count} 个文件没能收到）",
    "({count, plural, one {# file} other {# files}} could not be received)",
    "（{count} 件のファイルを受信できませんでした）",
    "(파일 {count}개를 받지 못했습니다)",
  ],
  "assistantChannels.weixin.needsDesktop": [
    "助理正在等你在桌面端确认。请在桌面端的对话中处理后再继续。",
    "Your assistant is waiting for you on your desktop. Continue there, then write here again.",
    "アシスタントはデスクトップでの確認を待っています。デスクトップの会話で対応してください。",
    "어시스턴트가 데스크톱에서의 확인을 기다리고 있습니다. 데스크톱의 대화에서 처리해 주세요.",
  ],
  "assistantChannels.wecom.connectTitle": ["连接企业微信", "Connect WeCom", "WeCom を接続", "WeCom 연결"],
  "assistantChannels.wecom.connectedTitle": [
    "企业微信已连接",
    "WeCom is connected",
    "WeCom を接続しました",
    "WeCom이 연결되었습니다",
  ],
  "assistantChannels.wecom.authorizationConnectedDescription": [
    "可以关闭此页面，回到 Corvane 继续。",
    "You can close this page and go back to Corvane.",
    "このページを閉じて Corvane に戻ってください。",
    "이 페이지를 닫고 Corvane으로 돌아가세요.",
  ],
  "assistantChannels.cloudConversation": [
    "云端助理",
    "Cloud assistant",
    "クラウドアシスタント",
    "클라우드 어시스턴트",
  ],
});
