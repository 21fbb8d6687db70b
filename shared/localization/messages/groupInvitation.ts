/*
 * Announces who was brought into a group chat and by whom.
 */
import { defineMessages } from "./define.ts";

/**
 * {name} is the person inviting and {names} the people added; invitedYou speaks to the reader and
 * takes {name} alone.
 */
export const groupInvitationMessages = defineMessages({
  "groupInvitation.added": [
    "{name} 邀请 {names} 加入群聊",
    "{name} added {names} to the group chat",
    "{name}さんが{names}さんをグループチャットに追加しました",
    "{name}님이 {names}님을 그룹 채팅에 추가했습니다",
  ],
  "groupInvitation.invitedYou": [
    "{name} 邀请你加入群聊",
    "{name} invited you to the group chat",
    "{name}さんがあなたをグループチャットに招待しました",
    "{name}님이 그룹 채팅에 초대했습니다",
  ],
});
