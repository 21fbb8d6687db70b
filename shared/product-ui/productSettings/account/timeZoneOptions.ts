import { DEVICE_TIME_ZONE } from "@corvane/client-sdk/identity/timeZones.ts";
import { createFormatter, timeZoneLabel, type Locale, type Translate } from "@corvane/localization";
import type { Choice } from "../../components/forms/choice.tsx";

/** There are some 400 zones, and each label costs a formatter of its own. */
const labels = new Map<string, string>();

function labelOf(locale: Locale, zone: string): string {
  const key = `${locale} ${zone}`;
  const label = labels.get(key) ?? timeZoneLabel(locale, zone);
  labels.set(key, label);
  return label;
}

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
  const { compare } = createFormatter(locale);
  const others = [...Map.groupBy(zones, (zone) => labelOf(locale, zone))]
    .flatMap(([name, sharing]) =>
      sharing.map((value) => ({ value, label: sharing.length > 1 ? `${name} (${value})` : name })),
    )
    .toSorted((a, b) => compare(a.label, b.label));
  const zone = systemZone ? labelOf(locale, systemZone) : t("desktop.settings.localTimeZone");
  return [{ value: DEVICE_TIME_ZONE, label: t("settings.timeZone.browser", { zone }) }, ...others];
}
