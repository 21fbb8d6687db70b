import { isSettledBySettings, modelAdviceKey } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { modelFailureMessages } from "@corvane/localization/messages/modelFailure.ts";
import type { ModelFailure } from "../model/failure.ts";

/** From here on a moment is given as a time, not only as "later". */
const MIN_TOLD_DELAY_MS = 60_000;

/** For the agent's own words: what to do, until when, and what the provider has said. */
export function adviseOn({ code, message, retryAfterMs = 0 }: ModelFailure, locale: Locale): string {
  const advice = formatMessage(modelFailureMessages[`modelFailure.${code}`], locale);
  if (retryAfterMs <= MIN_TOLD_DELAY_MS) return `${advice} (${message})`;
  const time = new Date(Date.now() + retryAfterMs).toLocaleString(locale, {
    dateStyle: "short",
    timeStyle: "short",
  });
  return `${advice} ${formatMessage(modelFailureMessages["modelFailure.until"], locale, { time })} (${message})`;
}

/**
 * For an error: what to do, and then the technical details. Pages find the code there and word it in their own
 * language; the client recognises failures of the settings by their phrase.
 */
export function describeFailure(
  { code, message }: ModelFailure,
  locale: Locale,
  isConversation: boolean,
): string {
  const phrase = isSettledBySettings(code) ? ", model or permission denied" : "";
  return `${formatMessage(modelFailureMessages[modelAdviceKey(code, isConversation)], locale)} (${code}${phrase}: ${message})`;
}
