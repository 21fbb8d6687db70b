import { TODAY_COMPANION_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { CompanionMemorySettings } from "@corvane/product-ui/digitalCompanion/memory/CompanionMemorySettings.tsx";
import {
  onMemoryUpdated,
  type CompanionMemorySource,
} from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { DigitalCompanionSection } from "@corvane/product-ui/digitalCompanion/settings/DigitalCompanionSection.tsx";
import { useEffect, useEffectEvent, useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useCompanion } from "./useCompanion.ts";

const NO_FACTS: DigitalCompanionSnapshot["memories"] = [];

const isMemoryChange = ({ eventType, payload }: EventEnvelopeV1) =>
  eventType === TODAY_COMPANION_CHANGED_EVENT && valueAt(payload, "area") === "memory";

function useMemorySourceOf(facts = NO_FACTS): CompanionMemorySource {
  const { productSettings } = useBridge();
  const { digitalCompanion } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const onChanged = useMemo(() => onWorkspaceEvents(id, isMemoryChange), [id]);
  return useMemo(
    () => ({
      key: [tenantId, id, actorId].join(":"),
      request: (request) => productSettings.companionMemoryRequest(id, actorId, request),
      uploadDocument: (file) => productSettings.uploadCompanionMemoryDocument(id, actorId, file),
      files: digitalCompanion,
      facts,
      onChanged,
    }),
    [productSettings, digitalCompanion, actorId, id, tenantId, facts, onChanged],
  );
}

/** The settings tab of the companion. */
export function CompanionSettingsSection() {
  const { digitalCompanion } = useWorkspaceBridge();
  const companion = useCompanion();
  const memory = useMemorySourceOf(companion.data?.memories);
  const { onChanged } = memory;
  const refetch = useEffectEvent(() => companion.refetch());
  useEffect(() => {
    const stops = [onChanged, onMemoryUpdated].map((follow) => follow(() => refetch()));
    return () => stops.forEach((stop) => stop());
  }, [onChanged]);
  return (
    <DigitalCompanionSection
      companion={companion}
      onUpdate={async (configuration) => companion.setData(await digitalCompanion.update(configuration))}
      memoryContent={<CompanionMemorySettings source={memory} />}
    />
  );
}
