export const WORKBENCH_STEERING_PREFIX = "workbench:steer:";
/** A user message sent beside a running turn, followed by a key. */
export const WORKBENCH_FOLLOWUP_PREFIX = "workbench:followup:";
/** The workbench's reply to a follow-up, followed by the same key. */
export const WORKBENCH_FOLLOWUP_REPLY_PREFIX = "workbench:followup-reply:";
/** Marks where a queued follow-up started its own turn, followed by the follow-up's sequence. */
export const WORKBENCH_FOLLOWUP_START_PREFIX = "workbench:followup-start:";

/** Whether a message was added to a running turn; such a message begins no turn of its own. */
export const isWorkbenchSteeringMessageId = (messageId: string | undefined): boolean =>
  messageId?.startsWith(WORKBENCH_STEERING_PREFIX) ?? false;

export const isWorkbenchFollowupMessage = (entry: {
  readonly kind: string;
  readonly messageId?: string;
}): boolean =>
  entry.kind === "user-message" && (entry.messageId?.startsWith(WORKBENCH_FOLLOWUP_PREFIX) ?? false);
