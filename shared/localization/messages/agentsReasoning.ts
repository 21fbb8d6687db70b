/*
 * The notice that a model doesn't support the selected reasoning effort, in four languages.
 */
import { defineMessages } from "./define.ts";

export const agentsReasoningMessages = defineMessages({
  "agents.notice.reasoningNotSupported": [
    "该模型不支持所选的推理强度。",
    "This model doesn't support the selected reasoning effort.",
    "このモデルは選択した推論の強度に対応していません。",
    "이 모델은 선택한 추론 강도를 지원하지 않습니다.",
  ],
});
