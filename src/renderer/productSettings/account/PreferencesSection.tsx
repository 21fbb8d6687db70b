/*
 * Shows display and collaboration preferences, each with its own query and auto-save but one
 * common save status. A display change reaches the window at once and is then saved with the
 * account profile; when the save fails, the window goes back to the profile last known.
 * Collaboration changes go to the personal preferences, and the stored send behaviour is then
 * published to the rest of the app.
 */
import { ACCOUNT_PREFERENCES_UPDATED_EVENT } from "@corvane/client-sdk/identity/accountPreferenceSync.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  CollaborationPreferencesView,
  DisplayPreferencesView,
  type CollaborationPreferences,
  type DisplayPreferences,
} from "@corvane/product-ui/productSettings/account/ProductSettingsPreferencesView.tsx";
import {
  ProductSettingsPanel,
  SaveStatus,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import { useBridge, useWorkspace } from "../../data/pageContext.ts";
import { useShell } from "../../shell/context.ts";
import { changePersonalPreferences } from "../personalPreferences.ts";
import { publishDesktopSendBehavior } from "../sendBehavior.ts";
import { useAutoSave } from "../useAutoSave.ts";
import { useAccountSettings, usePersonalPreferences } from "./queries.ts";

export function PreferencesSection() {
  const t = useTranslate();
  const { identity, productSettings } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const shell = useShell();
  const settings = useAccountSettings();
  const preferences = usePersonalPreferences();

  // Takes a partial change and touches only what it names, so picking a locale leaves the
  // appearance alone.
  function applyToWindow({ appearance, locale }: Partial<DisplayPreferences>) {
    if (appearance) shell.updateAppearance(appearance);
    if (locale) shell.updateLocale(locale);
  }

  const display = useAutoSave(async (change: Partial<DisplayPreferences>) => {
    // Starts from the loaded settings so that there is something to go back to even when the fresh
    // load below fails.
    let current = settings.data;
    try {
      // The update must carry the member's name, which may have changed since the tab loaded.
      current = await identity.loadAccountSettings(workspaceId);
      const profile = await identity.updateProfile({
        workspaceId,
        displayName: current.profile.displayName,
        ...change,
      });
      // Only the profile is replaced; the rest comes from the settings loaded a moment ago.
      settings.setData({ ...current, profile });
      applyToWindow(change);
      dispatchEvent(new Event(ACCOUNT_PREFERENCES_UPDATED_EVENT));
    } catch (error) {
      // Undoes the early change: with "dark" stored and "light" picked, the window turns light at
      // once and dark again here. The error is thrown on so that the auto-save learns of the
      // failure.
      if (current) applyToWindow(current.profile);
      throw error;
    }
  });

  const collaboration = useAutoSave(async (change: Partial<CollaborationPreferences>) => {
    // The answer holds the full preferences, so the query and the published send behaviour both
    // take what was stored, not what was asked for.
    const saved = await changePersonalPreferences(productSettings, workspaceId, change);
    preferences.setData(saved);
    publishDesktopSendBehavior(workspaceId, saved.sendBehavior);
  });

  const status = (
    <SaveStatus
      saving={display.saving || collaboration.saving}
      saved={display.saved || collaboration.saved}
    />
  );
  return (
    <ProductSettingsPanel
      title={t("settings.preferences")}
      description={t("settings.preferences.description")}
      actions={status}
    >
      <SettingsLoadState query={settings}>
        {({ profile }) => (
          <DisplayPreferencesView
            values={{ ...profile, ...display.pending }}
            onChange={(change) => {
              // Applied before the save so that the member sees the choice without waiting for the
              // bridge.
              applyToWindow(change);
              display.save(change);
            }}
          />
        )}
      </SettingsLoadState>
      <SettingsLoadState query={preferences}>
        {(stored) => (
          <CollaborationPreferencesView
            values={{ ...stored, ...collaboration.pending }}
            onChange={collaboration.save}
          />
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
