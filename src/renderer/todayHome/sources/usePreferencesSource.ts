/*
 * Two hooks adapt the bridge to the settings ports of the home page. They bind the current actor
 * into the calls that need one, so a settings screen passes just the preference or consent itself.
 * Both results are memoized and get a new identity when the bridge part or an id they close over
 * changes.
 */
import { todayBriefEditionPort } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type {
  TodayFolderConsentSource,
  TodayPreferencesSource,
} from "@corvane/product-ui/todayHome/settings/port.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { onTodayChange } from "../signals.ts";

export function usePreferencesSource(): TodayPreferencesSource {
  const { actorId } = useAccount();
  const { productSettings } = useWorkspaceBridge();
  return useMemo(() => {
    const editions = todayBriefEditionPort(productSettings.todayBriefEdition, actorId);
    return {
      loadBrief: productSettings.getTodayBriefPreferences,
      // The actor goes last here but first in the information calls below, so the arguments can't
      // be copied from one to the other.
      saveBrief: (preferences) => productSettings.updateTodayBriefPreferences(preferences, actorId),
      loadInformation: (kind) => productSettings.getTodayInformationPreference(actorId, kind),
      saveInformation: (kind, preference) =>
        productSettings.updateTodayInformationPreference(actorId, kind, preference),
      loadNotices: productSettings.getTodayCompanionPolicy,
      saveNotices: productSettings.updateTodayCompanionPolicy,
      // One method serves both ways: without an argument it reads the consent, with one it writes
      // it.
      loadAgentConsent: () => editions.agentHistory(),
      saveAgentConsent: (consent) => editions.agentHistory(consent),
      onChanged: onTodayChange("settings"),
    };
  }, [productSettings, actorId]);
}

export function useFolderConsentSource(): TodayFolderConsentSource {
  const { actorId } = useAccount();
  const { tenantId } = useWorkspace();
  const { homeFolders } = useBridge();
  // The tenant isn't passed to either call. It only keeps the keys of two tenants apart, as in
  // "desktop:t1:a1" and "desktop:t2:a1".
  return useMemo(
    () => ({
      key: `desktop:${tenantId}:${actorId}`,
      load: () => homeFolders.consent(actorId),
      save: (consent) => homeFolders.configure(consent, actorId),
    }),
    [homeFolders, tenantId, actorId],
  );
}
