/*
 * Turns any error into a translation key for dictation, by matching its failure text against an
 * ordered list of patterns.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";

/**
 * The first match wins, so an earlier pattern hides later ones; no match gives "failed".
 */
const RULES = [
  [/MODEL_PROVIDER_SPEECH_MODEL_MODE_INVALID|语音模型.*转写方式/is, "modelModeMismatch"],
  [/GOVERNANCE_/, "refused"],
  [/NOT_?ALLOWED|PERMISSION/i, "permissionDenied"],
  [/AUDIO_CAPTURE|MICROPHONE|NotFoundError/i, "microphoneUnavailable"],
  [/UNAVAILABLE|NOT_SUPPORTED/i, "unavailable"],
] as const;

export const dictationErrorMessageKey = (error: unknown) =>
  `desktop.workbench.dictation.${RULES.find(([pattern]) => pattern.test(failureText(error)))?.[1] ?? "failed"}` as const;
