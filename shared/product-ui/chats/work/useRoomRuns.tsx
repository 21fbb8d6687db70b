import { useCallback, useEffect, useMemo, type ReactNode } from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useRoomsScreen } from "../rooms/screen.ts";
import type { ChatMessage } from "../types.ts";
import { MessageRun } from "./MessageRun.tsx";
import { RoomRuns } from "./roomRuns.ts";

/** What agents do for the messages of an open room: drawn below each, and kept current. */
export function useRoomRuns(
  roomId: string,
  onCompleted: () => void,
): { readonly renderBelow: (message: ChatMessage) => ReactNode } {
  const { api, followRoom } = useRoomsScreen();
  const completed = useStableCallback(onCompleted);
  // Another room gets runs of its own, so that a late response can't show those of the wrong one.
  const runs = useMemo(
    () => new RoomRuns({ execute: (command) => api.execution(roomId, command), onCompleted: completed }),
    [api, roomId, completed],
  );
  useEffect(() => runs.start(), [runs]);
  useEffect(
    () => followRoom(roomId, { onEvent: runs.invalidate, onGap: runs.invalidate }),
    [followRoom, roomId, runs],
  );
  const renderBelow = useCallback(
    ({ id, senderType }: ChatMessage) => senderType === "MEMBER" && <MessageRun runs={runs} messageId={id} />,
    [runs],
  );
  return { renderBelow };
}
