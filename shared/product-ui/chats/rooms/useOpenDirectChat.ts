/*
 * Gives callers a function that asks for a private direct room with one partner and goes to the
 * room that comes back. The lists of chats are invalidated too, since the room may be new to them.
 */
import type { MessageDirectoryEntry } from "@corvane/client-sdk/groupChats/views.ts";
import { useMutation } from "../../data/useMutation.ts";
import { chatErrors } from "../errors.ts";
import { CHAT_LISTS, useRoomsScreen } from "./screen.ts";

/** Opens the direct room with somebody, which is made when there is none. */
export function useOpenDirectChat(): (partner: Pick<MessageDirectoryEntry, "id" | "type" | "label">) => void {
  const { api, openRoom } = useRoomsScreen();
  const open = useMutation(
    ({ id, type, label }: Pick<MessageDirectoryEntry, "id" | "type" | "label">) =>
      api.createRoom({
        title: label,
        description: "",
        visibility: "PRIVATE",
        kind: "DIRECT",
        participants: [{ id, type }],
      }),
    {
      errors: { ...chatErrors, fallback: "groupChat.action.directOpenFailed" },
      invalidates: [CHAT_LISTS],
      // The id comes from the answer, so the room can't be opened before the request succeeds.
      onSuccess: ({ id }) => openRoom(id, "DIRECT"),
    },
  );
  return open.mutate;
}
