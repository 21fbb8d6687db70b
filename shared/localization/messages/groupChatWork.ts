/*
 * Words an agent's run inside a group chat and the search for tasks in its messages. The execution
 * texts follow a run from waiting for an answer to stopped, failed or finished but not yet
 * delivered, along with the controls that act on it. The tasks texts report the search as found,
 * none or failed.
 */
import { defineMessages } from "./define.ts";

/**
 * The English {count} is an ICU plural in which # stands for the number: 1 gives “1 task” and 3
 * gives “3 tasks”. The other languages use one form for every number and insert {count} directly.
 * The text of answer needs a {name}; answerAgent is the wording without one. asking addresses the
 * person who has to reply, while waiting tells others that the sender has to.
 */
export const groupChatWorkMessages = defineMessages({
  "groupChat.execution.answer": ["回答{name}", "Answer {name}", "{name}に答える", "{name}에게 답변"],
  "groupChat.execution.answerAgent": [
    "回答智能体",
    "Answer the agent",
    "エージェントに答える",
    "에이전트에게 답변",
  ],
  "groupChat.execution.answerHint": [
    "写下回答，或补充说明",
    "Write your answer",
    "回答や補足を入力",
    "답변이나 추가 설명 입력",
  ],
  "groupChat.execution.asking": ["等待你的答复", "Waiting for you", "あなたの返答待ち", "내 답변 대기 중"],
  "groupChat.execution.cancelled": ["已停止", "Stopped", "停止しました", "중지됨"],
  "groupChat.execution.delivering": [
    "回答已完成，恢复连接后会发送到聊天。",
    "The answer is ready and goes out once there is a connection.",
    "回答はできています。接続が戻り次第、送信します。",
    "답변이 준비되었으며 연결되면 전송됩니다.",
  ],
  "groupChat.execution.failed": [
    "没有得到回答",
    "No answer came",
    "回答を得られませんでした",
    "답변을 받지 못했습니다",
  ],
  "groupChat.execution.hideSteps": ["收起过程", "Hide steps", "手順を隠す", "과정 숨기기"],
  "groupChat.execution.showSteps": ["查看过程", "Show steps", "手順を表示", "과정 보기"],
  "groupChat.execution.stop": ["停止", "Stop", "停止", "중지"],
  "groupChat.execution.waiting": [
    "等待发起人确认",
    "Waiting for the sender",
    "送信者の確認待ち",
    "보낸 사람의 확인 대기 중",
  ],
  "groupChat.execution.writeToRoom": [
    "改为发到聊天",
    "Write to the chat instead",
    "チャットに書く",
    "대신 채팅에 쓰기",
  ],
  "groupChat.execution.details": ["查看过程", "Show the run", "実行を表示", "실행 보기"],
  "groupChat.tasks.failed": [
    "没能读出任务，请检查模型设置后重试。",
    "No tasks could be read. Check the model settings and try again.",
    "タスクを読み取れませんでした。モデル設定を確認して、もう一度お試しください。",
    "작업을 읽지 못했습니다. 모델 설정을 확인하고 다시 시도하세요.",
  ],
  "groupChat.tasks.find": [
    "从聊天中找出任务",
    "Find tasks in this chat",
    "チャットからタスクを探す",
    "채팅에서 작업 찾기",
  ],
  "groupChat.tasks.found": [
    "找到 {count} 项任务，显示在对应消息下方",
    "{count, plural, one {# task} other {# tasks}} found, below their messages",
    "{count} 件のタスクをメッセージの下に表示しました",
    "작업 {count}개를 해당 메시지 아래에 표시했습니다",
  ],
  "groupChat.tasks.ignore": ["忽略“{title}”", "Dismiss “{title}”", "「{title}」を無視", "“{title}” 무시"],
  "groupChat.tasks.none": [
    "没有发现新任务",
    "No new tasks",
    "新しいタスクはありません",
    "새 작업이 없습니다",
  ],
  "groupChat.processing": ["正在处理", "Working on it", "対応中", "처리 중"],
});
