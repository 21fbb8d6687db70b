import type { DesensitizationEnginePolicy } from "@corvane/client-sdk/desensitization/policy.ts";
import { desensitizationTypes } from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import type { Translate } from "@corvane/localization";
import type { ConsistencyEntry } from "../consistencyState.ts";

/** Where the engine reads one file and writes its copy. */
export interface EngineFile {
  readonly input: string;
  readonly output: string;
  readonly fileName: string;
}

/** Present when numbering goes on from the batch's last call. */
export interface Consistency {
  readonly consistencyKey: string;
  readonly consistencyState: readonly ConsistencyEntry[];
}

export const engineFileRequest = (
  files: readonly EngineFile[],
  policy: DesensitizationEnginePolicy,
  rules: readonly DesensitizationRule[],
  consistency: Consistency | undefined,
  t: Translate,
) => ({
  files,
  policy,
  rules,
  ...consistency,
  labels: {
    ...Object.fromEntries(desensitizationTypes.map((type) => [type, t(`desensitization.type.${type}`)])),
    custom: t("desensitization.replacement.custom"),
  },
  messages: { formulaUnavailable: t("desensitization.file.formulaUnavailable") },
  noMatchBehavior: "confirm-original",
  resultDetailsVersion: 1,
  allowPdfFallback: true,
  allowReadingCopy: false,
  continueOnFileError: true,
  artifactProtocolVersion: 1,
  outputMode: "preserve",
});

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
      const isPlausible = typeof figure === "number" && figure >= 0 && figure <= 1_000_000_000;
      return isPlausible ? [[key, Math.round(figure * 1000) / 1000]] : [];
    }),
  );
}
