import type { HomeOutcomeSource } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useAccount, useWorkspaceBridge } from "../data/pageContext.ts";
import { restoreTodaySetting } from "./restoreSetting.ts";
import { useReminderSource } from "./sources/useReminderSource.ts";

/** Takes back what agents have changed on the home page, in any conversation. */
export function useHomeOutcomes(memories?: DigitalCompanionSnapshot["memories"]): HomeOutcomeSource {
  const bridge = useWorkspaceBridge();
  const { actorId } = useAccount();
  const reminders = useReminderSource();
  return useMemo(
    () => ({
      reminders,
      restoreSetting: (receipt) => restoreTodaySetting(bridge, actorId, receipt),
      ...(memories && { memory: { facts: memories, forget: bridge.digitalCompanion.deleteMemory } }),
    }),
    [reminders, bridge, actorId, memories],
  );
}
