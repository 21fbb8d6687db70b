import type { CompanionMemorySource } from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useCompanionMemoryChanges } from "./useCompanion.ts";

const NO_FACTS: DigitalCompanionSnapshot["memories"] = [];

/** The memory of the member's companion, for the screens that show it. */
export function useCompanionMemorySource(facts = NO_FACTS): CompanionMemorySource {
  const { productSettings } = useBridge();
  const { digitalCompanion } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const onChanged = useCompanionMemoryChanges();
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
