/*
 * Passes session changes and streamed history entries to two separate sets of listeners, and tells
 * by comparison whether a session's summary has changed. ChangeFeed builds each notification from
 * a session head and delivers it synchronously, before the publishing call returns. History deltas
 * first lose the source paths of their attachments and then go through a projection. The
 * comparison publishes nothing itself; its result is for the caller to act on.
 */
import { isDeepStrictEqual } from "node:util";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import {
  projectWorkbenchHistoryDeltaNotification,
  type WorkbenchChangeArea,
  type WorkbenchChangeNotification,
  type WorkbenchHistoryDeltaNotification,
  type WorkbenchMemoryConsolidationNotice,
  type WorkbenchStreamedHistoryEntry,
} from "../../../shared/workbench/notifications.ts";
import type { SessionHead } from "./liveSession.ts";

/** `projectLink` and `queuedMessages` are compared by identity. */
const SUMMARY_FIELDS = [
  "state",
  "title",
  "titleStatus",
  "prompt",
  "desensitizationEnabled",
  "directory",
  "directoryBookmark",
  "directoryBinding",
  "projectLink",
  "agenticSessionId",
  "approvalPolicy",
  "queuedMessages",
  "reasoningEffort",
  "protocolSource",
  "schemaVersion",
] as const;

/**
 * Compares provider and model alone, so a difference in other settings does not count. Two missing
 * selections are equal, while a missing one differs from a named one.
 */
export const sameWorkbenchModel = (
  a: WorkbenchModelSelection | undefined,
  b: WorkbenchModelSelection | undefined,
): boolean => a?.provider === b?.provider && a?.model === b?.model;

/**
 * The model and the context usage are compared by content, since equal values may sit in different
 * objects. A newer updatedAt alone is no change, as it is not among the fields.
 */
export const hasSessionSummaryChanged = (previous: SessionHead, next: SessionHead): boolean =>
  SUMMARY_FIELDS.some((field) => previous[field] !== next[field]) ||
  !sameWorkbenchModel(previous.model, next.model) ||
  !isDeepStrictEqual(previous.contextUsage, next.contextUsage);

export type Listener<Notification> = (notification: Notification) => void;

function deliver<Notification>(
  listeners: ReadonlySet<Listener<Notification>>,
  notification: Notification,
): void {
  // The set is walked live: a listener may unsubscribe during delivery, and one added meanwhile is
  // still reached.
  for (const listener of listeners) {
    // The try is inside the loop, so the listeners after a failing one still get the notification.
    try {
      listener(notification);
    } catch {
      // A listener must never break the session state machine.
    }
  }
}

/**
 * A function subscribed twice is held once, so it hears each notification once, and either
 * returned function removes it. Calling that function again does nothing.
 */
function subscribe<Notification>(
  listeners: Set<Listener<Notification>>,
  listener: Listener<Notification>,
): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function changeOf(session: SessionHead, areas: readonly WorkbenchChangeArea[], historyRevision?: number) {
  const {
    workspaceId,
    ownerScope,
    id: sessionId,
    state: sessionState,
    updatedAt: sessionUpdatedAt,
  } = session;
  return present({
    workspaceId,
    ownerScope,
    sessionId,
    areas,
    sessionState,
    sessionUpdatedAt,
    historyRevision,
  });
}

/** The bridge drops a delta whose attachments name their source. */
function withoutSourcePaths(delta: WorkbenchHistoryDeltaNotification): WorkbenchHistoryDeltaNotification {
  const { entry } = delta;
  // A delta with nothing to strip is returned as it is, without a copy.
  if (!("attachments" in entry) || !entry.attachments?.some(({ sourcePath }) => sourcePath !== undefined))
    return delta;
  // Builds new attachments and a new entry, because the caller still holds the original and its
  // source paths. An attachment with id f and sourcePath out/a.txt goes out with its id and
  // without the path.
  const attachments = entry.attachments.map(({ sourcePath: _sourcePath, ...attachment }) => attachment);
  return { ...delta, entry: { ...entry, attachments } };
}

/** Notifies listeners of changes. Session records are never sent: pages refetch them. */
export class ChangeFeed {
  readonly #changeListeners = new Set<Listener<WorkbenchChangeNotification>>();
  readonly #historyDeltaListeners = new Set<Listener<WorkbenchHistoryDeltaNotification>>();

  subscribeChanges(listener: Listener<WorkbenchChangeNotification>): () => void {
    return subscribe(this.#changeListeners, listener);
  }

  subscribeHistoryDeltas(listener: Listener<WorkbenchHistoryDeltaNotification>): () => void {
    return subscribe(this.#historyDeltaListeners, listener);
  }

  publishChange(session: SessionHead, areas: readonly WorkbenchChangeArea[], historyRevision?: number): void {
    deliver(this.#changeListeners, changeOf(session, areas, historyRevision));
  }

  publishMemoryConsolidation(
    session: SessionHead,
    memoryConsolidation: WorkbenchMemoryConsolidationNotice,
  ): void {
    // Travels as an ordinary change of the session area with the notice added, so subscribers to
    // changes need no further subscription.
    deliver(this.#changeListeners, { ...changeOf(session, ["session"]), memoryConsolidation });
  }

  publishHistoryDelta(
    session: SessionHead,
    historyRevision: number,
    entry: WorkbenchStreamedHistoryEntry,
  ): void {
    const { workspaceId, ownerScope, id: sessionId } = session;
    const delta = present({ workspaceId, ownerScope, sessionId, historyRevision, entry });
    deliver(this.#historyDeltaListeners, projectWorkbenchHistoryDeltaNotification(withoutSourcePaths(delta)));
  }
}
