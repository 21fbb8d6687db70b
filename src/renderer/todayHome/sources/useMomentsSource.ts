import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { TodayMomentsSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { onTodayChange } from "../signals.ts";

export function useMomentsSource(): TodayMomentsSource {
  const locale = useLocale();
  const { productSettings } = useWorkspaceBridge();
  return useMemo(
    () => ({
      loadPage: (query) => productSettings.listTodayMoments({ ...query, locale }),
      onChanged: onTodayChange("moments"),
    }),
    [productSettings, locale],
  );
}
