import {
  isCount,
  isRecord,
  isTextList,
  ownValue,
  parseJson,
  type ValueRecord,
} from "../validation/values.ts";
import { resolveModelRuntimeDefaults, type ModelRuntimeBudget } from "./runtimeDefaults.ts";

/** What the platform knows of a model. */
export interface ModelCapabilityProfile {
  /** The supported reasoning efforts; "none" disables thinking. */
  readonly reasoningEfforts: readonly string[];
  /** Missing where nobody knows whether it takes pictures. */
  readonly vision?: boolean;
  readonly maxOutputTokens?: number;
  readonly contextWindowTokens?: number;
}

/** By provider and model. */
export type ModelCapabilityMatrix = Readonly<
  Record<string, Readonly<Record<string, ModelCapabilityProfile>>>
>;

/** What a workspace has set for a model. */
export type ModelRuntimeSettings = Partial<ModelRuntimeBudget> & { readonly reasoningEffort?: string };
export type ModelRuntimeParameters = ModelRuntimeBudget & { readonly reasoningEffort?: string };

function parseRecord(text: string): ValueRecord {
  const value = parseJson(text);
  return isRecord(value) ? value : {};
}

const mapRecords = <Value>(record: ValueRecord, read: (value: ValueRecord) => Value) =>
  Object.fromEntries(
    Object.entries(record).flatMap(([name, value]) => (isRecord(value) ? [[name, read(value)]] : [])),
  );

const isLimit = (value: unknown): value is number => isCount(value) && value > 0;

const readProfile = (profile: ValueRecord): ModelCapabilityProfile => {
  const { reasoningEfforts, vision, maxOutputTokens, contextWindowTokens } = profile;
  return {
    reasoningEfforts: isTextList(reasoningEfforts) ? reasoningEfforts : [],
    ...(typeof vision === "boolean" && { vision }),
    ...(isLimit(maxOutputTokens) && { maxOutputTokens }),
    ...(isLimit(contextWindowTokens) && { contextWindowTokens }),
  };
};

/** What of the text can't be read is left out. */
export const parseModelCapabilityMatrix = (text: string): ModelCapabilityMatrix =>
  mapRecords(parseRecord(text), (models) => mapRecords(models, readProfile));

export const modelCapabilityProfile = (
  matrix: ModelCapabilityMatrix,
  provider: string,
  model: string,
): ModelCapabilityProfile => ownValue(ownValue(matrix, provider) ?? {}, model) ?? { reasoningEfforts: [] };

const readSettings = (settings: ValueRecord): ModelRuntimeSettings => {
  const { contextWindowTokens, autoCompact, autoCompactThresholdPercent, reasoningEffort } = settings;
  return {
    ...(isLimit(contextWindowTokens) && { contextWindowTokens }),
    ...(typeof autoCompact === "boolean" && { autoCompact }),
    ...(isLimit(autoCompactThresholdPercent) &&
      autoCompactThresholdPercent <= 100 && { autoCompactThresholdPercent }),
    ...(typeof reasoningEffort === "string" && reasoningEffort !== "" && { reasoningEffort }),
  };
};

/** By model. What of the text can't be read is left out. */
export const parseModelRuntimeSettings = (text: string): Readonly<Record<string, ModelRuntimeSettings>> =>
  mapRecords(parseRecord(text), readSettings);

/** Equal settings give the same text. */
export const serializeModelRuntimeSettings = (
  settings: Readonly<Record<string, ModelRuntimeSettings>>,
): string =>
  JSON.stringify(
    Object.fromEntries(
      Object.keys(settings)
        .toSorted()
        .map((model) => [model, readSettings({ ...settings[model] })]),
    ),
  );

/** What the workspace has set goes before what the platform knows, and that before what is usual. */
export function modelRuntimeParameters(
  settings: Readonly<Record<string, ModelRuntimeSettings>>,
  model: string,
  provider: string,
  matrix: ModelCapabilityMatrix = {},
): ModelRuntimeParameters {
  const { contextWindowTokens } = modelCapabilityProfile(matrix, provider, model);
  return {
    ...resolveModelRuntimeDefaults(provider, model).parameters,
    ...(contextWindowTokens !== undefined && { contextWindowTokens }),
    ...ownValue(settings, model),
  };
}

/** The effort that is set, as long as the model still knows it. */
export const modelReasoningEffort = (
  { reasoningEffort }: { readonly reasoningEffort?: string | undefined },
  { reasoningEfforts }: ModelCapabilityProfile,
): string | undefined => reasoningEfforts.find((effort) => effort === reasoningEffort);
