import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { Alert } from "../components/feedback/Alert.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Why a queued execution has not started. */
export function QueueNotice({ reason }: { readonly reason: ExecutionRecord["queueReason"] }) {
  const t = useTranslate();
  return reason && <Alert tone="warning">{t(`work.execution.queue.${reason}`)}</Alert>;
}
