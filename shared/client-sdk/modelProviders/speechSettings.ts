/*
 * Reads the speech settings from JSON text. Both text parsers check the shape, pass text fields
 * through `line` and throw the same error through `invalid` at the first thing that doesn't fit.
 * `parseSpeechMode` never throws and takes whatever isn't "BATCH" as streaming.
 */
import {
  hasControlCharacter,
  hasExactKeys,
  isOneOf,
  isRecord,
  isString,
  parseJson,
} from "../validation/values.ts";

export const SPEECH_MODES = ["STREAMING", "BATCH"] as const;
export type SpeechMode = (typeof SPEECH_MODES)[number];

export const parseSpeechMode = (value: unknown): SpeechMode => (value === "BATCH" ? "BATCH" : "STREAMING");

export interface SpeechModeConfiguration {
  readonly enabled: boolean;
  readonly modelId: string;
  readonly baseUrl: string;
  readonly language: string;
}
export type SpeechModeConfigurations = Readonly<Partial<Record<SpeechMode, SpeechModeConfiguration>>>;

/** The model that takes dictation. */
export interface SpeechPurposeSelection {
  readonly model: string;
  readonly mode: SpeechMode;
}

function invalid(): never {
  throw new Error("MODEL_PROVIDER_SPEECH_SETTING_INVALID");
}

/**
 * The length counts after trimming, while control characters are looked for in the untrimmed text.
 */
const line = (value: unknown, max: number) =>
  isString(value) && value.trim().length <= max && !hasControlCharacter(value) ? value.trim() : invalid();

export function parseSpeechModeConfigurations(text: unknown): SpeechModeConfigurations {
  if (text === undefined || text === "") return {};
  const modes = isString(text) ? parseJson(text) : undefined;
  if (!isRecord(modes)) return invalid();
  return Object.fromEntries(
    Object.entries(modes).map(([mode, entry]) => {
      // One unknown mode or malformed entry refuses the whole text; nothing is skipped.
      if (!isOneOf(mode, SPEECH_MODES) || !isRecord(entry)) return invalid();
      const { enabled, modelId, baseUrl, language } = entry;
      if (typeof enabled !== "boolean") return invalid();
      return [
        mode,
        { enabled, modelId: line(modelId, 300), baseUrl: line(baseUrl, 2000), language: line(language, 20) },
      ];
    }),
  );
}

export function parseSpeechPurposeSelection(text: unknown): SpeechPurposeSelection | null {
  const selection = isString(text) ? parseJson(text) : undefined;
  // The JSON text "null" means that no model is selected. A null that isn't text became undefined
  // above and is refused below.
  if (selection === null) return null;
  if (!isRecord(selection) || !hasExactKeys(selection, ["model", "mode"])) return invalid();
  const { model, mode } = selection;
  // A blank model passes `line` as empty text, so it is refused here; the mode configurations
  // accept one.
  return isOneOf(mode, SPEECH_MODES) ? { model: line(model, 300) || invalid(), mode } : invalid();
}
