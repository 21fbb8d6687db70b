/*
 * Supplies the diary with its store and its composer, both bound to the account: each request to
 * the bridge carries the actorId, which callers needn't pass. A change of account or language
 * therefore makes a new store too.
 */
import { createTodayDiaryStore, type TodayDiaryContent } from "@corvane/client-sdk/todayHome/diary.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { TodayDiarySource } from "@corvane/product-ui/todayHome/diary/port.ts";
import { useMemo } from "react";
import { useAccount, useWorkspaceBridge } from "../../data/pageContext.ts";

export function useDiarySource(): TodayDiarySource {
  const { actorId } = useAccount();
  const { todayBriefs } = useWorkspaceBridge();
  const locale = useLocale();
  return useMemo(
    () => ({
      store: createTodayDiaryStore((request) => todayBriefs.diary(request, actorId)),
      compose: (date, events) =>
        todayBriefs.composeDiary({ locale, date, events }, actorId) as Promise<TodayDiaryContent>,
    }),
    [todayBriefs, actorId, locale],
  );
}
