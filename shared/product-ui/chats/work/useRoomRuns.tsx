import type { ActionReaders } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { useCallback, useEffect, useMemo, type ReactNode } from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
import type { CollaborationGoal } from "../rooms/CollaborationDialog.tsx";
import { useRoomsScreen } from "../rooms/screen.ts";
import type { RoomTimeline } from "../rooms/useRoomTimeline.ts";
import type { ChatMessage } from "../types.ts";
import { MessageProgressLine, MessageRun } from "./MessageRun.tsx";
import { OrchestrationRunCards } from "./OrchestrationRunCards.tsx";
import { RoomRuns } from "./roomRuns.ts";

/** What agents do for the messages of an open room: drawn below each, and kept current. */
export function useRoomRuns(
  roomId: string,
  timeline: RoomTimeline,
  isManager: boolean,
  readers: ActionReaders,
  onContinueGoal?: (goal: CollaborationGoal) => void,
): { readonly runs: RoomRuns; readonly renderBelow: (message: ChatMessage) => ReactNode } {
  const { api, viewer, followWork } = useRoomsScreen();
  const completed = useStableCallback(() => void timeline.refresh());
  // Another room gets runs of its own, so that a late response can't show those of the wrong one.
  const runs = useMemo(
    () =>
      new RoomRuns({
        viewerId: viewer.id,
        execute: (command) => api.execution(roomId, command),
        onCompleted: completed,
      }),
    [api, roomId, completed, viewer.id],
  );
  useEffect(() => runs.start(), [runs]);
  // A run begins with a message. From then on it is read until it has ended.
  useEffect(() => timeline.subscribe(runs.invalidate), [timeline, runs]);
  useEffect(() => followWork(runs.noteWork), [followWork, runs]);
  const renderBelow = useCallback(
    (message: ChatMessage) => {
      const { id, senderType, senderId, progress } = message;
      if (senderType !== "MEMBER") return undefined;
      // Messages from before runs were named have only a line.
      const isOwn = senderId === viewer.id;
      const isOrchestration = progress?.targetType === "ORCHESTRATION" && progress.targetId !== undefined;
      return (
        <>
          {isOrchestration ? (
            <OrchestrationRunCards {...{ progress, message }} />
          ) : (
            progress && (
              <MessageProgressLine
                {...progress}
                isOwn={isOwn}
                onStop={isOwn || isManager ? () => api.stopCollaboration(roomId, id) : undefined}
                onContinue={
                  onContinueGoal &&
                  (() =>
                    onContinueGoal({
                      prompt: message.content,
                      userText: isOwn ? message.userText : "",
                      leaderId: progress.targetId,
                    }))
                }
              />
            )
          )}
          <MessageRun runs={runs} messageId={id} readers={readers} />
        </>
      );
    },
    [runs, api, roomId, viewer.id, isManager, readers, onContinueGoal],
  );
  return { runs, renderBelow };
}
