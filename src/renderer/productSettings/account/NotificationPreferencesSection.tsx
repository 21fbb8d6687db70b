/*
 * Lets the member switch notification categories and the system notifications of this device's app
 * on and off. The categories are stored through the inbox and the system switch in the personal
 * preferences, so there are two queries and two auto-saves, joined in one save status. Each save
 * writes its answer back into its query. Switching system notifications on first passes through
 * the permission check, which can stop the save.
 */
import {
  byNotificationKind,
  NOTIFICATION_EVENTS,
  type NotificationKind,
} from "@corvane/client-sdk/inbox/types.ts";
import type { Translate } from "@corvane/localization";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ProductSettingsNotificationsPanel } from "@corvane/product-ui/productSettings/account/ProductSettingsNotificationsPanel.tsx";
import { settingsErrors } from "@corvane/product-ui/productSettings/errors.ts";
import {
  ProductSettingsPanel,
  SaveStatus,
  SettingsLoadState,
} from "@corvane/product-ui/productSettings/ProductSettingsPanel.tsx";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { changePersonalPreferences } from "../personalPreferences.ts";
import { useAutoSave } from "../useAutoSave.ts";
import { usePersonalPreferences } from "./queries.ts";

/** Requests the system permission where possible. If denied, shows the member why and returns false. */
async function ensureSystemPermission(shell: DesktopBridgeApi["shell"], t: Translate): Promise<boolean> {
  // The current state is read first, and the system is asked only where it still can be; otherwise
  // the known answer is used as it stands.
  const known = await shell.notificationPermission();
  const { state, platform } = known.canRequest ? await shell.requestNotificationPermission() : known;
  if (state === "unsupported") productToast.warning(t("desktop.settings.notificationPermissionUnsupported"));
  if (state === "denied") {
    // Opening the system settings can fail as well, and nothing awaits this click, so the failure
    // is caught here and shown as a toast.
    const onClick = () =>
      void shell.openNotificationSettings().catch(() => productToast.error(t("common.error.unknown")));
    productToast.warning(
      t(`desktop.settings.notificationPermissionDenied${platform === "windows" ? "Windows" : "Mac"}`),
      {
        action: { label: t("desktop.settings.openNotificationSettings"), onClick },
      },
    );
  }
  // Every state other than these two lets the save go ahead, not only an explicit grant.
  return state !== "unsupported" && state !== "denied";
}

export function NotificationPreferencesSection() {
  const t = useTranslate();
  const { productSettings, shell } = useBridge();
  const { inbox } = useWorkspaceBridge();
  const { id } = useWorkspace();
  const personal = usePersonalPreferences();
  const channels = useQuery({
    key: ["productSettings", "notificationChannels"],
    load: () => inbox.getPreferences(),
  });

  // The calls run one after another, and the query takes the answer of each. If the second call
  // for an event fails, the first is already stored and shown, and the events after it are not
  // attempted.
  const categories = useAutoSave(async (change: Partial<Record<NotificationKind, boolean>>) => {
    for (const event of NOTIFICATION_EVENTS) {
      const enabled = change[event];
      // Compares with undefined because false is a real choice: a change that holds one event as
      // false still makes both calls, and the events it leaves out are skipped.
      if (enabled === undefined) continue;
      channels.setData(await inbox.updatePreference(event, "IN_APP", enabled));
      channels.setData(await inbox.updatePreference(event, "DESKTOP", enabled));
    }
  });
  const system = useAutoSave(async (change: { nativeNotifications: boolean }) =>
    personal.setData(await changePersonalPreferences(productSettings, id, change)),
  );
  // Kept apart from the auto-save so that nothing becomes pending until permission is settled.
  // After a refusal the switch still shows the stored value.
  const toggleSystem = useMutation(
    async (nativeNotifications: boolean) => {
      // Switching off needs no permission and skips the check. The save is started but not
      // awaited; its progress shows through system.saving.
      if (!nativeNotifications || (await ensureSystemPermission(shell, t)))
        system.save({ nativeNotifications });
    },
    { errors: settingsErrors },
  );

  const status = (
    <SaveStatus saving={categories.saving || system.saving} saved={categories.saved || system.saved} />
  );
  // The panel needs both queries. Pending choices come before stored ones, joined with ?? so that
  // a pending false is not overridden by a stored true. A category reads as on by its IN_APP
  // channel alone, which a save here sets to the same value as DESKTOP.
  return (
    <ProductSettingsPanel
      title={t("settings.notifications")}
      description={t("settings.notifications.description")}
      actions={status}
    >
      <SettingsLoadState query={channels}>
        {({ enabledChannels }) => (
          <SettingsLoadState query={personal}>
            {({ nativeNotifications }) => (
              <ProductSettingsNotificationsPanel
                checked={byNotificationKind(
                  (event) => categories.pending[event] ?? enabledChannels[event].includes("IN_APP"),
                )}
                systemChecked={system.pending.nativeNotifications ?? nativeNotifications}
                onNotificationChange={(event, enabled) => categories.save({ [event]: enabled })}
                onSystemChange={toggleSystem.mutate}
              />
            )}
          </SettingsLoadState>
        )}
      </SettingsLoadState>
    </ProductSettingsPanel>
  );
}
