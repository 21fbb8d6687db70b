import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import { useNow } from "../components/text/useNow.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";

const MIN_SHOWN_MS = 5000;

/** How long the current stage has taken, once that is long enough to wonder about. */
export function ReplyEvaluationElapsed({ since }: { readonly since: string }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const elapsed = useNow(1000) - Date.parse(since);
  if (!(elapsed >= MIN_SHOWN_MS)) return undefined;
  const duration = formatAnalysisDuration(locale, elapsed / 1000, t);
  return (
    <span className="tabular-nums">{t("work.execution.replyEvaluation.stage.elapsed", { duration })}</span>
  );
}
