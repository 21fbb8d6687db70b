/*
 * Gives the feedback control its label in Chinese, English, Japanese and Korean.
 */
import { defineMessages } from "./define.ts";

export const feedbackActionMessages = defineMessages({
  "feedback.action.open": ["意见反馈", "Feedback", "フィードバック", "의견 보내기"],
});
