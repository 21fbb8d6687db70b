import { TODAY_COMPANION_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { CompanionMemorySource } from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";

const NO_FACTS: DigitalCompanionSnapshot["memories"] = [];

const isMemoryChange = ({ eventType, payload }: EventEnvelopeV1) =>
  eventType === TODAY_COMPANION_CHANGED_EVENT && valueAt(payload, "area") === "memory";

/** The memory of the member's companion, for the screens that show it. */
export function useCompanionMemorySource(facts = NO_FACTS): CompanionMemorySource {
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
