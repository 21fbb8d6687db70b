/*
 * Derives a forecast from the UTC date alone, so it stays the same all day.
 */
import type { WeatherForecast } from "@corvane/client-sdk/todayHome/brief/weather.ts";

const DAY_MS = 24 * 60 * 60_000;
const CODES = [0, 2, 3, 61, 1, 80, 45];

/** Made up for each day: this control plane asks no weather service. */
export function sampleWeather(now: number): WeatherForecast {
  const day = Math.floor(now / DAY_MS);
  const month = new Date(now).getUTCMonth();
  // The cosine gives 2 in December and January and 26 in June and July; the day then shifts it by
  // -2 to 2.
  const mean = Math.round(14 - 12 * Math.cos(((month + 0.5) / 12) * 2 * Math.PI)) + (day % 5) - 2;
  return {
    sample: true,
    current: { temperature_2m: mean, weather_code: CODES[day % CODES.length] ?? 0 },
    daily: { temperature_2m_max: [mean + 4], temperature_2m_min: [mean - 5] },
  };
}
