import type { MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import type { WorkbenchDirectoryRequest } from "../../shared/workbench/inputs.ts";
import { invokeDesensitizationOperation } from "../desensitization/gateway.ts";
import { withoutWorkbenchAccess } from "../identity/ownerAccess.ts";
import type { WorkbenchRequest } from "../workbench/ports.ts";
import type { TurnEquipment } from "../workbench/run/recover.ts";
import { sameWorkbenchModel } from "../workbench/records/changeFeed.ts";
import { runWithWorkbenchUsageSource } from "../workbench/usageSource.ts";
import { onceConnected, onceRuntimeStarts, type IsAwaited } from "./connection.ts";
import { codeOf } from "./failures.ts";
import type { MessageWorkbenchSetup } from "./ports.ts";
import { executionState, isSettledSession, type MessageSessions } from "./sessions.ts";
import { isCutOff, isShuttingDown } from "./turns.ts";

/** Nothing goes on with such a turn, which an older version has left. */
const LOST_MODEL = "waiting_external";

/** What is stored of a message's turn, wherever the message came from. */
export interface MessageTurn {
  readonly owner: WorkbenchOwnerScope;
  /** Set once the conversation goes on though the answer has not been delivered yet. */
  ended?: { readonly state: MessageExecutionState; readonly throughSequence: number } | undefined;
  /** The turn could not begin. */
  failure?: string | undefined;
  /** How often it was run again after the application had ended. */
  reruns?: number | undefined;
}

export interface PlacedTurn<Turn> {
  readonly turn: Turn;
  readonly place: {
    readonly sessionId: string;
    readonly directory: string;
    readonly bookmark: string;
    /** The turn's entries come after this one. */
    readonly fromSequence: number;
  };
}

export interface BegunTurn<Turn> extends PlacedTurn<Turn> {
  readonly session: StoredWorkbenchSession;
  readonly entries: readonly StructuredHistoryEntry[];
}

/** What rooms and phones each do in their own way. */
export interface TurnSide<Turn extends MessageTurn> {
  readonly usageSource: "MESSAGE" | "ASSISTANT";
  /** The turns that stand in the conversation and have neither ended nor failed, in their order. */
  readonly begun: (conversation: string) => Promise<readonly BegunTurn<Turn>[]>;
  readonly save: (turn: Turn) => Promise<void>;
  /** Tells the message's sender how its turn is going. */
  readonly publish: (turn: Turn) => void;
  /** What no session stores, so that a turn that is run again needs it again. */
  readonly equipment: (turn: Turn) => TurnEquipment;
}

/** A message that waits for its turn. */
export interface WaitingMessage {
  /** Its conversation's name among those of its side. */
  readonly conversation: string;
  readonly sessionId: string;
  readonly sourceMessageId: string;
  /** False once it has been withdrawn, or its owner works elsewhere. */
  readonly isAwaited: IsAwaited;
  /**
   * Whether the conversation takes the message though it isn't at rest; "asked" if a step waits for permission there.
   */
  readonly takesNow?: (session: StoredWorkbenchSession) => Promise<boolean | "asked">;
}

/** What the agent gets. */
export interface TurnRequest extends Pick<
  WorkbenchRequest,
  "prompt" | "userText" | "trustedContext" | "expectedClarificationId"
> {
  /** Gives the ids of the message's files. Nothing is copied for a message that no model can answer. */
  readonly attach: (to: WorkbenchDirectoryRequest) => Promise<readonly string[]>;
}

/**
 * Begins the turns of messages, those of each conversation one after the other. Nothing new begins before what a quit or
 * a crash has cut off there is finished.
 */
export class MessageStarts<Turn extends MessageTurn> {
  readonly #setup: MessageWorkbenchSetup;
  readonly #sessions: MessageSessions;
  readonly #side: TurnSide<Turn>;
  readonly #inOrder = createKeyedQueue();
  readonly #beginning = new Set<Turn>();

  constructor(setup: MessageWorkbenchSetup, sessions: MessageSessions, side: TurnSide<Turn>) {
    this.#setup = setup;
    this.#sessions = sessions;
    this.#side = side;
  }

  /** Whatever begins something in a conversation does it in here. */
  inOrder<Result>(conversation: string, action: () => Promise<Result>): Promise<Result> {
    return withoutWorkbenchAccess(() => this.#inOrder(conversation, action));
  }

  isBusy(conversation: string): boolean {
    return this.#inOrder.isBusy(conversation);
  }

  /** Until then, the conversation's state isn't the turn's. */
  isBeginning(turn: Turn): boolean {
    return this.#beginning.has(turn);
  }

  /** The session, if there is one yet, once it can take the message. */
  async waitForTurn({
    conversation,
    sessionId,
    isAwaited,
    takesNow,
  }: WaitingMessage): Promise<StoredWorkbenchSession | undefined | "asked" | "withdrawn"> {
    for (;;) {
      const session = await this.#sessions.find(sessionId);
      const isFree = !session || isSettledSession(session) || session.state === LOST_MODEL;
      const taken = isFree || (await takesNow?.(session));
      if (!taken) await this.#sessions.nextChange(sessionId);
      const isReady = taken && !(await this.finishBegun(conversation));
      if (!(await isAwaited())) return "withdrawn";
      if (isReady) return taken === "asked" ? taken : session;
    }
  }

  /** Finishes the answer that a quit or a crash has cut off. Resolves to whether there was one. */
  async finishBegun(conversation: string): Promise<boolean> {
    let isRunning = false;
    for (const begun of await this.#side.begun(conversation)) {
      const { turn, session, entries } = begun;
      if (isCutOff(turn, entries, session)) {
        isRunning = true;
        await this.#finish(begun);
      }
      this.#side.publish(turn);
    }
    return isRunning;
  }

  async #finish(begun: BegunTurn<Turn>): Promise<void> {
    const { turn, session } = begun;
    const { owner } = turn;
    try {
      const model = await onceConnected(
        () => this.#setup.resolveModel(owner.workspaceId, session.model),
        () => this.#setup.isCurrent(owner),
      );
      turn.reruns = (turn.reruns ?? 0) + 1;
      await this.runAgain(begun, model);
    } catch (failure) {
      await this.#fail(begun, failure);
    }
  }

  /** Runs a turn again that the conversation has ended with. */
  async runAgain({ turn, place }: PlacedTurn<Turn>, model: WorkbenchModelSelection): Promise<void> {
    const { usageSource, save, publish, equipment } = this.#side;
    const { sessionId, directory, bookmark: directoryBookmark } = place;
    this.#beginning.add(turn);
    try {
      await save(turn);
      this.#approve({ turn, place });
      const request = {
        sessionId,
        directory,
        directoryBookmark,
        ...(usageSource === "ASSISTANT" && { assistantConversation: true as const }),
      };
      await this.#onceRuntimeStarts(
        () => this.#setup.host.recover(request, model, equipment(turn)),
        () => this.#setup.isCurrent(turn.owner),
      );
    } finally {
      this.#beginning.delete(turn);
      publish(turn);
    }
  }

  /**
   * Begins the message's turn in the session that has been waited for. Throws if not the work has failed, but its owner
   * is elsewhere or the application ends: then it is for their return.
   */
  async begin(
    message: WaitingMessage,
    session: StoredWorkbenchSession | undefined,
    placed: PlacedTurn<Turn>,
    instruct: () => Promise<TurnRequest>,
  ): Promise<void> {
    const { turn, place } = placed;
    this.#beginning.add(turn);
    try {
      if (session) await this.#closeEarlier(message.conversation, session, place.fromSequence);
      this.#approve(placed);
      await this.#create(message, session, placed, instruct).catch((failure: unknown) =>
        this.#fail(placed, failure),
      );
    } finally {
      this.#beginning.delete(turn);
    }
  }

  async #create(
    { sourceMessageId, isAwaited }: WaitingMessage,
    session: StoredWorkbenchSession | undefined,
    { turn, place }: PlacedTurn<Turn>,
    instruct: () => Promise<TurnRequest>,
  ): Promise<void> {
    const { host, resolveModel } = this.#setup;
    const { save, equipment } = this.#side;
    const { workspaceId } = turn.owner;
    const isRedacted = session?.desensitizationEnabled === true;
    const directory = {
      workspaceId,
      directory: place.directory,
      directoryBookmark: place.bookmark,
      ...(isRedacted && { desensitizationEnabled: true }),
    };
    const saving = save(turn);
    saving.catch(() => undefined);
    const chooseModel = () => resolveModel(workspaceId, session?.model);
    const choosing = chooseModel().catch(() => undefined);
    const { attach, ...request } = await instruct().finally(() => saving);
    // Only once there is a connection does a failure mean that there is no model.
    const model = (await choosing) ?? (await onceConnected(chooseModel, isAwaited));
    const send = async () => {
      const attachmentIds = await attach(directory);
      const begin = () =>
        host.createSession({
          ...directory,
          ...(session ? { resumeSessionId: session.id } : { sessionId: place.sessionId, isStanding: true }),
          ...request,
          ...equipment(turn),
          ...this.#settings,
          model,
          ...(session?.reasoningEffort &&
            sameWorkbenchModel(model, session.model) && { reasoningEffort: session.reasoningEffort }),
          attachmentIds,
          assistantSourceMessageId: sourceMessageId,
        });
      await this.#onceRuntimeStarts(begin, isAwaited);
    };
    // As from the page on which its user has switched that on.
    const policy = { desensitizationContextId: `session:${place.sessionId}` };
    await (isRedacted ? invokeDesensitizationOperation("workbench:run", send, policy) : send());
  }

  get #settings() {
    return {
      directoryBinding: "project",
      mode: "DEFAULT",
      approvalPolicy: "on-request",
      sensitivePromptConfirmed: true,
      ...(this.#side.usageSource === "ASSISTANT" && { assistantConversation: true as const }),
    } as const;
  }

  /** Gives the running turn a further message. Throws "WORKBENCH_SESSION_NOT_RUNNING" if it can't take any more. */
  async addToRunning(
    { id, model, reasoningEffort }: StoredWorkbenchSession,
    { turn, place }: PlacedTurn<Turn>,
    request: Pick<TurnRequest, "prompt" | "userText" | "trustedContext">,
  ): Promise<void> {
    const { usageSource, equipment } = this.#side;
    await runWithWorkbenchUsageSource(usageSource, () =>
      this.#setup.host.createSession({
        workspaceId: turn.owner.workspaceId,
        directory: place.directory,
        directoryBookmark: place.bookmark,
        resumeSessionId: id,
        ...request,
        ...equipment(turn),
        ...this.#settings,
        ...(model && { model }),
        ...(reasoningEffort && { reasoningEffort }),
        delivery: "steer",
        isForRunningTurn: true,
      }),
    );
  }

  #onceRuntimeStarts(action: () => Promise<unknown>, isAwaited: IsAwaited): Promise<unknown> {
    return runWithWorkbenchUsageSource(this.#side.usageSource, () => onceRuntimeStarts(action, isAwaited));
  }

  #approve({ turn, place }: PlacedTurn<Turn>): void {
    this.#setup.directories.approve({ path: place.directory, bookmark: place.bookmark }, turn.owner);
  }

  /** What the earlier messages have got so far is their answer, however long its delivery takes. */
  async #closeEarlier(
    conversation: string,
    session: StoredWorkbenchSession,
    throughSequence: number,
  ): Promise<void> {
    const last = session.state === LOST_MODEL ? "failed" : executionState(session.state);
    const state = last === "waiting_input" ? "continued" : last;
    for (const { turn, place } of await this.#side.begun(conversation)) {
      if (place.sessionId !== session.id) continue;
      turn.ended = { state, throughSequence };
      await this.#side.save(turn);
      this.#side.publish(turn);
    }
  }

  async #fail({ turn, place }: PlacedTurn<Turn>, failure: unknown): Promise<void> {
    if (isShuttingDown(failure) || !(await this.#setup.isCurrent(turn.owner))) throw failure;
    this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
    const session = await this.#sessions.find(place.sessionId).catch(() => undefined);
    const lastSequence = session?.history.at(-1)?.sequence ?? 0;
    turn.failure = codeOf(failure);
    turn.ended = { state: "failed", throughSequence: Math.max(place.fromSequence, lastSequence) };
    await this.#side.save(turn);
  }

  async reportUnlessEnding(owner: WorkbenchOwnerScope, failure: unknown): Promise<void> {
    if (!isShuttingDown(failure) && (await this.#setup.isCurrent(owner)))
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
  }
}
