import { defineMessages } from "./define.ts";

export const groupInvitationMessages = defineMessages({
  "groupInvitation.invitedYou": [
    "{name} 邀请你加入群聊",
    "{name} invited you to the group chat",
    "{name}さんがあなたをグループチャットに招待しました",
    "{name} 님이 그룹 채팅에 초대했습니다",
  ],
});
