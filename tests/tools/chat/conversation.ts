/*
 * Sends messages to one workbench session and reports when its work is over. Change notices from
 * the workbench drive both halves: they start the reading of a new turn's stream, whose events go
 * to the callback, and they wake the loop that waits for the session to come to rest.
 */
import { randomUUID } from "node:crypto";
import type { WorkbenchStreamEvent } from "../../../src/main/workbench/engine/eventStream.ts";
import { createSerialQueue } from "../../../src/shared/async/serialQueue.ts";
import {
  TRANSIENT_WORKBENCH_SESSION_STATES,
  type StoredWorkbenchSession,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { CHAT_BOOKMARK, type ChatHost } from "./chatHost.ts";

/** One workbench session, as the terminal follows it. It is stored from its first message on. */
export class Conversation {
  readonly #host: ChatHost;
  readonly #id: string;
  readonly #submissions = createSerialQueue();
  #stream: AsyncIterable<WorkbenchStreamEvent> | undefined;
  #reading: Promise<void> | undefined;
  /**
   * Replaced at each change, so every promise stands for the next change only.
   */
  #changed = Promise.withResolvers<void>();
  stored: StoredWorkbenchSession | undefined;
  isWorking = false;

  constructor(
    host: ChatHost,
    stored: StoredWorkbenchSession | undefined,
    show: (event: WorkbenchStreamEvent) => void,
  ) {
    this.#host = host;
    this.#id = stored?.id ?? randomUUID();
    this.stored = stored;
    const read = async (stream: AsyncIterable<WorkbenchStreamEvent>) => {
      this.#stream = stream;
      for await (const event of stream) show(event);
    };
    host.workbench.subscribeChanges(({ sessionId, sessionState }) => {
      if (sessionId !== this.#id) return;
      this.#changed.resolve();
      this.#changed = Promise.withResolvers();
      // Each turn has a stream of its own.
      const stream = sessionState === "running" ? host.workbench.stream(sessionId) : this.#stream;
      // A running session may report several changes in one turn. Comparing the streams keeps the
      // same one from being read twice.
      if (stream && stream !== this.#stream) this.#reading = read(stream);
    });
  }

  /** Resolves when the agent has nothing left to do. A message to a working agent steers its turn. */
  async say(prompt: string): Promise<void> {
    try {
      // Queued, so that a second message waits until the first has created the session. Side by
      // side, both could find no session and try to begin it.
      await this.#submissions(() => this.#submit(prompt));
      await this.#untilIdle();
    } finally {
      this.isWorking = false;
    }
  }

  async #submit(prompt: string): Promise<void> {
    const { workbench, access, model, directory } = this.#host;
    const { workspaceId } = access.owner;
    // Read before the flag is set: the first message has no delivery, one sent during the turn
    // steers it.
    const delivery = this.isWorking ? "steer" : undefined;
    this.isWorking = true;
    const exists = (await workbench.listSessions(workspaceId, this.#id)).length > 0;
    const id = exists ? { resumeSessionId: this.#id } : { sessionId: this.#id };
    this.stored = await workbench.createSession({
      workspaceId,
      directory,
      directoryBookmark: CHAT_BOOKMARK,
      prompt,
      userText: prompt,
      model,
      delivery,
      ...id,
    });
  }

  async #untilIdle(): Promise<void> {
    for (;;) {
      await this.#reading;
      // Taken before the session is loaded. A change that arrives during the load resolves this
      // promise, and the loop looks again; taken afterwards, that change would be missed and the
      // wait might not end.
      const changed = this.#changed.promise;
      this.stored = await this.#host.workbench.getSession(this.#id);
      const isDone =
        !TRANSIENT_WORKBENCH_SESSION_STATES.has(this.stored.state) && !this.stored.queuedMessages;
      if (isDone) return;
      await changed;
    }
  }

  decide(requestId: string, optionId: string): Promise<void> {
    return this.#host.workbench.resolvePermission({ sessionId: this.#id, requestId, optionId });
  }

  stop(): Promise<void> {
    return this.#host.workbench.stop(this.#id);
  }
}
