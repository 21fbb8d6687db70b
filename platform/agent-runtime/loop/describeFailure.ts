import { isSettledBySettings } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { modelFailureMessages } from "@corvane/localization/messages/modelFailure.ts";
import { isPassing, type ModelFailure } from "../model/failure.ts";

/** From here on a moment is given as a time, not only as "later". */
const MIN_TOLD_DELAY_MS = 60_000;

/**
 * Says what to do, then what has happened, for the technical details. Pages find the code there and word it in
 * their own language; the client recognises failures of the settings by their phrase.
 */
export function describeFailure(failure: ModelFailure, locale: Locale): string {
  const { code, message, retryAfterMs = 0 } = failure;
  const phrase = isSettledBySettings(code) ? ", model or permission denied" : "";
  const until =
    isPassing(failure) && retryAfterMs > MIN_TOLD_DELAY_MS
      ? formatMessage(modelFailureMessages["modelFailure.until"], locale, {
          time: new Date(Date.now() + retryAfterMs).toLocaleString(locale, {
            dateStyle: "short",
            timeStyle: "short",
          }),
        })
      : "";
  return [
    formatMessage(modelFailureMessages[`modelFailure.${code}`], locale),
    until,
    `(${code}${phrase}: ${message})`,
  ]
    .filter(Boolean)
    .join(" ");
}
