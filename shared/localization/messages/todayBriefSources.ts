import { defineMessages } from "./define.ts";

/** What the daily brief may be written from. */
export const todayBriefSourcesMessages = defineMessages({
  "todayBrief.agents": [
    "其他编程助手",
    "Other coding agents",
    "ほかのコーディングエージェント",
    "다른 코딩 에이전트",
  ],
  "todayBrief.agentsHint": [
    "简报可以参考你在这台电脑上与它们的近期对话：{names}。其中的密码和密钥会先遮住，摘录保存在你的账号里。",
    "The brief can draw on your recent conversations with them on this computer: {names}. Passwords and keys are masked first; the excerpts are kept with your account.",
    "ブリーフは、このコンピューターでの最近の会話を参考にできます：{names}。パスワードとキーは先に伏せられ、抜粋はアカウントに保存されます。",
    "브리핑은 이 컴퓨터에서 나눈 최근 대화를 참고할 수 있습니다: {names}. 비밀번호와 키는 먼저 가려지고, 발췌문은 계정에 보관됩니다.",
  ],
  "todayBrief.agentsAllow": ["参考这些对话", "Use these conversations", "会話を参考にする", "대화 참고"],
});
