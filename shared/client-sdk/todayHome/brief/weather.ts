import * as z from "zod/mini";
import { tryParse } from "../../validation/parse.ts";
import { boundedString, list } from "../../validation/schemas.ts";
import { present } from "../../validation/values.ts";

export const WEATHER_CONDITIONS = [
  "clear",
  "partly-cloudy",
  "cloudy",
  "fog",
  "drizzle",
  "rain",
  "snow",
  "thunderstorm",
] as const;

export type WeatherCondition = (typeof WEATHER_CONDITIONS)[number];

export interface TodayBriefWeather {
  readonly place?: string;
  readonly condition: WeatherCondition;
  /** In degrees Celsius. */
  readonly temperature: number;
  readonly high?: number;
  readonly low?: number;
  readonly observedAt: string;
  /** Made up by the local control plane. */
  readonly sample?: true;
}

/** The current weather in the form of Open-Meteo's forecasts, which the local control plane speaks too. */
const forecastSchema = z.lazy(() =>
  z.object({
    current: z.object({ temperature_2m: z.number(), weather_code: z.int() }),
    daily: z.optional(
      z.object({
        temperature_2m_max: z.optional(list(z.number(), 16)),
        temperature_2m_min: z.optional(list(z.number(), 16)),
      }),
    ),
    place: z.optional(boundedString(100)),
    sample: z.optional(z.literal(true)),
  }),
);
export type WeatherForecast = z.infer<typeof forecastSchema>;

/** The last code of the World Meteorological Organization's table that stands for each condition. */
const LAST_CODES: readonly (readonly [number, WeatherCondition])[] = [
  [0, "clear"],
  [2, "partly-cloudy"],
  [3, "cloudy"],
  [48, "fog"],
  [57, "drizzle"],
  [67, "rain"],
  [77, "snow"],
  [82, "rain"],
  [86, "snow"],
  [99, "thunderstorm"],
];

const LIMIT_MS = 6000;

/** Nothing when there is no weather to be had, whatever the reason. A fragment of the address names the place. */
export async function loadTodayBriefWeather(
  fetchImpl: typeof fetch,
  address: string,
  now: () => number = Date.now,
): Promise<TodayBriefWeather | undefined> {
  const url = URL.parse(address);
  if (!url) return undefined;
  const place = decodeURIComponent(url.hash.slice(1));
  url.hash = "";
  try {
    const response = await fetchImpl(url, {
      cache: "no-store",
      credentials: "omit",
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    const forecast = response.ok ? tryParse(forecastSchema, await response.json()) : undefined;
    const condition = LAST_CODES.find(([code]) => code >= (forecast?.current.weather_code ?? Infinity))?.[1];
    if (!forecast || !condition) return undefined;
    const { current, daily } = forecast;
    return present({
      place: place || forecast.place,
      condition,
      temperature: current.temperature_2m,
      high: daily?.temperature_2m_max?.[0],
      low: daily?.temperature_2m_min?.[0],
      observedAt: new Date(now()).toISOString(),
      sample: forecast.sample,
    }) as TodayBriefWeather;
  } catch {
    return undefined;
  }
}
