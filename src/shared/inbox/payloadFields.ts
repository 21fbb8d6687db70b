/*
 * Reads the ids of chosen notifications and refuses an empty list.
 */
import { readStringArrayAllowEmpty, refusePayload } from "../ipc/payload.ts";

export function readNotificationIds(payload: unknown): string[] {
  const ids = readStringArrayAllowEmpty(payload, "ids", 200);
  return ids.length > 0 ? ids : refusePayload();
}
