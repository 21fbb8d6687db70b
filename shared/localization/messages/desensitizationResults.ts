/*
 * Texts that mark a conversation or a task as having redacted files, and that accompany loading
 * the results, with its failure and retry.
 */
import { defineMessages } from "./define.ts";

/**
 * `symbol` is one character in every language, so a new text should stay that short.
 */
export const desensitizationResultMessages = defineMessages({
  "desensitization.symbol": ["脱", "R", "匿", "익"],
  "desensitization.session.badge": [
    "这个对话的文件已脱敏",
    "This conversation's files are redacted",
    "この会話のファイルはマスキングされています",
    "이 대화의 파일은 비식별 처리됩니다",
  ],
  "desensitization.task.badge": [
    "这个任务的文件已脱敏",
    "This task's files are redacted",
    "このタスクのファイルはマスキングされています",
    "이 작업의 파일은 비식별 처리됩니다",
  ],
  "desensitization.result.loading": [
    "正在加载脱敏结果…",
    "Loading the redaction results…",
    "マスキングの結果を読み込み中…",
    "비식별 처리 결과를 불러오는 중…",
  ],
  "desensitization.result.loadFailed": [
    "无法加载脱敏结果。",
    "The redaction results couldn't be loaded.",
    "マスキングの結果を読み込めませんでした。",
    "비식별 처리 결과를 불러오지 못했습니다.",
  ],
  "desensitization.result.retry": ["重试", "Try again", "再試行", "다시 시도"],
});
