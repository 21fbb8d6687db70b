/*
 * Adds place, condition and temperature to the date line, from a query that runs while the tab is
 * visible, and renders nothing until there is data.
 */
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { BRIEF_KEY } from "../keys.ts";
import type { TodayBriefSlot } from "../types.ts";

const STALE_MS = 15 * 60_000;

/** The weather, in the line of the date. */
export function Weather({ source }: { readonly source: TodayBriefSlot }) {
  const t = useTranslate();
  const { data } = useQuery({
    key: [...BRIEF_KEY, "weather"],
    enabled: useDocumentTabVisible(),
    staleMs: STALE_MS,
    load: source.loadWeather,
  });
  if (!data) return undefined;
  const { place, condition, temperature, low, high, sample } = data;
  // The day's range needs both ends, else the current temperature stands alone; equal ends
  // collapse into one number.
  const degrees = [...new Set(low === undefined || high === undefined ? [temperature] : [low, high])];
  // Below zero the dash gets spaces, so that it can't be taken for a minus: 4 and 11 give
  // "4–11°C", but -3 and 2 give "-3 – 2°C".
  const text = [
    place,
    t(`todayBrief.weather.${condition}`),
    `${degrees.map(Math.round).join(temperature < 0 || (low ?? 0) < 0 ? " – " : "–")}°C`,
  ];
  return (
    <span>
      {" · "}
      {text.filter(Boolean).join(" ")}
      {sample && t("todayBrief.sample")}
    </span>
  );
}
