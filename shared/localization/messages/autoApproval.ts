/*
 * Two hints about an opinion: one is sent with the reader's own decision, the other written by
 * automatic approval.
 */
import { defineMessages } from "./define.ts";

export const autoApprovalMessages = defineMessages({
  "autoApproval.signatureOpinionHint": [
    "随处理结果一起提交",
    "Sent with your decision",
    "決定と一緒に送信されます",
    "결정과 함께 전송됩니다",
  ],
  "autoApproval.node.opinionHint": [
    "自动处理时写入流程",
    "Written into the request by automatic approval",
    "自動承認時にフローへ記入されます",
    "자동 승인 시 기록됩니다",
  ],
});
