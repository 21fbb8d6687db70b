/*
 * Turns the queue reason of an execution into a warning, or shows nothing if there is none.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { queueReasonText } from "@corvane/client-sdk/executions/status.ts";
import { Alert } from "../components/feedback/Alert.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Why a queued execution has not started. */
export function QueueNotice({
  execution,
}: {
  readonly execution: Pick<ExecutionRecord, "queueReason" | "computer">;
}) {
  // useTranslate is called as an argument but still runs on each render, as hooks must.
  const reason = queueReasonText(execution, useTranslate());
  return reason && <Alert tone="warning">{reason}</Alert>;
}
