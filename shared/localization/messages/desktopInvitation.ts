/*
 * Texts for answering an invitation to a workspace in the desktop app, from reading it to the way
 * back to work.
 */
import { defineMessages } from "./define.ts";

/**
 * The English `invitedWorkspace` starts in lower case without a full stop, so it fits inside a
 * sentence. `membershipMissing` isn't a failed acceptance: the invitation was accepted and only
 * the workspace is pending, whereas `acceptFailed` asks for another attempt.
 */
export const desktopInvitationMessages = defineMessages({
  "desktop.invitation.reading": [
    "正在查看邀请…",
    "Reading your invitation…",
    "招待を確認しています…",
    "초대를 확인하는 중…",
  ],
  "desktop.invitation.invitedWorkspace": [
    "邀请你的工作空间",
    "the workspace that invited you",
    "招待元のワークスペース",
    "초대받은 워크스페이스",
  ],
  "desktop.invitation.error.membershipMissing": [
    "邀请已接受，但工作空间还没有准备好。请稍后再试。",
    "You have accepted, but the workspace isn't ready for you yet. Try again in a moment.",
    "招待は承諾されましたが、ワークスペースの準備ができていません。しばらくしてからお試しください。",
    "초대를 수락했지만 워크스페이스가 아직 준비되지 않았습니다. 잠시 후 다시 시도하세요.",
  ],
  "desktop.invitation.error.acceptFailed": [
    "暂时无法接受邀请，请重试。",
    "The invitation could not be accepted. Try again.",
    "招待を承諾できませんでした。もう一度お試しください。",
    "초대를 수락하지 못했습니다. 다시 시도하세요.",
  ],
  "desktop.invitation.error.rejectFailed": [
    "暂时无法拒绝邀请，请重试。",
    "The invitation could not be declined. Try again.",
    "招待を辞退できませんでした。もう一度お試しください。",
    "초대를 거절하지 못했습니다. 다시 시도하세요.",
  ],
  "desktop.invitation.backWorkbench": ["返回工作台", "Back to work", "作業に戻る", "작업으로 돌아가기"],
});
