/**
 * Picks the known figures out of whatever the engine reported, so that `runEngine` can spread them
 * into its log entry.
 */
const PERFORMANCE_KEYS = [
  "totalMs",
  "documentMs",
  "ruleBuildMs",
  "modelLoadMs",
  "modelLoads",
  "nerMs",
  "nerCalls",
  "nerFragments",
  "nerCharacters",
  "nerCacheHits",
  "ocrLoadMs",
  "ocrLoads",
  "ocrMs",
  "ocrCalls",
  "ocrCacheHits",
  "conversionMs",
  "conversionCalls",
];

/** The engine's known figures, for the log. */
export function readEnginePerformance(value: unknown): Record<string, number> {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return {};
  const figures = value as Readonly<Record<string, unknown>>;
  return Object.fromEntries(
    PERFORMANCE_KEYS.flatMap((key) => {
      const figure = figures[key];
      // NaN fails both comparisons and Infinity the upper one.
      const isPlausible = typeof figure === "number" && figure >= 0 && figure <= 1_000_000_000;
      // Keeps three decimals: 12.34567 becomes 12.346. An empty list drops the key.
      return isPlausible ? [[key, Math.round(figure * 1000) / 1000]] : [];
    }),
  );
}
