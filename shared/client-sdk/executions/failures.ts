/*
 * Judges from an execution's code and texts whether a retry is likely to help, and words why work
 * could not go on after an answer. The texts are free prose in Chinese or English, so the kind of
 * a failure rests on pairs of words found in them.
 */
import type { Translate } from "@corvane/localization";

export interface ExecutionTexts {
  readonly state: string;
  readonly failureSafeMessage?: string | undefined;
  readonly resultSummary?: string | undefined;
  readonly progressSummary?: string | undefined;
}

type RetryKind = "artifact" | "connection";

function failureKind(failureCode = "", texts: readonly (string | undefined)[]): RetryKind | undefined {
  const code = failureCode.toUpperCase();
  if (code === "TASK_ARTIFACT_DELIVERY_INCOMPLETE") return "artifact";
  const text = texts.join("\n").toLocaleLowerCase();
  // Both a connection and its breaking off must be mentioned, under whatever code: "Connection
  // closed" gives `connection`. This comes before the search for a missing file, so it wins where
  // both fit.
  if (/模型连接|connection/.test(text) && /中断|断开|interrupted|closed|abort/.test(text))
    return "connection";
  const lacksFile =
    /attachment|附件|产物|生成物|文档|上传/.test(text) && /未完成|未生成|未上传|没有|缺少/.test(text);
  return code === "TASK_FAILED" && lacksFile ? "artifact" : undefined;
}

export const isArtifactDeliveryFailure = (failureCode?: string, first?: string, second?: string): boolean =>
  failureKind(failureCode, [first, second]) !== undefined;

/** Why a retry is likely to help. */
export function executionRetryKind(
  execution: ExecutionTexts & { readonly retryAllowed: boolean; readonly failureCode?: string | undefined },
): RetryKind | undefined {
  const { retryAllowed, state, failureCode, failureSafeMessage, resultSummary, progressSummary } = execution;
  if (!retryAllowed || state.toUpperCase() !== "FAILED") return undefined;
  return failureKind(failureCode, [failureSafeMessage, resultSummary, progressSummary]);
}

/** Why an execution could not go on after its question was answered. */
export function humanRequestFailureCause(failure: string, t: Translate): string {
  // An underscore counts as part of a word, so `WORKSPACE_CHECKPOINT` isn't found inside
  // `WORKSPACE_CHECKPOINT_LOST`.
  const has = (code: string) => new RegExp(`\\b${code}\\b`).test(failure);
  const isCheckpoint = has("WORKSPACE_CHECKPOINT");
  // The order decides when a failure names several codes: content, then download, then the control
  // call.
  if (has("WORKBENCH_CLOUD_ATTACHMENT_DELIVERY_CONTENT_INVALID"))
    return t(`work.humanRequest.cause.${isCheckpoint ? "checkpointContent" : "attachmentContent"}`);
  if (has("WORKBENCH_CLOUD_ATTACHMENT_DOWNLOAD_FAILED:422"))
    return t(`work.humanRequest.cause.${isCheckpoint ? "checkpointDownload" : "attachmentRejected"}`);
  return t(
    `work.humanRequest.cause.${has("WORK_CLOUD_CONTROL_FAILED:500") ? "cloudInternal" : "unconfirmed"}`,
  );
}
