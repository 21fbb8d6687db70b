import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import { useEffect, useState } from "react";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";

/** The time since `since` as text, ticking while `active`. */
export function useElapsed(since: number, active = true): string {
  const [t, locale] = [useTranslate(), useLocale()];
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!active) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [active]);
  return formatAnalysisDuration(locale, (now - since) / 1000, t);
}
