/*
 * Counts the runs of a task by state. "{count} running" reads the same for 1 and 5, so English
 * needs no plural form here.
 */
import { defineMessages } from "./define.ts";

export const workDetailMessages = defineMessages({
  "work.detail.executionRunningCount": [
    "{count} 个运行中",
    "{count} running",
    "{count} 件実行中",
    "{count}개 실행 중",
  ],
  "work.detail.executionQueuedCount": [
    "{count} 个排队中",
    "{count} queued",
    "{count} 件待機中",
    "{count}개 대기 중",
  ],
  "work.detail.executionWaitingCount": [
    "{count} 个等待处理",
    "{count} waiting for a person",
    "{count} 件対応待ち",
    "{count}개 응답 대기",
  ],
});
