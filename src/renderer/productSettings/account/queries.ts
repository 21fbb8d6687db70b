/*
 * Defines the two queries that the account tabs share, each loaded for the current workspace and
 * reloaded on matching events.
 */
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { PRODUCT_PROFILE_UPDATED_EVENT } from "@corvane/product-ui/profileEvents.ts";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { onWorkspaceEvents } from "../../realtime/invalidation.ts";

/**
 * Exported because the profile form invalidates by these keys; a different key there would leave
 * the old data on screen.
 */
export const ACCOUNT_SETTINGS_KEY = ["productSettings", "account"] as const;
export const PERSONAL_PREFERENCES_KEY = ["productSettings", "personalPreferences"] as const;

export function useAccountSettings() {
  const { identity } = useBridge();
  const { id } = useWorkspace();
  return useQuery({
    key: ACCOUNT_SETTINGS_KEY,
    // The window event covers profile saves made in this window, the workspace events changes to
    // members and tokens.
    load: () => identity.loadAccountSettings(id),
    invalidateOn: [
      onWindowEvent(PRODUCT_PROFILE_UPDATED_EVENT),
      onWorkspaceEvents(id, ["workspace_member", "personal_token"]),
    ],
  });
}

export function usePersonalPreferences() {
  const { productSettings } = useBridge();
  const { id } = useWorkspace();
  return useQuery({
    key: PERSONAL_PREFERENCES_KEY,
    // Also follows member changes, not just changes to the preferences.
    load: () => productSettings.getPersonalPreferences(id),
    invalidateOn: [onWorkspaceEvents(id, ["personal_preferences", "workspace_member"])],
  });
}
