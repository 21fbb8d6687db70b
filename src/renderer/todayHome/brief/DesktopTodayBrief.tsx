import { useCompanionMemoryBackground } from "@corvane/product-ui/digitalCompanion/memory/useCompanionMemoryBackground.ts";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { useCompanionMemorySource } from "../../digitalCompanion/useCompanionMemorySource.ts";
import { useDesktopBriefSource } from "./useDesktopBriefSource.ts";

/** The work behind the brief, which goes on whatever page is open. */
export function DesktopTodayBrief() {
  const { locale, storageKey } = useDesktopBriefSource();
  const { modelProviders } = useWorkspaceBridge();
  useCompanionMemoryBackground({
    source: useCompanionMemorySource(),
    locale,
    storageKey,
    loadModels: modelProviders.available,
  });
  return null;
}
