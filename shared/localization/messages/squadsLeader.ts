/*
 * Says in four languages that a squad can't currently use its leader.
 */
import { defineMessages } from "./define.ts";

export const squadsLeaderMessages = defineMessages({
  "squads.error.leaderUnavailable": [
    "小队的队长当前不可用。",
    "The squad's leader is unavailable.",
    "スクワッドのリーダーを利用できません。",
    "스쿼드 리더를 사용할 수 없습니다.",
  ],
});
