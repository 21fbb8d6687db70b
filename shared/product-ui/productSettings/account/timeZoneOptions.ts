import { DEVICE_TIME_ZONE } from "@corvane/client-sdk/identity/timeZones.ts";
import type { Locale, Translate } from "@corvane/localization";
import type { Choice } from "../../components/forms/choice.tsx";
import { timeZoneChoices, zoneLabel } from "../../components/forms/timeZoneChoices.ts";

/** The device's own zone, then all others by name. A stored zone that this computer lacks is kept. */
export function timeZoneOptions(
  current: string,
  systemZone: string | undefined,
  t: Translate,
  supported: readonly string[],
  locale: Locale,
): Choice[] {
  const zones = new Set([...supported, current]);
  zones.delete(DEVICE_TIME_ZONE);
  const zone = systemZone ? zoneLabel(locale, systemZone) : t("desktop.settings.localTimeZone");
  return [
    { value: DEVICE_TIME_ZONE, label: t("settings.timeZone.browser", { zone }) },
    ...timeZoneChoices(zones, locale),
  ];
}
