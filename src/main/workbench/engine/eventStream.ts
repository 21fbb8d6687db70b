/*
 * Hands the events of one session's turn from a pushing producer to pulling readers. A push
 * settles the longest-waiting read if there is one and otherwise joins a bounded queue; a read
 * takes from the queue first and otherwise waits. The queue and the list of waiting reads are
 * therefore never both filled. Closing ends the waiting reads and leaves the queue to be drained.
 */
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import type { PromptTurnResult } from "../../agentRuntime/agentSession.ts";
import type { SessionUpdate } from "../../agentRuntime/sessionUpdate.ts";
import type { Message } from "../records/recording.ts";

export interface TurnFinished {
  readonly exitCode: 0 | 1 | 130;
  readonly stopReason: PromptTurnResult["stopReason"] | "error";
  readonly message: string;
}

/**
 * `Exclude` takes out the runtime's variants of these kinds, because the members below declare
 * them again in the shape that readers get.
 */
export type TurnEvent =
  | Exclude<SessionUpdate, { readonly kind: Message["kind"] | "permission-request" | "permission-resolved" }>
  | Message
  | { readonly kind: "permission-request"; readonly request: WorkbenchPermissionRequest }
  | { readonly kind: "permission-resolved"; readonly requestId: string; readonly optionId?: string }
  | { readonly kind: "status"; readonly state: WorkbenchSessionState; readonly message: string }
  | ({ readonly kind: "finished" } & TurnFinished);

export type WorkbenchStreamEvent = TurnEvent & { readonly sessionId: string };

const MAX_QUEUED_EVENTS = 1000;

type Read = IteratorResult<WorkbenchStreamEvent, undefined>;

/** The live events of one turn. Each goes to exactly one read; without a reader the oldest are dropped. */
export class EventStream implements AsyncIterable<WorkbenchStreamEvent> {
  readonly #sessionId: string;
  readonly #queued: WorkbenchStreamEvent[] = [];
  readonly #waiting: ((read: Read) => void)[] = [];
  #ended = false;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  push(event: TurnEvent): void {
    if (this.#ended) return;
    const value = { ...event, sessionId: this.#sessionId };
    const reader = this.#waiting.shift();
    if (reader) return reader({ done: false, value });
    // With 1000 events queued, the next push drops event 1 and keeps events 2 to 1001, so memory
    // stays bounded when nobody reads.
    if (this.#queued.length >= MAX_QUEUED_EVENTS) this.#queued.shift();
    this.#queued.push(value);
  }

  /** Queued events are still delivered. */
  close(): void {
    this.#ended = true;
    // `splice(0)` empties the list as it is walked, so a second `close` finds no reader to settle
    // again.
    for (const reader of this.#waiting.splice(0)) reader({ done: true, value: undefined });
  }

  [Symbol.asyncIterator](): AsyncIterator<WorkbenchStreamEvent, undefined> {
    // There is no `return` method, so leaving a `for await` early doesn't close the stream; a
    // later loop goes on with what is queued.
    return { next: () => this.#read() };
  }

  #read(): Promise<Read> {
    const value = this.#queued.shift();
    // The queue comes before the `#ended` test; the other way round, `close` would discard events
    // not yet read.
    if (value) return Promise.resolve({ done: false, value });
    if (this.#ended) return Promise.resolve({ done: true, value: undefined });
    return new Promise((resolve) => this.#waiting.push(resolve));
  }
}
