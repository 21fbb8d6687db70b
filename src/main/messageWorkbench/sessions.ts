/*
 * Wraps the host's sessions for the code that answers messages: it looks them up, waits for them
 * to change, stages files and maps their states to those of a message's execution. Host change
 * events and a timer both end a wait, and the waits under way are the shared state. A wait says
 * nothing about what changed, so callers look the session up again afterwards, as `waitForTurn`
 * does in its loop.
 */
import type { MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { codeOf } from "./failures.ts";
import type { KeptAttachment, MessageWorkbenchSetup } from "./ports.ts";

const POLL_MS = 2000;
export const SESSION_NOT_FOUND = "WORKBENCH_SESSION_NOT_FOUND";

const SETTLED_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
]);
export const isSettledSession = ({ state }: Pick<StoredWorkbenchSession, "state">): boolean =>
  SETTLED_STATES.has(state);

const WAITING_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "waiting_input",
  // Its model was away, and nothing goes on by itself.
  "waiting_external",
  "paused",
  "blocked",
  "restored",
  "usage_limited",
  "budget_limited",
]);

/**
 * Whatever is in neither set counts as running. A state added to the settled ones needs its own
 * case here, or its execution would never appear settled.
 */
export function executionState(state: WorkbenchSessionState): MessageExecutionState {
  if (state === "completed" || state === "cancelled" || state === "failed") return state;
  if (state === "completed_degraded") return "completed";
  return WAITING_STATES.has(state) ? "waiting_input" : "running";
}

interface SessionPlace {
  readonly workspaceId: string;
  readonly directory: string;
  readonly directoryBookmark: string;
}

/** The conversations in which messages are answered. */
export class MessageSessions {
  readonly #host: MessageWorkbenchSetup["host"];
  readonly #waiting = new Set<{ readonly sessionId: string; readonly proceed: () => void }>();

  constructor(host: MessageWorkbenchSetup["host"]) {
    this.#host = host;
    host.subscribeChanges(({ sessionId }) => this.wake(sessionId));
  }

  async find(sessionId: string): Promise<StoredWorkbenchSession | undefined> {
    return this.#host.getSession(sessionId).catch((failure: unknown) => {
      // Only a missing session becomes undefined; other failures reach the caller, so that an
      // unreadable session isn't taken for a new one.
      if (codeOf(failure).startsWith(SESSION_NOT_FOUND)) return undefined;
      throw failure;
    });
  }

  /** Settles once the conversation may have changed. */
  async nextChange(sessionId: string): Promise<void> {
    const { promise, resolve: proceed } = Promise.withResolvers<void>();
    // The timer covers a change that came before the wait was entered, which costs at most about
    // two seconds. Unreferenced, it doesn't keep the process alive.
    const timer = setTimeout(proceed, POLL_MS).unref();
    const waiting = { sessionId, proceed };
    this.#waiting.add(waiting);
    await promise;
    clearTimeout(timer);
    this.#waiting.delete(waiting);
  }

  wake(sessionId: string): void {
    // Resolving removes nothing yet: each waiter takes itself out after its `await`, so the set
    // stays unchanged during this loop.
    for (const waiting of this.#waiting) if (waiting.sessionId === sessionId) waiting.proceed();
  }

  /** Gives the ids under which the files go along with the next message. */
  async stage(place: SessionPlace, attachments: readonly KeptAttachment[]): Promise<string[]> {
    // Without files the host isn't called at all.
    if (attachments.length === 0) return [];
    const staged = await this.#host.stageAttachments({
      ...place,
      files: attachments.map(({ fileName, mediaType, base64 }) => ({
        name: fileName,
        mediaType,
        bytes: new Uint8Array(Buffer.from(base64, "base64")),
      })),
    });
    return staged.map(({ id }) => id);
  }
}
