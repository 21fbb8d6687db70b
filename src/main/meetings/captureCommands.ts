/*
 * Checks capture commands that arrive as unknown values and hands them on typed. A table gives
 * each action its permitted fields with a test for each, and the parser looks the action up there
 * before it tests the whole command. The locale passes the table untested; it has a separate check
 * with an error code of its own.
 */
import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import {
  absentOr,
  hasFields,
  isCount,
  isDateString,
  isString,
  isUuidShaped,
  type ValueTest,
} from "@corvane/client-sdk/validation/values.ts";
import type { MeetingCaptureCommand } from "../../shared/meetings/capture.ts";

/** Of 16384 bytes as base64. */
const MAX_AUDIO_LENGTH = 21_848;

const meetingId = absentOr(isUuidShaped);

const fields: Readonly<Record<MeetingCaptureCommand["action"], Readonly<Record<string, ValueTest>>>> = {
  status: {},
  // The language has a code of its own.
  start: { locale: () => true, meetingId, startedAt: absentOr(isDateString) },
  audio: { audio: (value) => isString(value) && value.length <= MAX_AUDIO_LENGTH },
  pause: {},
  resume: { epoch: absentOr(isCount) },
  finish: {},
  finishSaved: { meetingId },
  interrupt: {},
  recover: {},
};

export function parseCaptureCommand(command: unknown): MeetingCaptureCommand {
  const action = (command as { readonly action?: unknown } | null | undefined)?.action;
  // Own keys only, so that an action like "toString", which objects inherit, finds no entry.
  const isKnown = isString(action) && Object.hasOwn(fields, action);
  const allowed = isKnown ? fields[action as MeetingCaptureCommand["action"]] : undefined;
  if (!allowed || !hasFields(command, { action: isString, ...allowed }))
    throw new Error("MEETING_INPUT_INVALID");
  return command as unknown as MeetingCaptureCommand;
}

export function requireLocale(locale: unknown): Locale {
  if (!isSupportedLocale(locale)) throw new Error("MEETING_LOCALE_INVALID");
  return locale;
}
