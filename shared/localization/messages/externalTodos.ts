/*
 * Words the request for a suggestion on an external to-do, and the suggestion itself, in four
 * languages.
 */
import { defineMessages } from "./define.ts";

/**
 * In Chinese, Japanese and Korean, APPROVE says that approval is suggested, not that it was given.
 */
export const externalTodosMessages = defineMessages({
  "externalTodos.generatingSuggestion": ["正在想建议", "Thinking", "提案を作成中", "제안 작성 중"],
  "externalTodos.retrySuggestion": [
    "再试一次建议",
    "Try the suggestion again",
    "提案を再試行",
    "제안 다시 시도",
  ],
  "externalTodos.generateSuggestion": ["要个建议", "Suggest", "提案を見る", "제안 받기"],
  "externalTodos.suggestion.APPROVE": ["建议同意", "Approve", "承認を提案", "승인 제안"],
  "externalTodos.suggestion.REJECT": ["建议退回", "Send back", "差し戻しを提案", "반려 제안"],
  "externalTodos.suggestion.NEEDS_INFO": [
    "建议先问清楚",
    "Ask for details first",
    "確認が必要",
    "추가 확인 필요",
  ],
});
