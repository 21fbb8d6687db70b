/*
 * Turns the snapshot of a channel into what the screens show: whether it is still in progress, and
 * a badge with a hint. Both answers rest on the same test for a handoff, so a local channel that
 * waits for the other host is described as moving and not counted as in progress. Flags and error
 * codes are looked at before the state, which means that the order of the checks matters.
 */
import {
  ASSISTANT_CONNECTION_TAKEN,
  ASSISTANT_SCAN_EXPIRED,
  ASSISTANT_SIGN_IN_EXPIRED,
  type AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { MessageKey } from "@corvane/localization";
import type { BadgeTone } from "../components/feedback/Badge.tsx";

type Snapshot = AssistantChannelSnapshot | undefined;

const IN_PROGRESS: ReadonlySet<string> = new Set([
  "CONNECTING",
  "RECONNECTING",
  "AWAITING_SCAN",
  "AWAITING_VERIFICATION",
  "AWAITING_BINDING",
]);

/** The other host still has to let go. */
const isHandoffLease = (snapshot: AssistantChannelSnapshot) =>
  snapshot.executionHost === "LOCAL" &&
  snapshot.state === "CONNECTING" &&
  snapshot.handoffUntil !== undefined;

/**
 * No snapshot yet counts as in progress. So does an unavailable status whatever the state: ERROR
 * with that code gives true, ERROR without it gives false. A handoff gives false although
 * CONNECTING is in the set.
 */
export const isAssistantChannelInProgress = (snapshot: Snapshot): boolean =>
  !snapshot ||
  (!isHandoffLease(snapshot) &&
    (snapshot.errorCode === "ASSISTANT_STATUS_UNAVAILABLE" || IN_PROGRESS.has(snapshot.state)));

export interface ChannelStatus {
  readonly tone: BadgeTone;
  readonly label: MessageKey;
  /** Who answers, or what the user can do. */
  readonly hint: MessageKey;
}

const connected = (hint: MessageKey): ChannelStatus => ({
  tone: "success",
  label: "assistantChannels.status.connected",
  hint,
});

/**
 * The first match wins. A channel hosted elsewhere is described as such even if it also has an
 * error code, and CONNECTING with an expired sign-in reads as expired, not as connecting, unless
 * it is a handoff.
 */
export function describeChannel(snapshot: AssistantChannelSnapshot): ChannelStatus {
  // The default holds for the wording below only. The handoff test reads the snapshot itself, so
  // one without a host never passes as a handoff.
  const { state, errorCode, executionHost = "LOCAL", hostedElsewhere } = snapshot;
  const isLocal = executionHost === "LOCAL";
  if (hostedElsewhere)
    return {
      tone: "neutral",
      label: "assistantChannels.status.elsewhere",
      hint: "assistantChannels.hint.elsewhere",
    };
  if (isHandoffLease(snapshot))
    return {
      tone: "accent",
      label: "assistantChannels.status.moving",
      hint: "assistantChannels.hint.moving",
    };
  if (errorCode === ASSISTANT_SIGN_IN_EXPIRED)
    return {
      tone: "danger",
      label: "assistantChannels.status.expired",
      hint: "assistantChannels.hint.expired",
    };
  if (errorCode === ASSISTANT_CONNECTION_TAKEN)
    return { tone: "danger", label: "assistantChannels.status.taken", hint: "assistantChannels.hint.taken" };
  // There is no default case, so under strict checks the compiler reports a state that is added to
  // the type and not handled here.
  switch (state) {
    case "CONNECTED":
      if (!isLocal) return connected("assistantChannels.hint.cloud");
      // Whether WeCom keeps a message that nobody receives is not known.
      return connected(
        snapshot.provider === "WECOM"
          ? "assistantChannels.hint.localWhileOn"
          : "assistantChannels.hint.local",
      );
    case "AWAITING_BINDING":
      return {
        tone: "warning",
        label: "assistantChannels.status.binding",
        hint: "assistantChannels.hint.binding",
      };
    case "AWAITING_SCAN":
    case "AWAITING_VERIFICATION":
      return {
        tone: "accent",
        label: "assistantChannels.status.scanning",
        hint: "assistantChannels.hint.scanning",
      };
    case "CONNECTING":
    case "RECONNECTING":
      return {
        tone: "accent",
        label: "assistantChannels.status.connecting",
        hint: "assistantChannels.hint.connecting",
      };
    case "ERROR":
      return {
        tone: "danger",
        label: "assistantChannels.status.unavailable",
        hint: "assistantChannels.hint.unavailable",
      };
    // An expired scan explains the disconnection best and so goes first; the host matters only
    // when neither of the other two hints applies.
    case "DISCONNECTED":
      return {
        tone: "neutral",
        label: "assistantChannels.status.disconnected",
        hint:
          errorCode === ASSISTANT_SCAN_EXPIRED
            ? "assistantChannels.hint.scanExpired"
            : snapshot.answeredAsBefore
              ? "assistantChannels.hint.answeredAsBefore"
              : isLocal
                ? "assistantChannels.hint.disconnected"
                : "assistantChannels.hint.cloudDisconnected",
      };
  }
}
