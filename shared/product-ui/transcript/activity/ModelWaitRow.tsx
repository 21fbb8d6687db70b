/*
 * Shows a pause before the model is asked again: a spinner, the reason and a countdown while it
 * lasts, and a plain label afterwards.
 */
import { readModelWait, type ModelWait } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import Hourglass from "lucide-react/icons/hourglass";
import { useNow } from "../../components/text/useNow.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ActivityRow } from "./ActivityRow.tsx";

function Countdown({ retryAt }: Pick<ModelWait, "retryAt">) {
  const [t, locale] = [useTranslate(), useLocale()];
  // Rounds up, so 2,400 milliseconds left reads as 3 seconds and the text changes to retrying only
  // once the time is reached.
  const seconds = Math.ceil((retryAt - useNow(1000)) / 1000);
  return seconds > 0
    ? t("modelFailure.retryIn", { duration: formatAnalysisDuration(locale, seconds, t) })
    : t("modelFailure.retrying");
}

/** What the agent waits for before it asks its model again, and for how long. */
export function ModelWaitRow({ call, live }: { readonly call: WorkbenchToolCall; readonly live: boolean }) {
  const t = useTranslate();
  // The input is read only for a wait that is still running. A call left in progress by a turn
  // that is no longer live therefore shows the finished label without a countdown.
  const wait = live && call.status === "in_progress" ? readModelWait(call.input) : undefined;
  return (
    <ActivityRow
      slot="model-wait"
      icon={Hourglass}
      busy={wait !== undefined}
      label={t(wait ? `modelFailure.waiting.${wait.code}` : "modelFailure.waited")}
      meta={wait && <Countdown retryAt={wait.retryAt} />}
    />
  );
}
