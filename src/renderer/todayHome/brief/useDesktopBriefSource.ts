import type { TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useHomeDiagnostics } from "../ObservedBridge.tsx";
import { createDesktopTodayBriefSource } from "./source.ts";

/** The brief of the member who is signed in. How its requests fare is recorded in the diagnostics log. */
export function useDesktopBriefSource(): TodayBriefSource {
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id, tenantId } = useWorkspace();
  const locale = useLocale();
  const diagnostics = useHomeDiagnostics();
  return useMemo(
    () => diagnostics.observe("brief", createDesktopTodayBriefSource(bridge, tenantId, id, actorId, locale)),
    [diagnostics, bridge, tenantId, id, actorId, locale],
  );
}
