import type { ParticipantType, RoomKind } from "./records.ts";

/** Nobody joins a direct chat, so one with an agent is its member's alone: no one else reads what is answered there. */
export const isOwnChat = (
  { kind }: { readonly kind: RoomKind },
  participants: readonly ParticipantType[],
): boolean => kind === "DIRECT" && participants.filter((type) => type === "MEMBER").length === 1;
