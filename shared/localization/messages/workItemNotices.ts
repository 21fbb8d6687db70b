/*
 * Words what happens to work items: the notice of a new one, the default labels, the notifications
 * about approvals, assignments, comments and runs, and what stands in for an assignee's name.
 * Notifications are filled with {name} for who acted and {item} for what it concerns. The text for
 * a removed assignee comes from the shared FORMER_MEMBER, so changing it there changes it here
 * too.
 */
import { defineMessages, FORMER_MEMBER } from "./define.ts";

/**
 * Korean marks the actor in two ways, which a new entry has to choose between: 님이 honours a
 * person, as in approved or commented, while the neutral 이(가) is used for approval, failed,
 * finished, question and stopped. Word order varies too: with the item "Plan", English ends in
 * "finished Plan", while Japanese puts it after a colon, "が完了しました：Plan".
 */
export const workItemNoticeMessages = defineMessages({
  "workItems.created": [
    "已创建 {identifier}",
    "Created {identifier}",
    "{identifier} を作成しました",
    "{identifier} 생성됨",
  ],
  "workItems.defaultLabels.customer": ["客户", "Customer", "顧客", "고객"],
  "workItems.defaultLabels.document": ["文档", "Document", "文書", "문서"],
  "workItems.defaultLabels.improvement": ["改进", "Improvement", "改善", "개선"],
  "workItems.defaultLabels.problem": ["问题", "Problem", "不具合", "문제"],
  "workItems.defaultLabels.request": ["需求", "Request", "要望", "요청"],
  "workItems.defaultLabels.research": ["调研", "Research", "調査", "조사"],
  "workItems.notifications.approval": [
    "{name} 需要你的批准：{item}",
    "{name} needs your approval: {item}",
    "{name} が承認を求めています：{item}",
    "{name}이(가) 승인을 요청합니다: {item}",
  ],
  "workItems.notifications.approved": [
    "{name} 批准了 {item}",
    "{name} approved {item}",
    "{name} が承認しました：{item}",
    "{name}님이 승인했습니다: {item}",
  ],
  "workItems.notifications.rejected": [
    "{name} 拒绝了 {item}",
    "{name} rejected {item}",
    "{name} が却下しました：{item}",
    "{name}님이 거절했습니다: {item}",
  ],
  "workItems.notifications.assigned": [
    "{name} 将任务指派给你：{item}",
    "{name} assigned you {item}",
    "{name} があなたに割り当てました：{item}",
    "{name}님이 작업을 할당했습니다: {item}",
  ],
  "workItems.notifications.closed": [
    "{name} 关闭了 {item}",
    "{name} closed {item}",
    "{name} がクローズしました：{item}",
    "{name}님이 작업을 종료했습니다: {item}",
  ],
  "workItems.notifications.commented": [
    "{name} 评论了 {item}",
    "{name} commented on {item}",
    "{name} がコメントしました：{item}",
    "{name}님이 댓글을 남겼습니다: {item}",
  ],
  "workItems.notifications.failed": [
    "{name} 未能完成 {item}",
    "{name} could not finish {item}",
    "{name} は完了できませんでした：{item}",
    "{name}이(가) 완료하지 못했습니다: {item}",
  ],
  "workItems.notifications.finished": [
    "{name} 已完成 {item}",
    "{name} finished {item}",
    "{name} が完了しました：{item}",
    "{name}이(가) 완료했습니다: {item}",
  ],
  "workItems.notifications.mentioned": [
    "{name} 在 {item} 中提到了你",
    "{name} mentioned you in {item}",
    "{name} があなたをメンションしました：{item}",
    "{name}님이 회원님을 멘션했습니다: {item}",
  ],
  "workItems.notifications.question": [
    "{name} 有问题要问你：{item}",
    "{name} has a question: {item}",
    "{name} から質問があります：{item}",
    "{name}이(가) 질문했습니다: {item}",
  ],
  "workItems.notifications.stopped": [
    "{name} 已停下，点击即可继续：{item}",
    "{name} has stopped, and goes on at a click: {item}",
    "{name} が停止しました。クリックで続行できます：{item}",
    "{name}이(가) 멈췄습니다. 클릭하면 계속합니다: {item}",
  ],
  "workItems.assignee.removed": FORMER_MEMBER,
  "workItems.assignee.agent": ["智能体", "Agent", "エージェント", "에이전트"],
});
