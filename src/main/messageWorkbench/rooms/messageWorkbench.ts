import type { MessageExecutionRecord } from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { MessageExecutionCommand, MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import { MessageSessions, SESSION_NOT_FOUND } from "../sessions.ts";
import { isActiveBinding, placeOf, type MessageJob } from "./binding.ts";
import { RoomJournal } from "./journal.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";
import { TurnPublisher } from "./publishing.ts";
import { RoomStarts } from "./starting.ts";
import { runTurnCommand } from "./commands.ts";
import { RoomViews } from "./views.ts";

const HEARTBEAT_MS = 30 * 60_000;

/**
 * Runs what messages ask of workers as turns of one local conversation for each room. A message is in a
 * journal from before its sender hears that it was sent until its answer has been delivered, so that a
 * restart or a lost connection only delays the answer, and so does another workspace before the turn has begun.
 */
export class DesktopMessageWorkbench {
  readonly #setup: RoomWorkbenchSetup;
  readonly #journal: RoomJournal;
  readonly #publisher: TurnPublisher;
  readonly #starts: RoomStarts;
  readonly #views: RoomViews;
  readonly #heartbeat: NodeJS.Timeout;

  constructor(setup: RoomWorkbenchSetup) {
    this.#setup = setup;
    const sessions = new MessageSessions(setup.host);
    this.#journal = new RoomJournal(setup);
    this.#publisher = new TurnPublisher(setup, this.#journal, sessions);
    this.#starts = new RoomStarts(setup, this.#journal, sessions, this.#publisher);
    this.#views = new RoomViews(setup, this.#journal, sessions, this.#publisher, this.#starts);
    setup.host.subscribeChanges(({ sessionId }) => this.#changed(sessionId));
    setup.host.subscribeHistoryDeltas(({ sessionId }) => this.#changed(sessionId));
    this.#heartbeat = setInterval(() => this.#reportAll(), HEARTBEAT_MS).unref();
  }

  /** Settles when the message is in the journal; its turn begins once the room's earlier ones have ended. */
  accept(job: MessageJob): Promise<void> {
    return this.#starts.accept(job);
  }

  /** Takes up what was left when the application ended or the owner went to another workspace. */
  resume(owner: WorkbenchOwnerScope): Promise<void> {
    return this.#starts.resume(owner);
  }

  /** A message may have been taken back, or stopped at another computer. */
  hear(event: EventEnvelopeV1): void {
    const { eventType } = event;
    const isCancelled =
      eventType === "GROUPCHAT_EXECUTION_UPDATED" && payloadString(event, "state") === "cancelled";
    if (!isCancelled && eventType !== "GROUPCHAT_MESSAGE_RECALLED") return;
    const ended = isCancelled
      ? this.#cancelled(payloadString(event, "sourceMessageId") ?? "")
      : this.#recalled(payloadString(event, "messageId") ?? "");
    ended.catch((failure: unknown) => this.#setup.report("MESSAGE_WORKBENCH_STOP_FAILED", failure));
  }

  /** An answer has no work of its own that would end with it. */
  async #recalled(messageId: string): Promise<void> {
    const { bindings } = this.#journal;
    const { asOwner, host } = this.#setup;
    const answered = bindings.get(bindings.get(messageId)?.answers ?? "");
    if (answered && isActiveBinding(answered) && !answered.ended)
      await asOwner(answered.owner, () => host.stop(answered.sessionId));
  }

  /** The next report would tell, too, but an agent that waits for its user makes none. */
  async #cancelled(sourceMessageId: string): Promise<void> {
    const job = this.#journal.queued.get(sourceMessageId);
    if (job) await this.#starts.forget(placeOf(job));
    const binding = this.#journal.bindings.get(sourceMessageId);
    if (!binding || !isActiveBinding(binding)) return;
    binding.snapshotHash = undefined;
    this.#publisher.schedule(binding);
  }

  dispose(): void {
    clearInterval(this.#heartbeat);
    this.#publisher.dispose();
  }

  #changed(sessionId: string): void {
    for (const binding of this.#journal.activeIn(sessionId)) {
      if (!binding.ended && !this.#starts.isBeginning(binding)) this.#publisher.schedule(binding);
    }
  }

  /** A run that is silent for long would be taken for one whose desktop is gone. */
  #reportAll(): void {
    for (const binding of this.#journal.bindings.values()) {
      if (!isActiveBinding(binding) || this.#starts.isBeginning(binding)) continue;
      binding.snapshotHash = undefined;
      this.#publisher.schedule(binding);
    }
  }

  views(
    owner: WorkbenchOwnerScope,
    roomId: string,
    records: readonly MessageExecutionRecord[],
  ): Promise<readonly MessageExecutionView[]> {
    return this.#views.list(owner, roomId, records);
  }

  /** The record is one of the owner's own, unless it is only shown. */
  async control(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
    command: Exclude<MessageExecutionCommand, { readonly action: "list" }>,
  ): Promise<Readonly<Record<string, unknown>>> {
    if (command.action === "show") return { execution: await this.#views.show(owner, roomId, record) };
    const { sourceMessageId } = record;
    const binding = await this.#journal.find(owner, roomId, sourceMessageId);
    if (command.action === "stop" && (!binding || this.#journal.queued.has(sourceMessageId))) {
      await this.#starts.withdraw(owner, roomId, record);
      return {};
    }
    if (!binding) throw new Error(SESSION_NOT_FOUND);
    this.#journal.approve(binding);
    if (command.action === "recover") {
      await this.#starts.recover(binding);
      return {};
    }
    const equipment = this.#starts.equipmentOf(binding);
    const result = await runTurnCommand(this.#setup.host, binding, command, equipment);
    if (isActiveBinding(binding)) this.#publisher.schedule(binding);
    return result;
  }
}
