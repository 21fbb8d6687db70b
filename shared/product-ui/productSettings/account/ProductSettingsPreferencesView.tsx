/*
 * Renders two independent sections of preferences, one for display and one for collaboration. Both
 * are controlled by the parent: the values come in as props, and a change goes out as an object
 * with only the touched field. The collaboration section also builds its time zone choices from
 * the browser's own data and words the shortcut for the platform.
 */
import { appearances } from "@corvane/client-sdk/identity/profile.ts";
import type { Locale } from "@corvane/localization";
import Monitor from "lucide-react/icons/monitor";
import Moon from "lucide-react/icons/moon";
import Sun from "lucide-react/icons/sun";
import { useMemo } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { timeZoneOptions } from "./timeZoneOptions.ts";

/**
 * Indexed by the imported list of appearances, so one added there needs an icon here as well.
 */
const APPEARANCE_ICONS = { system: Monitor, light: Sun, dark: Moon };

/** Each in its own language, so that it can be found from any other. */
const LANGUAGES = [
  { value: "zh-CN", label: "简体中文" },
  { value: "en-US", label: "English" },
  { value: "ja-JP", label: "日本語" },
  { value: "ko-KR", label: "한국어" },
] as const;

interface PreferencesProps<Values> {
  readonly values: Values;
  /**
   * The parent has to merge the change into its values. Choosing the dark appearance sends only
   * appearance "dark" and says nothing of the locale.
   */
  readonly onChange: (change: Partial<Values>) => void;
}

export interface DisplayPreferences {
  /**
   * Derived from the list that also makes up the choices, so type and control can't drift apart.
   */
  readonly appearance: (typeof appearances)[number];
  readonly locale: Locale;
}

export function DisplayPreferencesView({ values, onChange }: PreferencesProps<DisplayPreferences>) {
  const t = useTranslate();
  return (
    <SettingsSection title={t("settings.preferences.display")}>
      <SettingsRow label={t("settings.appearance")}>
        <SegmentedControl
          aria-label={t("settings.appearance")}
          choices={appearances.map((value) => ({
            value,
            label: t(`settings.appearance.${value}`),
            icon: decorativeIcon(APPEARANCE_ICONS[value]),
          }))}
          value={values.appearance}
          onValueChange={(appearance) => onChange({ appearance })}
        />
      </SettingsRow>
      <SettingsRow label={t("settings.language")} description={t("settings.language.description")}>
        <Select
          className="w-72"
          choices={LANGUAGES}
          value={values.locale}
          onValueChange={(locale) => onChange({ locale })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}

export interface CollaborationPreferences {
  /**
   * COMMAND_ENTER is stored on every platform; only its label differs.
   */
  readonly sendBehavior: "ENTER" | "COMMAND_ENTER";
  readonly timeZone: string;
}

export function CollaborationPreferencesView({
  values,
  onChange,
}: PreferencesProps<CollaborationPreferences>) {
  const t = useTranslate();
  const locale = useLocale();
  // The send key also words the hint below, which names the other combination: "Shift + Enter"
  // while ENTER sends, "Enter" while the chord does.
  const { timeZone, sendBehavior } = values;
  // Kept between renders because the browser's zone list is long and each zone has to be labelled.
  // Changing the send key, for instance, leaves it untouched, while a new language builds it
  // again.
  const zones = useMemo(() => {
    // Goes only into the label of the device option, whose value stays the device constant
    // whichever zone this is.
    const systemZone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
    return timeZoneOptions(timeZone, systemZone, t, Intl.supportedValuesOf("timeZone"), locale);
  }, [timeZone, t, locale]);
  // Affects the text alone, so a user agent that hides the platform changes the label and not the
  // stored choice.
  const chord = navigator.userAgent.includes("Mac") ? "⌘ + Enter" : "Ctrl + Enter";
  const keys = [
    { value: "ENTER", label: "Enter" },
    { value: "COMMAND_ENTER", label: chord },
  ] as const;
  return (
    <SettingsSection title={t("desktop.settings.collaborationPreferences")}>
      <SettingsRow
        label={t("settings.sendKey")}
        description={t("settings.sendKey.description", {
          key: sendBehavior === "ENTER" ? "Shift + Enter" : "Enter",
        })}
      >
        <SegmentedControl
          aria-label={t("settings.sendKey")}
          choices={keys}
          value={sendBehavior}
          onValueChange={(next) => onChange({ sendBehavior: next })}
        />
      </SettingsRow>
      <SettingsRow label={t("settings.timeZone")} description={t("settings.timeZone.description")}>
        <Combobox
          className="w-72"
          choices={zones}
          value={timeZone}
          onValueChange={(next) => onChange({ timeZone: next })}
        />
      </SettingsRow>
    </SettingsSection>
  );
}
