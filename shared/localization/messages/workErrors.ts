/*
 * Explains to a user why a change to a task, comment, attachment, approval or delegation was
 * refused or failed, and where possible what to do next. The texts have no placeholders, so a key
 * alone is enough to show one. The keys fall under three prefixes, work.attachments, work.errors
 * and work.notice, which a caller has to spell in full.
 */
import { defineMessages } from "./define.ts";

/**
 * Similar entries differ in what they ask of the user, so they can't stand in for each other. The
 * conflict texts for comments and delegations ask for a reload, while versionConflict asks to
 * review the latest version first. activeExecution and projectArchived name a step that has to
 * come before a retry: stopping the run, restoring the project. The two cycles are distinct as
 * well: placing task A under its own subtask B is hierarchyCycle, while A blocking B and B
 * blocking A is dependencyCycle. notFound speaks of a task, commentNotFound of a comment.
 */
export const workErrorMessages = defineMessages({
  "work.attachments.inUse": [
    "附件仍被评论或运行使用，无法删除。",
    "The attachment is still used by a comment or a run.",
    "添付ファイルはコメントまたは実行で使用中です。",
    "첨부 파일이 댓글 또는 실행에서 사용 중입니다.",
  ],
  "work.errors.assigneeUnavailable": [
    "该负责人已不可用，请另选一位。",
    "That assignee is no longer available. Choose another.",
    "この担当者は利用できません。別の担当者を選んでください。",
    "해당 담당자를 더 이상 사용할 수 없습니다. 다른 담당자를 선택하세요.",
  ],
  "work.errors.attachmentRequired": [
    "请先上传所需的附件。",
    "Attach the required file first.",
    "先に必要なファイルを添付してください。",
    "필요한 파일을 먼저 첨부하세요.",
  ],
  "work.errors.commentConflict": [
    "这条评论已在别处被修改，请刷新后重试。",
    "This comment was changed elsewhere. Reload and try again.",
    "このコメントは別の場所で変更されました。再読み込みしてやり直してください。",
    "이 댓글이 다른 곳에서 변경되었습니다. 새로 고친 후 다시 시도하세요.",
  ],
  "work.errors.commentForbidden": [
    "只能修改自己的评论。",
    "You can only change your own comments.",
    "変更できるのは自分のコメントだけです。",
    "자신의 댓글만 변경할 수 있습니다.",
  ],
  "work.errors.commentInvalid": [
    "评论为空或过长。",
    "The comment is empty or too long.",
    "コメントが空か、長すぎます。",
    "댓글이 비어 있거나 너무 깁니다.",
  ],
  "work.errors.commentNotFound": [
    "这条评论已被删除。",
    "This comment has been deleted.",
    "このコメントは削除されました。",
    "이 댓글은 삭제되었습니다.",
  ],
  "work.errors.decisionNotPending": [
    "该审批已有结果。",
    "This has already been decided.",
    "この承認はすでに決定されています。",
    "이미 결정된 항목입니다.",
  ],
  "work.errors.delegationConflict": [
    "该委派的状态已变化，请刷新后重试。",
    "The delegation has changed. Reload and try again.",
    "委任の状態が変わりました。再読み込みしてやり直してください。",
    "위임 상태가 변경되었습니다. 새로 고친 후 다시 시도하세요.",
  ],
  "work.errors.deleteFailed": [
    "无法删除任务，请重试。",
    "The task could not be deleted. Try again.",
    "タスクを削除できませんでした。もう一度お試しください。",
    "작업을 삭제하지 못했습니다. 다시 시도하세요.",
  ],
  "work.errors.dependencyCycle": [
    "这会使任务互相阻塞。",
    "That would make the tasks block each other.",
    "タスクが互いにブロックし合うことになります。",
    "작업이 서로를 차단하게 됩니다.",
  ],
  "work.errors.hierarchyCycle": [
    "任务不能成为自己或其子任务的子任务。",
    "A task can't be placed under itself or one of its subtasks.",
    "タスクを自身やそのサブタスクの下には置けません。",
    "작업을 자신이나 하위 작업 아래에 둘 수 없습니다.",
  ],
  "work.errors.notFound": [
    "该任务已不存在。",
    "This task no longer exists.",
    "このタスクはもう存在しません。",
    "이 작업은 더 이상 존재하지 않습니다.",
  ],
  "work.errors.projectArchived": [
    "项目已归档，恢复后才能修改其中的任务。",
    "The project is archived. Restore it to change its tasks.",
    "プロジェクトはアーカイブ済みです。タスクを変更するには復元してください。",
    "프로젝트가 보관되었습니다. 작업을 변경하려면 복원하세요.",
  ],
  "work.errors.sandboxUnavailable": [
    "云端沙箱不可用。",
    "The cloud sandbox is not available.",
    "クラウドサンドボックスは利用できません。",
    "클라우드 샌드박스를 사용할 수 없습니다.",
  ],
  "work.notice.activeExecution": [
    "智能体仍在处理此任务，请先停止运行。",
    "An agent is still working on this task. Stop the run first.",
    "エージェントがこのタスクを実行中です。先に停止してください。",
    "에이전트가 아직 이 작업을 진행 중입니다. 먼저 실행을 중지하세요.",
  ],
  "work.notice.forbidden": [
    "你没有执行此操作的权限。",
    "You don't have permission to do that.",
    "この操作を行う権限がありません。",
    "이 작업을 수행할 권한이 없습니다.",
  ],
  "work.notice.operationFailed": [
    "操作失败，请重试。",
    "That didn't work. Try again.",
    "操作に失敗しました。もう一度お試しください。",
    "작업에 실패했습니다. 다시 시도하세요.",
  ],
  "work.notice.versionConflict": [
    "任务已被他人修改，请查看最新内容后重试。",
    "Someone else has changed this task. Review the latest version and try again.",
    "他のユーザーがこのタスクを変更しました。最新の内容を確認してやり直してください。",
    "다른 사용자가 이 작업을 변경했습니다. 최신 내용을 확인한 후 다시 시도하세요.",
  ],
});
