/*
 * Tells someone what became of a message sent to an agent while it works.
 */
import { defineMessages } from "./define.ts";

/**
 * Only notApplied invites sending again at once; an unconfirmed message may have arrived, so
 * repeating it unchecked could deliver it twice.
 */
export const runtimeSteeringMessages = defineMessages({
  "runtime.steering.notApplied": [
    "补充指令未被采纳，请重新发送。",
    "The agent didn't take up your message. Send it again.",
    "追加の指示は反映されませんでした。もう一度送信してください。",
    "추가 지시가 반영되지 않았습니다. 다시 보내 주세요.",
  ],
  "runtime.steering.unconfirmed": [
    "无法确认补充指令是否已送达，请查看对话后再重发。",
    "It isn't certain that your message arrived. Check the conversation before sending it again.",
    "追加の指示が届いたか確認できません。会話を確認してから再送信してください。",
    "추가 지시가 전달되었는지 확인할 수 없습니다. 대화를 확인한 후 다시 보내세요.",
  ],
});
