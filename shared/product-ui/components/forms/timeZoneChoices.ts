import { createFormatter, timeZoneLabel, type Locale } from "@corvane/localization";
import type { Choice } from "./choice.tsx";

/** There are some 400 zones, and each label costs a formatter of its own. */
const labels = new Map<string, string>();

export function zoneLabel(locale: Locale, zone: string): string {
  const key = `${locale} ${zone}`;
  const label = labels.get(key) ?? timeZoneLabel(locale, zone);
  labels.set(key, label);
  return label;
}

/** By name. Zones that share theirs are told apart by their ids. */
export function timeZoneChoices(zones: Iterable<string>, locale: Locale): Choice[] {
  const { compare } = createFormatter(locale);
  return [...Map.groupBy(new Set(zones), (zone) => zoneLabel(locale, zone))]
    .flatMap(([name, sharing]) =>
      sharing.map((value) => ({
        value,
        label: sharing.length > 1 ? `${name} (${value})` : name,
        // People look for their city: "Japan Time" is Asia/Tokyo.
        keywords: value.replaceAll("_", " "),
      })),
    )
    .toSorted((a, b) => compare(a.label, b.label));
}
