import { useEffect, useMemo, useSyncExternalStore } from "react";
import type { HistoryActions } from "../types.ts";
import { TranscriptHistory, type HistorySnapshot } from "./transcriptHistory.ts";

/** Keeps a session's history current. The caller is not rendered again when it changes. */
export function useTranscriptHistory(
  actions: HistoryActions,
  sessionId: string | undefined,
  isRemote = false,
): TranscriptHistory {
  // After a hand-off the same sequences may stand for other entries, so nothing that was read is kept.
  // oxlint-disable-next-line react/exhaustive-deps
  const history = useMemo(() => new TranscriptHistory(sessionId), [sessionId, isRemote]);
  useEffect(() => history.connect(actions), [history, actions]);
  return history;
}

/** Renders again only when the selected value changes: select an entry or a primitive, not a new object. */
export const useHistorySelector = <Value>(
  history: TranscriptHistory,
  select: (snapshot: HistorySnapshot) => Value,
): Value => useSyncExternalStore(history.subscribe, () => select(history.getSnapshot()));
