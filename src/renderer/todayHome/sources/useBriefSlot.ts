/*
 * Joins the archive from the brief's generation context with the desktop's collectors and the card
 * settings into the slot that the page reads. Without an archive there is no slot.
 */
import type { TodayBriefSlot } from "@corvane/product-ui/todayHome/types.ts";
import { useMemo } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { useTodayBriefGeneration } from "../brief/generationContext.tsx";
import { useDesktopBriefSource } from "../brief/useDesktopBriefSource.ts";
import { onTodayChange } from "../signals.ts";

/** The page shows what the engine beside it writes. */
export function useBriefSlot(): TodayBriefSlot | undefined {
  const archive = useTodayBriefGeneration()?.archive;
  const source = useDesktopBriefSource();
  const { productSettings } = useWorkspaceBridge();
  // The slot stays the same object until one of the three dependencies changes, so a render alone
  // doesn't look like a new source.
  return useMemo(
    () =>
      archive && {
        archive,
        loadCollected: () => source.collect(),
        loadWeather: () => source.loadFallbackWeather(),
        loadCardPreferences: productSettings.getTodayCardPreferences,
        onSettingsChanged: onTodayChange("settings"),
      },
    [archive, source, productSettings],
  );
}
