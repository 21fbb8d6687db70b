import { defineMessages } from "./define.ts";

/** How the changes on the guardrails page end. */
export const governanceMessages = defineMessages({
  "governance.notice.guardrailSaved": [
    "已保存护栏规则",
    "Guardrails saved",
    "ガードレールを保存しました",
    "가드레일을 저장했습니다",
  ],
  "governance.notice.guardrailSaveFailed": [
    "未能保存护栏规则，请重试。",
    "The guardrails couldn't be saved. Try again.",
    "ガードレールを保存できませんでした。もう一度お試しください。",
    "가드레일을 저장하지 못했습니다. 다시 시도하세요.",
  ],
  "governance.notice.incidentFrozen": [
    "已冻结所有智能体",
    "All agents are frozen",
    "すべてのエージェントを停止しました",
    "모든 에이전트를 정지했습니다",
  ],
  "governance.notice.incidentResolved": [
    "已解除冻结，暂停的任务会继续",
    "The freeze is lifted; paused runs go on",
    "停止を解除しました。一時停止した実行は再開されます",
    "정지를 해제했습니다. 일시 중지된 실행이 계속됩니다",
  ],
  "governance.notice.incidentFailed": [
    "未能更改冻结状态，请重试。",
    "The freeze couldn't be changed. Try again.",
    "停止状態を変更できませんでした。もう一度お試しください。",
    "정지 상태를 변경하지 못했습니다. 다시 시도하세요.",
  ],
  "governance.notice.approvalApproved": ["已批准", "Approved", "承認しました", "승인했습니다"],
  "governance.notice.approvalRejected": ["已拒绝", "Rejected", "却下しました", "거부했습니다"],
  "governance.notice.approvalFailed": [
    "未能提交决定，请重试。",
    "The decision couldn't be made. Try again.",
    "決定を送信できませんでした。もう一度お試しください。",
    "결정을 처리하지 못했습니다. 다시 시도하세요.",
  ],
  "governance.notice.approvalFailed.expired": [
    "有一项审批已过期，所选各项均未处理。",
    "One of these has expired, so none was decided.",
    "期限切れの承認があるため、どれも処理されませんでした。",
    "만료된 항목이 있어 아무것도 처리하지 않았습니다.",
  ],
  "governance.notice.approvalFailed.selfReview": [
    "不能审批自己发起的运行，请交给其他管理员。所选各项均未处理。",
    "You can't decide on your own runs; ask another administrator. None was decided.",
    "自分が開始した実行は承認できません。別の管理者に依頼してください。どれも処理されませんでした。",
    "본인이 시작한 실행은 승인할 수 없습니다. 다른 관리자에게 요청하세요. 아무것도 처리하지 않았습니다.",
  ],
  "governance.notice.approvalFailed.alreadyDisposed": [
    "有一项已由其他人处理，所选各项均未处理。",
    "Somebody has already decided one of these, so none was decided now.",
    "すでに他の管理者が処理した項目があるため、どれも処理されませんでした。",
    "이미 다른 관리자가 처리한 항목이 있어 아무것도 처리하지 않았습니다.",
  ],
  "governance.notice.approvalFailed.accessDenied": [
    "只有管理员可以这样做。",
    "Only administrators can do this.",
    "この操作は管理者だけが行えます。",
    "관리자만 할 수 있습니다.",
  ],
  "governance.notice.approvalFailed.notFound": [
    "有一项审批已不存在，所选各项均未处理。",
    "One of these no longer exists, so none was decided.",
    "存在しない承認があるため、どれも処理されませんでした。",
    "존재하지 않는 항목이 있어 아무것도 처리하지 않았습니다.",
  ],
  "governance.notification.approvalNeeded": [
    "{agent} 的一步操作需要管理员审批",
    "{agent} needs an administrator's approval",
    "{agent} の操作に管理者の承認が必要です",
    "{agent}의 작업에 관리자 승인이 필요합니다",
  ],
});
