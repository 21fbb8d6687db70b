/*
 * Gathers what is needed to undo agents' changes to reminders, settings and memory into one
 * memoized source. Reminders reuse their own hook, settings go through a restore function with the
 * actor bound, and memory calls go straight to the bridge.
 */
import type { HomeOutcomeSource } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspaceBridge } from "../data/pageContext.ts";
import { restoreTodaySetting } from "./restoreSetting.ts";
import { useReminderSource } from "./sources/useReminderSource.ts";

/** Takes back what agents have changed on the home page, in any conversation. */
export function useHomeOutcomes(): HomeOutcomeSource {
  const bridge = useWorkspaceBridge();
  // The change event is taken from useBridge, while the memory calls below come from the workspace
  // bridge.
  const { onChanged: onCompanionChanged } = useBridge().digitalCompanion;
  const { actorId } = useAccount();
  const reminders = useReminderSource();
  return useMemo(
    () => ({
      reminders,
      restoreSetting: (receipt) => restoreTodaySetting(bridge, actorId, receipt),
      memory: {
        load: bridge.digitalCompanion.memoryChanges,
        onChanged: onCompanionChanged,
        unremember: bridge.digitalCompanion.unrememberMemory,
        restore: bridge.digitalCompanion.restoreMemories,
      },
    }),
    [reminders, bridge, actorId, onCompanionChanged],
  );
}
