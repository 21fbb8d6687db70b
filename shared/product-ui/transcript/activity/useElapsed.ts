import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import { useNow } from "../../components/text/useNow.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";

/** The time since `since` as text, ticking while `active`. */
export function useElapsed(since: number, active = true): string {
  const [t, locale] = [useTranslate(), useLocale()];
  const now = useNow(1000, active);
  return formatAnalysisDuration(locale, (now - since) / 1000, t);
}
