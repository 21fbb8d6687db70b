const STEERING_PREFIX = "workbench:steer:";

/** Whether a message was added to a running turn; such a message begins no turn of its own. */
export const isWorkbenchSteeringMessageId = (messageId: string | undefined): boolean =>
  messageId?.startsWith(STEERING_PREFIX) ?? false;
