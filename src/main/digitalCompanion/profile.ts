import { isDigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import {
  hasControlCharacter,
  isBoolean,
  isOneOf,
  isPlainText,
  isString,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  desktopDigitalCompanionPersonalities,
  type DigitalCompanionUpdate,
} from "../../shared/digitalCompanion/types.ts";

/** Trimmed, on one line and not empty. */
export function normalizeSingleLine(text: string, maximum: number, code: string): string {
  const line = text.trim();
  if (line === "" || line.length > maximum || hasControlCharacter(line)) throw new Error(code);
  return line;
}

/** Unchanged; tabs and line breaks are its only control characters. */
export function normalizeMultiline(text: string, maximum: number, code: string): string {
  if (text.length > maximum || !isPlainText(text)) throw new Error(code);
  return text;
}

const textOf = (value: unknown) => (isString(value) ? value : "");

/** What the user sets, checked alike in requests and in the stored record. */
export function normalizeUpdate(value: DigitalCompanionUpdate | ValueRecord): DigitalCompanionUpdate {
  const { enabled, personality, avatar, ...texts } = value as ValueRecord;
  const name = normalizeSingleLine(textOf(texts["name"]), 80, "DIGITAL_COMPANION_NAME_INVALID");
  const mission = normalizeMultiline(
    textOf(texts["mission"]),
    2000,
    "DIGITAL_COMPANION_MISSION_INVALID",
  ).trim();
  if (
    mission === "" ||
    !isOneOf(personality, desktopDigitalCompanionPersonalities) ||
    !isDigitalPartnerAvatar(avatar) ||
    !isBoolean(enabled)
  )
    throw new Error("DIGITAL_COMPANION_CONFIGURATION_INVALID");
  return { enabled, name, mission, personality, avatar };
}
