import { randomUUID } from "node:crypto";
import type { AcpStdioSession } from "../../../src/host/acp/session.ts";
import type { SessionUpdate } from "../../../src/main/agentRuntime/sessionUpdate.ts";
import type { StructuredHistoryEntry } from "../../../src/shared/workbench/history.ts";
import {
  SESSION_SCHEMA_VERSION,
  type StoredWorkbenchSession,
} from "../../../src/shared/workbench/sessions.ts";
import { createSerialQueue } from "../../../src/shared/async/serialQueue.ts";
import type { ChatHost } from "./chatHost.ts";

type Entry = StructuredHistoryEntry;
type Numbered<Each> = Each extends Entry ? Omit<Each, "sequence" | "at"> : never;
type NewEntry = Numbered<Entry>;

export function newConversation({ access }: ChatHost, directory: string): StoredWorkbenchSession {
  return {
    schemaVersion: SESSION_SCHEMA_VERSION,
    protocolSource: "acp",
    id: randomUUID(),
    mcpServerIds: [],
    executionLocation: "local",
    workspaceId: access.owner.workspaceId,
    ownerScope: access.owner,
    directory,
    directoryBookmark: "",
    directoryBinding: "project",
    prompt: "",
    approvalPolicy: "on-request",
    state: "restored",
    createdAt: Date.now(),
    updatedAt: Date.now(),
    history: [],
  };
}

/** What the conversation keeps of an update; texts come in pieces. */
function entryOf(update: SessionUpdate): NewEntry | undefined {
  const { kind } = update;
  if (kind === "agent-message" || kind === "thought") return { kind, text: update.text };
  if (kind === "tool-call" || kind === "tool-call-update") return { kind: "tool", toolCall: update.toolCall };
  return kind === "plan" ? { kind, entries: update.entries } : undefined;
}

/** The entry with what was there of it before, or nothing when it begins something new. */
function continued(entry: NewEntry, last: Entry): Entry | undefined {
  const { sequence, at } = last;
  if (entry.kind === "tool" && last.kind === "tool" && entry.toolCall.id === last.toolCall.id) {
    return { ...entry, sequence, at };
  }
  const isString = entry.kind === "agent-message" || entry.kind === "thought";
  if (!isString || last.kind !== entry.kind) return undefined;
  return { ...last, text: last.text + entry.text };
}

/** One conversation with the agent. It is remembered from its first message on. */
export class Conversation {
  readonly #host: ChatHost;
  readonly #show: (update: SessionUpdate) => void;
  readonly #serialized = createSerialQueue();
  #stored: StoredWorkbenchSession;
  #session: AcpStdioSession | undefined;
  #heard = 0;
  #hearing = Promise.withResolvers<void>();
  #isStopped = false;
  isWorking = false;

  constructor(host: ChatHost, stored: StoredWorkbenchSession, show: (update: SessionUpdate) => void) {
    this.#host = host;
    this.#stored = stored;
    this.#show = show;
  }

  get stored(): StoredWorkbenchSession {
    return this.#stored;
  }

  #change(changes: Partial<StoredWorkbenchSession>): void {
    this.#stored = { ...this.#stored, ...changes, updatedAt: Date.now() };
  }

  #record(entry: NewEntry, at = Date.now()): void {
    const { history } = this.#stored;
    const candidates = entry.kind === "tool" ? history : history.slice(-1);
    const last = candidates.findLast((each) => continued(entry, each));
    const whole = last && continued(entry, last);
    if (whole) return this.#change({ history: history.with(history.indexOf(last), whole) });
    const added = { ...entry, sequence: history.length + 1, at } as Entry;
    this.#change({ history: [...history, added] });
  }

  /** Settles at the end of the turn. What is said to a working agent goes into its turn, if it still can. */
  async say(text: string): Promise<void> {
    if (this.isWorking && this.#session) {
      // The agent must not seem to have heard it before it was said: its memory would be taken for a stale one.
      const at = Date.now();
      const { steeringDeferred } = await this.#session.prompt(text, { delivery: "steer" });
      if (!steeringDeferred) return this.#record({ kind: "user-message", text }, at);
    }
    await this.#serialized(() => this.#turn(text));
  }

  async #turn(text: string): Promise<void> {
    this.isWorking = true;
    this.#isStopped = false;
    try {
      const session = (this.#session ??= await this.#open());
      if (this.#isStopped) return;
      this.#record({ kind: "user-message", text });
      this.#change({ prompt: text, state: "running" });
      await this.#host.store.save(this.#stored);
      const { updatesThrough, stopReason } = await session.prompt(text, {
        requesterContext: this.#host.requester,
      });
      while (this.#heard < updatesThrough) await this.#hearing.promise;
      this.#change({ state: stopReason === "cancelled" ? "cancelled" : "completed" });
    } catch (failure) {
      this.#change({ state: "failed" });
      throw failure;
    } finally {
      this.isWorking = false;
      if (this.#stored.history.length) await this.#host.store.save(this.#stored);
    }
  }

  async #open(): Promise<AcpStdioSession> {
    const { port, access, model } = this.#host;
    const { history, directory } = this.#stored;
    const loadSessionId = history.length ? await port.restoreSessionContext(this.#stored) : undefined;
    const verifiedCli = await port.detect();
    if (verifiedCli.kind !== "ready") throw new Error(verifiedCli.message);
    const { workspaceId } = access.owner;
    const session = await port.open({ verifiedCli, cwd: directory, workspaceId, model, loadSessionId });
    this.#change({ agenticSessionId: session.sessionId });
    this.#heard = 0;
    void this.#listen(session);
    return session;
  }

  async #listen(session: AcpStdioSession): Promise<void> {
    for await (const update of session.events) {
      const entry = entryOf(update);
      if (entry) this.#record(entry);
      this.#show(update);
      this.#heard += 1;
      this.#hearing.resolve();
      this.#hearing = Promise.withResolvers();
    }
    // The next message opens it again.
    this.#session = undefined;
  }

  async decide(requestId: string, optionId: string): Promise<void> {
    await this.#session?.resolvePermission(requestId, optionId);
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.#session?.cancel();
  }

  async close(): Promise<void> {
    await this.#session?.close();
  }
}
