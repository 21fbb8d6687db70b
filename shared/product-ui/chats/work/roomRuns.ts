import { isSettledExecution, NO_ANSWER } from "@corvane/client-sdk/groupChats/executions.ts";
import { SnapshotRefresher } from "@corvane/client-sdk/groupChats/snapshotRefresher.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  MessageExecutionCommand,
  MessageExecutionView,
} from "../../../../src/shared/groupChats/executions.ts";
import { openQuestion } from "../../workbench/conversation/openQuestion.ts";

const RUNNING_MS = 400;
const IDLE_MS = 15_000;
/** Agents write faster than anybody reads. */
const MIN_PAUSE_MS = 200;

type Command = Exclude<MessageExecutionCommand, { readonly action: "list" }>;
/** Without the message, which the run knows. */
export type RunCommand = Command extends infer Each
  ? Each extends { readonly sourceMessageId: string }
    ? Omit<Each, "sourceMessageId">
    : never
  : never;

/** A run that the composer answers or stops. */
export interface SteeredRun {
  readonly sourceMessageId: string;
  readonly asks: boolean;
  /** Who asks, when the run has told. */
  readonly name: string | undefined;
}

export interface RoomRunsOptions {
  readonly viewerId: string;
  readonly execute: (command: MessageExecutionCommand) => Promise<unknown>;
  readonly onCompleted: () => void;
}

const isSame = (one: MessageExecutionView, other: MessageExecutionView): boolean =>
  isSettledExecution(one.state) &&
  one.revision === other.revision &&
  one.state === other.state &&
  one.recoverable === other.recoverable &&
  JSON.stringify(one.memoryOffers) === JSON.stringify(other.memoryOffers);

/** It stands there for the room alone, also while it is being written. */
const isNoAnswer = (entry: StructuredHistoryEntry): boolean =>
  entry.kind === "agent-message" &&
  (entry.text.includes(NO_ANSWER) ||
    (entry.messagePhase === "candidate" && NO_ANSWER.startsWith(entry.text)));

/** The message itself stands above, with what it was told about the chat. */
export const stepsOf = ({
  history,
  observerExecution,
}: MessageExecutionView): readonly StructuredHistoryEntry[] =>
  (history ?? observerExecution?.entries ?? []).filter(
    (entry) => entry.kind !== "user-message" && !isNoAnswer(entry),
  );

const ENDED = /^(?:completed|completed_degraded|cancelled|failed)$/;

function findSteered(active: readonly MessageExecutionView[], viewerId: string): SteeredRun | undefined {
  const own = active.filter(
    ({ actorId, session }) => actorId === viewerId && session && !ENDED.test(session.state),
  );
  const asking = own.filter(
    ({ session, permissions }) => session?.state === "waiting_input" && !permissions?.length,
  );
  const [only, ...others] = asking.length > 0 ? asking : own;
  if (!only || others.length > 0) return undefined;
  const question = openQuestion({ entries: stepsOf(only), hasMoreAfter: false });
  return {
    sourceMessageId: only.sourceMessageId,
    asks: asking.length > 0,
    name: asking.length > 0 ? question?.actor?.name : undefined,
  };
}

/** The runs that a room's messages have started. Those that haven't changed keep their identity. */
export class RoomRuns {
  readonly #options: RoomRunsOptions;
  readonly #refresher: SnapshotRefresher<readonly MessageExecutionView[]>;
  readonly #listeners = new Set<() => void>();
  #views: ReadonlyMap<string, MessageExecutionView> = new Map();
  #active: readonly MessageExecutionView[] = [];
  #steered: SteeredRun | undefined;
  #readAt = -Infinity;
  #nextRead: ReturnType<typeof setTimeout> | undefined;

  constructor(options: RoomRunsOptions) {
    this.#options = options;
    this.#refresher = new SnapshotRefresher({
      load: async () => {
        this.#readAt = performance.now();
        const result = (await options.execute({ action: "list" })) as {
          readonly executions?: readonly MessageExecutionView[];
        };
        return result.executions ?? [];
      },
      apply: (views) => this.#apply(views),
      visible: () => document.visibilityState === "visible",
      active: () => this.#active.length > 0,
      fallbackMs: RUNNING_MS,
      idleMs: IDLE_MS,
    });
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  find(messageId: string): MessageExecutionView | undefined {
    return this.#views.get(messageId);
  }

  readonly active = (): readonly MessageExecutionView[] => this.#active;

  /** The only run of the viewer's that waits for an answer or, while none does, the only one at work. */
  readonly steered = (): SteeredRun | undefined => this.#steered;

  readonly invalidate = (): void => this.#refresher.invalidate();

  /** Shows at once what an agent of the room writes on this computer. */
  readonly noteWork = (sessionId: string): void => {
    const { viewerId } = this.#options;
    // A run that is only beginning has not told its conversation yet.
    const isOfRoom = this.#active.some(
      ({ actorId, session }) => actorId === viewerId && (!session || session.id === sessionId),
    );
    if (!isOfRoom) return;
    this.#nextRead ??= setTimeout(
      () => {
        this.#nextRead = undefined;
        this.#refresher.invalidate();
      },
      this.#readAt + MIN_PAUSE_MS - performance.now(),
    );
  };

  /** Follows the room until the returned function is called, any number of times. */
  start(): () => void {
    const refresher = this.#refresher;
    const onVisibility = () => refresher.visibility();
    document.addEventListener("visibilitychange", onVisibility);
    refresher.start();
    return () => {
      document.removeEventListener("visibilitychange", onVisibility);
      clearTimeout(this.#nextRead);
      this.#nextRead = undefined;
      refresher.stop();
    };
  }

  async command(sourceMessageId: string, command: RunCommand): Promise<unknown> {
    const result = await this.#options.execute({ ...command, sourceMessageId } as MessageExecutionCommand);
    await this.#refresher.refresh().catch(() => undefined);
    return result;
  }

  /** A finished run with its steps, which lists leave out. */
  async show(sourceMessageId: string): Promise<MessageExecutionView | undefined> {
    const result = await this.#options.execute({ action: "show", sourceMessageId });
    return (result as { readonly execution?: MessageExecutionView }).execution;
  }

  #apply(views: readonly MessageExecutionView[]): void {
    const previous = this.#views;
    const next = new Map(
      views.map((view) => {
        const known = previous.get(view.sourceMessageId);
        return [view.sourceMessageId, known && isSame(known, view) ? known : view];
      }),
    );
    const isUnchanged =
      next.size === previous.size &&
      next.values().every((view) => previous.get(view.sourceMessageId) === view);
    if (isUnchanged) return;
    const hasCompleted = next
      .values()
      .some(
        ({ sourceMessageId, state }) =>
          state === "completed" && previous.get(sourceMessageId)?.state !== "completed",
      );
    this.#views = next;
    this.#active = [...next.values()].filter(({ state }) => !isSettledExecution(state));
    const steered = findSteered(this.#active, this.#options.viewerId);
    if (JSON.stringify(steered) !== JSON.stringify(this.#steered)) this.#steered = steered;
    for (const listener of this.#listeners) listener();
    if (hasCompleted) this.#options.onCompleted();
  }
}
