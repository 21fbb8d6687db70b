import { defineMessages } from "./define.ts";

/** What the inbox says about a workbench turn. */
export const workbenchNotificationMessages = defineMessages({
  "workbenchNotification.AUTHORIZATION": [
    "智能体正在等待你的授权。",
    "The agent is waiting for your permission.",
    "エージェントがあなたの許可を待っています。",
    "에이전트가 승인을 기다리고 있습니다.",
  ],
  "workbenchNotification.CLARIFICATION": [
    "智能体正在等待你的答复。",
    "The agent is waiting for your answer.",
    "エージェントがあなたの返答を待っています。",
    "에이전트가 답변을 기다리고 있습니다.",
  ],
  "workbenchNotification.COMPLETED": [
    "智能体已完成工作。",
    "The agent has finished.",
    "エージェントが作業を完了しました。",
    "에이전트가 작업을 마쳤습니다.",
  ],
  "workbenchNotification.DEGRADED": [
    "智能体已结束工作，但部分步骤未成功。",
    "The agent has finished, but some steps didn't succeed.",
    "エージェントの作業は終了しましたが、一部の手順は成功しませんでした。",
    "에이전트가 작업을 마쳤지만 일부 단계는 성공하지 못했습니다.",
  ],
  "workbenchNotification.FAILED": [
    "智能体未能完成工作。",
    "The agent couldn't finish.",
    "エージェントは作業を完了できませんでした。",
    "에이전트가 작업을 완료하지 못했습니다.",
  ],
  "workbenchNotification.STOPPED": [
    "智能体已停下，需要你来继续。",
    "The agent has stopped, and waits for you to go on.",
    "エージェントが停止し、あなたが続行するのを待っています。",
    "에이전트가 멈췄으며, 계속하려면 확인이 필요합니다.",
  ],
  "workbenchNotification.companion": [
    "你的数字伙伴",
    "Your companion",
    "あなたのコンパニオン",
    "내 컴패니언",
  ],
  "workbenchNotification.answered": [
    "{name} 已回复你",
    "{name} has answered you",
    "{name} が回答しました",
    "{name}님이 답변했습니다",
  ],
  "workbenchNotification.untitled": [
    "工作台对话",
    "Workbench conversation",
    "ワークベンチの会話",
    "워크벤치 대화",
  ],
});
