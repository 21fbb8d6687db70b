/*
 * Reduces a meeting's state fields and its errors to a few fixed words. Where several cases fit,
 * the first one tested wins, so moving a check changes results. `meetingErrorKind` and `isPassing`
 * judge an error separately: a text with MEETING_UNAVAILABLE passes by itself, yet its kind can be
 * serviceUnavailable and not retrying.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";

export type MeetingSummaryStatus = "ready" | "failed" | "empty" | "generating" | "unavailable";

export function meetingSummaryStatus({
  minutesState,
  analysisState,
  utteranceCount,
}: Pick<Meeting, "minutesState" | "analysisState" | "utteranceCount">): MeetingSummaryStatus {
  // Tested first, so finished minutes stay ready even where the analysis has failed.
  if (minutesState === "READY") return "ready";
  if (minutesState === "FAILED" || analysisState === "FAILED") return "failed";
  // An undefined count isn't zero, so a completed analysis without one doesn't count as empty.
  if (minutesState === "EMPTY" || (analysisState === "COMPLETED" && utteranceCount === 0)) return "empty";
  // A minutes state left over here, such as WAITING, means generating even once the analysis is
  // COMPLETED.
  return minutesState || analysisState === "RUNNING" || analysisState === "FINALIZING"
    ? "generating"
    : "unavailable";
}

export type MeetingLiveState = "failed" | "listening" | "paused" | "processing" | "empty";

/** What a meeting's latest text is, and what to say while there is none. */
export function meetingLivePreview({
  previewText = "",
  previewKind,
  captureState,
  analysisState,
  minutesState,
}: Pick<Meeting, "previewText" | "previewKind" | "captureState" | "analysisState" | "minutesState">): {
  readonly text: string;
  readonly source: "summary" | "transcript" | undefined;
  readonly emptyState: MeetingLiveState;
} {
  const text = previewText.trim();
  const source = previewKind === "SUMMARY" ? "summary" : "transcript";
  const hasFailed = analysisState === "FAILED" || minutesState === "FAILED";
  const isProcessing =
    captureState === "STOPPING" || analysisState === "RUNNING" || analysisState === "FINALIZING";
  const captures = { RECORDING: "listening", PAUSED: "paused", INTERRUPTED: "paused" } as const;
  // A state outside the map, such as STOPPING, gives undefined, which lets the `??` below go on to
  // processing or empty.
  const capture = captures[captureState as keyof typeof captures] as MeetingLiveState | undefined;
  return {
    text,
    source: text === "" ? undefined : source,
    emptyState: hasFailed ? "failed" : (capture ?? (isProcessing ? "processing" : "empty")),
  };
}

/**
 * The patterns aren't anchored, so MEETING_ACCESS_DENIED matches by its ACCESS_DENIED part. A text
 * that fits two rows gets the kind of the upper one.
 */
const ERROR_KINDS = [
  ["notFound", /MEETING_NOT_FOUND/],
  [
    "serviceUnavailable",
    /RESOURCE_NOT_FOUND|MEETING_HTTP_404|MEETING_UNAVAILABLE|MEETING_SERVICE_UNAVAILABLE/,
  ],
  ["sessionExpired", /MEETING_HTTP_401|UNAUTHENTICATED|SESSION_EXPIRED|TOKEN_EXPIRED/],
  ["accessDenied", /MEETING_HTTP_403|ACCESS_DENIED|FORBIDDEN/],
  ["requestFailed", /MEETING_INPUT_INVALID|MEETING_HTTP_400|MEETING_RESPONSE_INVALID/],
] as const;

/** "retrying" is what may pass by itself. */
export function meetingErrorKind(error: unknown): (typeof ERROR_KINDS)[number][0] | "retrying" {
  const text = failureText(error);
  return ERROR_KINDS.find(([, pattern]) => pattern.test(text))?.[0] ?? "retrying";
}

/** What passes by itself: no connection, or a stream that broke. */
export const isPassing = (error: unknown): boolean =>
  isNetworkConnectionFailure(error) ||
  /MEETING_(?:STREAM|STORAGE|HTTP_5)|UNAVAILABLE|TIMEOUT|ABORT/i.test(failureText(error));
