/*
 * Turns a room's message records into the views shown for them. `list` collects memory offers
 * first, then handles the records side by side: a queued one is marked from the list alone, a
 * settled one needs no read of its turn, and an unsettled one goes to `#showLive`. That method
 * reads the local turn if the owner has a binding for the message, and otherwise falls back on
 * `show`, which reads the published snapshot through the transport. Showing a live turn can also
 * schedule its publishing, so listing isn't purely a read. The state kept here is the map of
 * snapshot reads.
 */
import {
  isSettledExecution,
  parseGroupChatObserverExecution,
  type MessageExecutionRecord,
} from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { executionView, type MessageExecutionView } from "../../../shared/groupChats/executions.ts";
import { isSettledSession, type MessageSessions } from "../sessions.ts";
import type { RoomJournal } from "./journal.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";
import type { TurnPublisher } from "./publishing.ts";
import { compactHistory, readSnapshot, snapshotSession } from "./snapshots.ts";
import { canRecover, type RoomStarts } from "./starting.ts";

/**
 * The bound holds for the whole instance, not for each room.
 */
const MAX_SNAPSHOTS_KEPT = 32;

/** Shows a room the work that its messages have started. */
export class RoomViews {
  readonly #setup: RoomWorkbenchSetup;
  readonly #journal: RoomJournal;
  readonly #sessions: MessageSessions;
  readonly #publisher: TurnPublisher;
  readonly #starts: RoomStarts;
  readonly #snapshots = new Map<string, Promise<MessageExecutionRecord>>();

  constructor(
    setup: RoomWorkbenchSetup,
    journal: RoomJournal,
    sessions: MessageSessions,
    publisher: TurnPublisher,
    starts: RoomStarts,
  ) {
    this.#setup = setup;
    this.#journal = journal;
    this.#sessions = sessions;
    this.#publisher = publisher;
    this.#starts = starts;
  }

