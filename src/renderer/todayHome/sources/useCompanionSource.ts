import type { TodayCompanionSource } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { onTodayChange } from "../signals.ts";

export function useCompanionSource(): TodayCompanionSource {
  const { productSettings } = useWorkspaceBridge();
  return useMemo(
    () => ({
      loadPolicy: productSettings.getTodayBriefSchedule,
      savePolicy: productSettings.updateTodayBriefSchedule,
      onChanged: onTodayChange("settings"),
    }),
    [productSettings],
  );
}
