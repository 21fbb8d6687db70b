/*
 * Passes requests to open a chat from anywhere in the interface to whoever subscribes. A request
 * is checked and copied field by field before it is emitted, so subscribers get known fields
 * alone, and an invalid one is dropped silently.
 */
import { isFilledText, isIdentifier, isOneOf, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { createSignal, type Subscribe } from "../data/signal.ts";

export type WorkMessageOpenRequest =
  | { readonly memberId: string; readonly memberName: string }
  | { readonly channel: "DIRECT" | "GROUP"; readonly roomId: string };

export function readWorkMessageOpenRequest(value: unknown): WorkMessageOpenRequest | undefined {
  if (!isRecord(value)) return undefined;
  const { memberId, memberName, channel, roomId } = value;
  // The mere presence of memberId decides the kind. A value with a blank memberName is refused
  // even if its channel and roomId would do.
  if ("memberId" in value) {
    return isIdentifier(memberId) && isFilledText(memberName)
      ? { memberId, memberName: memberName.trim() }
      : undefined;
  }
  return isOneOf(channel, ["DIRECT", "GROUP"]) && isIdentifier(roomId) ? { channel, roomId } : undefined;
}

const requests = createSignal<WorkMessageOpenRequest>();

/** Asks the message drawer to open a room, or the direct chat with a member. */
export function requestProductWorkMessageOpen(request: WorkMessageOpenRequest): void {
  const valid = readWorkMessageOpenRequest(request);
  if (valid) requests.emit(valid);
}

export const subscribeProductWorkMessageOpen: Subscribe<WorkMessageOpenRequest> = requests.subscribe;
