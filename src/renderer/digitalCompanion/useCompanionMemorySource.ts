/*
 * Binds the shared memory screens to this desktop. Requests and uploads go out for the current
 * workspace and member, the profile is written in the current locale, and changes arrive through
 * the hook that `useCompanion` uses as well. The source is memoized, so the screens get a new one
 * only when an input changes.
 */
import type { TodayProfileResult } from "@corvane/client-sdk/todayHome/brief/profileNarrative.ts";
import type { CompanionMemorySource } from "@corvane/product-ui/digitalCompanion/memory/memoryPort.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo } from "react";
import type { DigitalCompanionSnapshot } from "../../shared/digitalCompanion/types.ts";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useCompanionMemoryChanges } from "./useCompanion.ts";

/** The host takes what the text is written from out of the memory itself. */
const NO_MATERIALS = { tasks: [], conversations: [], memories: [] };
/**
 * One shared array, because a literal `[]` as the default would be a new value at each render and
 * rebuild the memoized source every time. Callers that pass `facts` must keep their array stable
 * for the same reason.
 */
const NO_FACTS: DigitalCompanionSnapshot["memories"] = [];

/** The memory of the member's companion, for the screens that show it. */
export function useCompanionMemorySource(facts = NO_FACTS): CompanionMemorySource {
  const { productSettings } = useBridge();
  const { digitalCompanion, todayBriefs } = useWorkspaceBridge();
  const locale = useLocale();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const onChanged = useCompanionMemoryChanges();
  return useMemo(
    () => ({
      key: [tenantId, id, actorId].join(":"),
      request: (request) => productSettings.companionMemoryRequest(id, actorId, request),
      uploadDocument: (file) => productSettings.uploadCompanionMemoryDocument(id, actorId, file),
      writeProfile: () =>
        todayBriefs.composeProfile({ locale, input: NO_MATERIALS }, actorId) as Promise<TodayProfileResult>,
      files: digitalCompanion,
      facts,
      onChanged,
    }),
    [productSettings, digitalCompanion, todayBriefs, locale, actorId, id, tenantId, facts, onChanged],
  );
}
