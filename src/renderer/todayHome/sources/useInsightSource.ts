/*
 * Binds the loading of a session's latest insights to that session and the page's language, so
 * load takes no arguments. A change of either gives a new source.
 */
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { TodayInsightSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";

/** Undefined before the first message. */
export function useInsightSource(sessionId: string | undefined): TodayInsightSource | undefined {
  const locale = useLocale();
  const { todayInsights } = useWorkspaceBridge();
  return useMemo(
    () =>
      sessionId === undefined
        ? undefined
        : { sessionId, load: () => todayInsights.latest(sessionId, locale) },
    [todayInsights, sessionId, locale],
  );
}