  /** Costs nothing for the finished ones, of which there may be hundreds. */
  async list(
    owner: WorkbenchOwnerScope,
    roomId: string,
    records: readonly MessageExecutionRecord[],
  ): Promise<readonly MessageExecutionView[]> {
    // Only the conversation's last turn can be run again. What has answered a question belongs to an earlier one.
    const latestOwn = records.find(
      ({ actorId, state }) => actorId === owner.actorId && state !== "continued",
    );
    const offers = await this.#memoryOffers(owner, records);
    return Promise.all(
      records.map(async (record, index) => {
        const base = present({
          ...executionView(record),
          memoryOffers: offers.get(record.sourceMessageId),
        });
        // Those under way come first, in the order of their messages.
        const isQueued =
          record.state === "starting" &&
          record.revision === 0 &&
          records
            .slice(0, index)
            .some(({ actorId, state }) => actorId === record.actorId && !isSettledExecution(state));
        // If a sender's records are "running" and then "starting" at revision 0, the second is
        // queued. Behind another sender's running record it isn't, as the actors differ.
        if (isQueued) return { ...base, isQueued };
        // This has to come before the settled check: a message in the journal's queue shows as
        // starting even while its record still says "failed".
        if (record.actorId === owner.actorId && this.#journal.queued.has(record.sourceMessageId))
          return { ...base, state: "starting" };
        if (!isSettledExecution(record.state)) return this.#showLive(owner, roomId, record);
        // Compared by identity, so an older failed record gets no offer once a later one of the
        // same owner stands before it in the list.
        const mayRecover = record === latestOwn && record.state === "failed";
        return mayRecover ? { ...base, recoverable: await this.#isRecoverable(owner, roomId, record) } : base;
      }),
    );
  }

  /** By message. They come from turns that have ended since the application started. */
  async #memoryOffers(owner: WorkbenchOwnerScope, records: readonly MessageExecutionRecord[]) {
    // Several messages may share one conversation, and the set has each asked just once. A message
    // without a binding adds nothing, as `flatMap` drops the empty array.
    const sessionIds = new Set(
      records.flatMap(({ actorId, state, sourceMessageId }) =>
        actorId === owner.actorId && isSettledExecution(state)
          ? (this.#journal.bindings.get(sourceMessageId)?.sessionId ?? [])
          : [],
      ),
    );
    // A conversation whose offers can't be read counts as having none, so the list still appears.
    const offers = await Promise.all(
      Array.from(sessionIds, (id) => this.#setup.host.memoryOffers(id).catch(() => [])),
    );
    // An offer for "m1:answer:2" is filed under "m1", the key that `list` looks up. One without a
    // message id lands under the empty string.
    return Map.groupBy(offers.flat(), ({ messageId = "" }) => messageId.split(":answer:")[0] ?? "");
  }

  async #showLive(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
  ): Promise<MessageExecutionView> {
    const { sourceMessageId, actorId } = record;
    const base = executionView(record);
    const binding =
      actorId === owner.actorId ? await this.#journal.find(owner, roomId, sourceMessageId) : undefined;
    if (!binding) {
      const shown = record.revision === 0 ? base : await this.show(owner, roomId, record);
      // Only the computer where the sender has asked can go on with the conversation.
      return present({ ...shown, session: undefined });
    }
    // Checked before the turn is read, because until it has begun the conversation may still show
    // the state of an earlier turn.
    if (this.#starts.isBeginning(binding)) return { ...base, state: "starting" };
    const turn = await this.#publisher.readTurn(binding);
    if (!turn.session) return base;
    if (turn.isCutOff) return { ...base, state: "starting" };
    // Once the turn has ended, the conversation may have gone on, and its open permissions would
    // belong to a later message.
    const permissions = binding.ended ? [] : await this.#setup.host.pendingPermissions(binding.sessionId);
    // The record is still unsettled although the conversation has come to rest, so publishing is
    // prompted from here.
    if (!binding.ended && isSettledSession(turn.session)) this.#publisher.schedule(binding);
    return present({
      ...base,
      session: snapshotSession(turn.session, turn.state, []),
      history: compactHistory(turn.history),
      deliveryError: binding.deliveryError,
      permissions,
    });
  }

  /** A finished run, or one on another desktop. Its snapshot is read once for each revision. */
  async show(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
  ): Promise<MessageExecutionView> {
    const { sourceMessageId, revision } = record;
    // A new revision makes a new key, so a kept snapshot is never shown for a later state of the
    // record.
    const key = `${owner.actorId}:${sourceMessageId}:${revision}`;
    // The promise itself is kept, so calls that arrive during a read share it.
    const reading = this.#snapshots.get(key) ?? this.#setup.transport.read(owner, roomId, sourceMessageId);
    // Setting the key anew moves it to the end, which makes the map's insertion order the order of
    // last use. With 32 kept, a new key makes 33, and the first, longest unused, goes.
    this.#snapshots.delete(key);
    this.#snapshots.set(key, reading);
    const [oldest] = this.#snapshots.keys();
    if (this.#snapshots.size > MAX_SNAPSHOTS_KEPT && oldest !== undefined) this.#snapshots.delete(oldest);
    const { snapshot } = await reading.catch((failure: unknown) => {
      // Otherwise the rejected promise would answer later calls for this revision too.
      this.#snapshots.delete(key);
      throw failure;
    });
    const base = executionView(record);
    if (record.actorId !== owner.actorId)
      return present({ ...base, observerExecution: parseGroupChatObserverExecution(snapshot) });
    // Spread last, the snapshot's fields win over the record's.
    return present({ ...base, ...readSnapshot(snapshot) });
  }

  async #isRecoverable(
    owner: WorkbenchOwnerScope,
    roomId: string,
    { sourceMessageId }: Pick<MessageExecutionRecord, "sourceMessageId">,
  ): Promise<boolean> {
    // While a start is under way in the room, running an earlier turn again isn't offered.
    if (this.#starts.isStarting(owner, roomId)) return false;
    const binding = await this.#journal.find(owner, roomId, sourceMessageId);
    if (binding?.state !== "failed") return false;
    return canRecover(binding, await this.#sessions.find(binding.sessionId).catch(() => undefined));
  }
}
