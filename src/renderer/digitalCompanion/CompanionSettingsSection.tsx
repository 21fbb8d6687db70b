/*
 * Feeds the companion's settings tab from the bridge and keeps it current when memory changes. The
 * companion query supplies the memories for the memory source, whose change event in turn
 * refetches the companion.
 */
import { CompanionMemorySettings } from "@corvane/product-ui/digitalCompanion/memory/CompanionMemorySettings.tsx";
import { onMemoryUpdated } from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { DigitalCompanionSection } from "@corvane/product-ui/digitalCompanion/settings/DigitalCompanionSection.tsx";
import { useEffect, useEffectEvent } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";
import { useCompanion } from "./useCompanion.ts";
import { useCompanionMemorySource } from "./useCompanionMemorySource.ts";

/** The settings tab of the companion. */
export function CompanionSettingsSection() {
  const { digitalCompanion } = useWorkspaceBridge();
  const companion = useCompanion({ followsMemory: true });
  const memory = useCompanionMemorySource(companion.data?.memories);
  const { onChanged } = memory;
  const refetch = useEffectEvent(() => companion.refetch());
  useEffect(() => {
    // The source's own event and the one from the memory port lead to the same refetch. Each
    // subscription returns its stop function, and the cleanup calls both so that a remount does
    // not leave doubled listeners.
    const stops = [onChanged, onMemoryUpdated].map((follow) => follow(() => refetch()));
    return () => stops.forEach((stop) => stop());
  }, [onChanged]);
  return (
    <DigitalCompanionSection
      companion={companion}
      onUpdate={async (configuration, seen) =>
        companion.setData(await digitalCompanion.update(configuration, seen))
      }
      onLoad={() => digitalCompanion.load()}
      memoryContent={<CompanionMemorySettings source={memory} />}
    />
  );
}
