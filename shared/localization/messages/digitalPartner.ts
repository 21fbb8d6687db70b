import { defineMessages } from "./define.ts";

/** How everybody's digital partner begins, until they give it a name and a task of its own. */
export const digitalPartnerMessages = defineMessages({
  "digitalPartner.defaultName": ["小维", "Vivi", "ヴィヴィ", "비비"],
  "digitalPartner.defaultMission": [
    "帮我理清每天的工作，把时间留给重要的事。",
    "Help me keep on top of each day’s work, so that my time goes into what matters.",
    "毎日の仕事を整理して、大切なことに時間を使えるように手伝ってください。",
    "매일의 업무를 정리해서 중요한 일에 시간을 쓸 수 있게 도와주세요.",
  ],
});
