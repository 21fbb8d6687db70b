import { defineMessages } from "./define.ts";

/** What agents ask about before they act on the home page. */
export const homeActionMessages = defineMessages({
  "homeAction.decide": [
    "{action}“{title}”？",
    "{action} “{title}”?",
    "「{title}」：{action}？",
    "“{title}” — {action}?",
  ],
  "homeAction.decideAmount": [
    "{action}“{title}”，{amount}？",
    "{action} “{title}” for {amount}?",
    "「{title}」（{amount}）：{action}？",
    "“{title}” ({amount}) — {action}?",
  ],
  "homeAction.leaveOpen": ["先不决定", "Leave open", "保留にする", "그대로 두기"],
  "homeAction.request": ["申请", "Request", "申請", "신청"],
  "homeAction.requester": ["申请人", "Requester", "申請者", "신청자"],
  "homeAction.rows": ["{count} 行", "{count, plural, one {# row} other {# rows}}", "{count} 行", "{count}행"],
  "homeAction.recipients": ["交给", "Goes to", "宛先", "받는 사람"],
  "homeAction.rejectTo": ["处理方式", "Goes back", "差し戻し先", "반려 대상"],
  "homeAction.nextStep": ["下一步", "Next step", "次のステップ", "다음 단계"],
  "homeAction.rules": [
    "更改{system}的自动审批？",
    "Change automatic approval for {system}?",
    "{system}の自動承認を変更しますか？",
    "{system}의 자동 승인을 변경할까요?",
  ],
  "homeAction.change": ["更改", "Change", "変更", "변경"],
  "homeAction.scan": [
    "现在按你的规则处理{system}的待办？",
    "Decide on your to-dos in {system} by your rules now?",
    "{system}の ToDo を今すぐルールに沿って処理しますか？",
    "지금 규칙에 따라 {system}의 할 일을 처리할까요?",
  ],
  "homeAction.answer": [
    "提交你对“{title}”的回答？",
    "Send your answer about “{title}”?",
    "「{title}」への回答を送信しますか？",
    "“{title}”에 대한 답변을 보낼까요?",
  ],
  "homeAction.sendAnswer": ["提交回答", "Send answer", "回答を送信", "답변 보내기"],
  "homeAction.question": ["问题", "Question", "質問", "질문"],
  "homeAction.yourAnswer": ["你的回答", "Your answer", "あなたの回答", "내 답변"],
});
