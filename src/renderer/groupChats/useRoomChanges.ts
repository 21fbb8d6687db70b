/*
 * Keeps the cached chat lists current as single rooms change. Each group chat event puts its room
 * id into a set and requests a coalesced read, which loads just those rooms and swaps them into
 * the cached data. If too many rooms have changed, or one of the reads fails, the lists are
 * invalidated as a whole instead.
 */
import type { AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { byImportance } from "@corvane/client-sdk/groupChats/workspaceView.ts";
import { CHAT_LISTS } from "@corvane/product-ui/chats/rooms/screen.ts";
import { coalesce } from "@corvane/product-ui/data/coalesce.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { usePatch } from "@corvane/product-ui/data/usePatch.ts";
import { useEffect } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { REALTIME_RELOAD_INTERVAL_MS } from "../realtime/invalidation.ts";
import { subscribeDesktopWorkspace } from "../realtime/subscriptions.ts";

/** Beyond it, reading the whole list is less work. */
const MAX_ROOMS_AT_ONCE = 50;

type Rooms = readonly ListedRoom[];

/**
 * A changed room that was not listed before is added too. With rooms a, b and c and a changed b,
 * the old b is dropped, the new one appended, and byImportance decides where it ends up.
 */
const replaceRooms = (rooms: Rooms, changed: Rooms): Rooms =>
  [...rooms.filter(({ id }) => !changed.some((room) => room.id === id)), ...changed].toSorted(byImportance);

/** People have hundreds of rooms, and each message changes one: only that is read again. */
export function useRoomChanges(): void {
  const { groupChats } = useWorkspaceBridge();
  const { id: workspaceId } = useWorkspace();
  const [patch, invalidate] = [usePatch(), useInvalidate()];
  useEffect(() => {
    let changed = new Set<string>();
    async function read(): Promise<void> {
      const ids = [...changed];
      // Emptied before anything is awaited, so that a room that changes during the read lands in
      // the new set and is read next time.
      changed = new Set();
      if (ids.length > MAX_ROOMS_AT_ONCE) return invalidate(CHAT_LISTS);
      try {
        const isCurrent = await patch(
          () => Promise.all(ids.map((id) => groupChats.loadListed(id))),
          [
            [
              CHAT_LISTS,
              (recent: AssistantRecentData, rooms) => ({
                ...recent,
                groupRooms: replaceRooms(recent.groupRooms, rooms),
              }),
            ],
          ],
        );
        // The result was not current, so the ids go back into the set, which also requests another
        // read.
        if (!isCurrent) ids.forEach(add);
      } catch {
        // Such as a room that the reader has left.
        await invalidate(CHAT_LISTS);
      }
    }
    const request = coalesce(read, REALTIME_RELOAD_INTERVAL_MS);
    function add(roomId: string): void {
      changed.add(roomId);
      request();
    }
    return subscribeDesktopWorkspace({
      workspaceId,
      onEvent: ({ aggregateType, aggregateId }) => aggregateType === "group_chat" && add(aggregateId),
    });
  }, [workspaceId, groupChats, patch, invalidate]);
}
