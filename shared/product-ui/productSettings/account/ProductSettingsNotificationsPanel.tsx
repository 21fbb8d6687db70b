/*
 * Renders a switch for each inbox category and one for system notifications. It keeps no state:
 * the switches show what the parent passes and report the wanted value, which the parent has to
 * pass back for it to show.
 */
import type { NotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/**
 * Pairs each kind with the stem of its translation keys, in the order shown. INTEGRATION reads its
 * label from "unifiedTodoCategory" and its description from "unifiedTodoCategoryDescription", so a
 * new entry needs both texts.
 */
const CATEGORIES = [
  ["MENTION", "mentionCategory"],
  ["EXECUTION", "executionCategory"],
  ["INTEGRATION", "unifiedTodoCategory"],
  ["WORK_MESSAGE", "workMessageCategory"],
  ["SUBSCRIPTION", "subscriptionCategory"],
] as const;

interface ProductSettingsNotificationsPanelProps {
  /**
   * Has an entry for every kind, so a lookup needs no fallback.
   */
  readonly checked: Readonly<Record<NotificationKind, boolean>>;
  readonly systemChecked: boolean;
  /**
   * Gets the new state, not a request to flip the old one, so calling it twice with the same value
   * asks for the same thing.
   */
  readonly onNotificationChange: (event: NotificationKind, enabled: boolean) => void;
  readonly onSystemChange: (enabled: boolean) => void;
}

export function ProductSettingsNotificationsPanel(props: ProductSettingsNotificationsPanelProps) {
  const t = useTranslate();
  return (
    <>
      <SettingsSection
        title={t("settings.notifications.inbox")}
        description={t("settings.notifications.inboxDescription")}
      >
        {CATEGORIES.map(([event, name]) => (
          <SettingsRow
            key={event}
            label={t(`settings.notifications.${name}`)}
            description={t(`settings.notifications.${name}Description`)}
          >
            <Switch
              checked={props.checked[event]}
              onCheckedChange={(enabled) => props.onNotificationChange(event, enabled)}
            />
          </SettingsRow>
        ))}
      </SettingsSection>
      <SettingsSection
        title={t("settings.notifications.system")}
        description={t("settings.notifications.systemDescription")}
      >
        <SettingsRow
          label={t("settings.notifications.showSystem")}
          description={t("settings.notifications.showSystemDescription")}
        >
          <Switch checked={props.systemChecked} onCheckedChange={props.onSystemChange} />
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
